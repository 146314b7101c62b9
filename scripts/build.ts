// `npm run build`: the app as it is shipped, laid out as an installed copy's resources folder, and the
// relay as one file. Nothing in the result needs `node_modules`. See docs/releasing.md.
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { build } from 'esbuild'
import type { BuildOptions } from 'esbuild'
import type { ReleaseBuild } from '../app/engine/live/index.ts'
import { feedAllowed, parseUpdateKeys } from '../app/main/updates/index.ts'
import manifest from '../package.json' with { type: 'json' }
import { ROOT, buildWindowPage } from './build-pages.ts'
import { installerConfig, productOf } from './installer-config.ts'

export interface AppOptions {
  release?: ReleaseBuild | undefined
  /** The FL Studio flavour. */
  fl?: boolean
  /** A folder with those of `RESOURCES` that are at hand. */
  resources?: string | undefined
}

/** What ships with the app and is made elsewhere. */
const RESOURCES = ['ui', 'remote-script', 'fl-script', 'native']
const RELEASE_ADDRESSES = ['relayUrl', 'siteUrl', 'cloudUrl', 'updateUrl'] as const

const FOR_NODE: BuildOptions = {
  absWorkingDir: ROOT,
  bundle: true,
  platform: 'node',
  target: 'node24',
  format: 'esm',
  external: ['electron'],
  outExtension: { '.js': '.mjs' },
  // The packages written as CommonJS `require` Node's own modules.
  banner: {
    js: "const require = process.getBuiltinModule('node:module').createRequire(import.meta.url);",
  },
}

export async function buildApp(folder: string, options: AppOptions = {}): Promise<void> {
  const { release, fl = false } = options
  if (release) checkRelease(release, options)
  const app = join(folder, 'app')
  const define = {
    ...(release && { KESTRIN_RELEASE: JSON.stringify(release) }),
    ...(fl && { __KESTRIN_FLAVOR__: '"fl-test"' }),
  }
  const bundle = (entryPoints: Record<string, string>, more?: BuildOptions) =>
    build({ ...FOR_NODE, entryPoints, outdir: app, define, ...more })
  await Promise.all([
    // Both share one chunk: the stand-in desktop starts the very code that Electron does.
    bundle({ main: 'app/main/electron/main.ts', start: 'app/main/start.ts' }, { splitting: true }),
    bundle({ engine: 'app/engine/service/main.ts' }),
    bundle(
      { 'setfile-worker': 'app/engine/session/set-thread/setfile-worker.ts' },
      { outExtension: {} },
    ),
    // A sandboxed window takes only one CommonJS file, and has nothing of Node.
    bundle(
      { bridge: 'app/main/electron/preload.ts' },
      { platform: 'browser', format: 'cjs', outExtension: { '.js': '.cjs' }, banner: {} },
    ),
    bundle({ relay: 'packages/relay/src/main.ts' }, { outdir: folder }),
  ])
  cpSync(join(ROOT, 'app/main/icons'), join(app, 'icons'), { recursive: true })
  const { version, description, license } = manifest
  const about = { version, description, license, author: 'Vantoro' }
  writeJson(join(app, 'package.json'), {
    ...productOf(fl),
    ...about,
    type: 'module',
    main: 'main.mjs',
  })
  await addResources(folder, options.resources)
  const resources = RESOURCES.filter((name) => existsSync(join(folder, name)))
  writeJson(
    join(folder, 'electron-builder.json'),
    installerConfig({ folder, resources, fl, release }),
  )
}

/** A mistake here would be in every installed copy, and one in the feed or its keys for good. */
function checkRelease(release: ReleaseBuild, { fl, resources }: AppOptions): void {
  const unknown = new Set(Object.keys(release)).difference(
    new Set([...RELEASE_ADDRESSES, 'updateKeys']),
  )
  if (unknown.size > 0) throw new Error(`A release has no ${[...unknown].join(', ')}.`)
  for (const name of RELEASE_ADDRESSES) {
    if (!feedAllowed(release[name] ?? '', true))
      throw new Error(`The release's ${name} must be an https address.`)
  }
  if (parseUpdateKeys(release.updateKeys ?? '').size === 0)
    throw new Error('The release has no updateKeys.')
  const needed = fl ? ['ui', 'fl-script'] : ['ui', 'remote-script', 'native']
  const lacking = needed.filter((name) => !resources || !existsSync(join(resources, name)))
  if (lacking.length > 0)
    throw new Error(`A release ships no stand-in: --resources must hold ${lacking.join(', ')}.`)
}

/** The stand-in's Remote Script is never added: an installed app would put it in the real one's place. */
async function addResources(folder: string, from: string | undefined): Promise<void> {
  for (const name of RESOURCES) {
    if (from === undefined || !existsSync(join(from, name))) continue
    // A signed macOS bundle holds links, which must stay as they are.
    cpSync(join(from, name), join(folder, name), { recursive: true, verbatimSymlinks: true })
  }
  if (!existsSync(join(folder, 'ui'))) await buildWindowPage(join(folder, 'ui'))
}

const writeJson = (path: string, value: object): void =>
  writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`)

if (import.meta.main) {
  const { values } = parseArgs({
    options: {
      release: { type: 'string' },
      resources: { type: 'string' },
      fl: { type: 'boolean', default: false },
    },
  })
  const release = values.release
    ? (JSON.parse(readFileSync(values.release, 'utf8')) as ReleaseBuild)
    : undefined
  const dist = join(ROOT, 'dist')
  rmSync(dist, { recursive: true, force: true })
  await buildApp(dist, { ...values, release })
  console.log(`Built ${productOf(values.fl).productName} ${manifest.version} in ${dist}`)
}
