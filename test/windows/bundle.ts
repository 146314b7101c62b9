// Makes the repository's tests ones that Windows' Node 22 can run in Wine. Each test, and each program
// that tests start, becomes one file under its own name: Wine takes 25 seconds to load 900 modules.
import { cpSync, globSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { join, relative, win32 } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build, transform } from 'esbuild'
import type { Plugin } from 'esbuild'
import { buildApp } from '../../scripts/build.ts'
import { ROOT } from '../../scripts/build-pages.ts'

/** More take gigabytes of memory. */
const TOGETHER = 30
const NOT_COPIED = new Set(['.git', 'node_modules', 'dist', 'data', '.demo'])
/** What tests start by its path. */
const PROGRAMS = [
  '{app,packages,stand-ins}/**/main.ts',
  '**/*.testing.ts',
  'app/engine/session/set-thread/setfile-worker.ts',
  'app/engine/live/settings/peer-secret.ts',
  'stand-ins/desktop/parent-port.ts',
  'stand-ins/live/index.ts',
  'test/{data-folder,document,files,hosting,live,private,service,studio}/*.ts',
]

/** `folder` as Windows sees it, and as this system does. */
export interface Place {
  folder: string
  onWindows: string
}

const NEWER_NODE = readFileSync(join(import.meta.dirname, 'node22.js'), 'utf8')
const FOR_NODE_22 = { target: 'node22', format: 'esm', banner: NEWER_NODE } as const

/** esbuild.exe lacks a DLL in Wine. */
const noEsbuild: Plugin = {
  name: 'no esbuild',
  setup(bundling) {
    const namespace = 'none'
    bundling.onResolve({ filter: /^esbuild$/ }, () => ({ path: 'esbuild', namespace }))
    const contents = "export const build = () => { throw new Error('needs esbuild') }"
    bundling.onLoad({ filter: /$/, namespace }, () => ({ contents }))
  },
}

/** In a bundle, `import.meta` is that of the module that it stands in. */
const importMeta = (place: Place): Plugin => ({
  name: 'import.meta',
  setup: (bundling) => {
    bundling.onLoad({ filter: /\.ts$/ }, ({ path }) => {
      const file = win32.join(place.onWindows, relative(ROOT, path))
      const own: Record<string, string> = {
        filename: JSON.stringify(file),
        dirname: JSON.stringify(win32.dirname(file)),
        url: JSON.stringify(pathToFileURL(file, { windows: true }).href),
        main: `(process.argv[1] === ${JSON.stringify(file)})`,
      }
      const contents = readFileSync(path, 'utf8')
        // Not in the text of the build's own banner.
        .replace(
          /(?<!createRequire\()import\.meta\.(filename|dirname|url|main)\b/g,
          (_, name) => own[name]!,
        )
        .replaceAll('import.meta.resolve(', `((to) => new URL(to, ${own.url}).href)(`)
      return { contents, loader: 'ts' }
    })
  },
})

export function copySources({ folder }: Place): void {
  for (const name of readdirSync(ROOT).filter((one) => !NOT_COPIED.has(one)))
    cpSync(join(ROOT, name), join(folder, name), {
      recursive: true,
      filter: (path) => !path.endsWith('node_modules'),
    })
}

export async function bundle(files: string[], place: Place): Promise<void> {
  const programs = globSync(PROGRAMS, { cwd: ROOT, exclude: ['**/node_modules', '**/*.test.ts'] })
  const entries = [...new Set([...files, ...programs])]
  while (entries.length > 0) await bundleTogether(entries.splice(0, TOGETHER), place)
}

/** They share the work of reading their modules. */
export async function bundleTogether(entryPoints: string[], place: Place): Promise<void> {
  await build({
    ...FOR_NODE_22,
    // The packages written as CommonJS `require` Node's own modules.
    banner: {
      js: `import { createRequire } from 'node:module'\nconst require = createRequire(import.meta.url)\n${NEWER_NODE}`,
    },
    absWorkingDir: ROOT,
    entryPoints,
    outbase: ROOT,
    outdir: place.folder,
    outExtension: { '.js': '.ts' },
    allowOverwrite: true,
    bundle: true,
    platform: 'node',
    external: ['electron', 'typescript', 'playwright-core', 'electron-updater', 'yjs'],
    plugins: [noEsbuild, importMeta(place)],
    logLevel: 'error',
  })
}

/** The app and the relay as they are shipped, but for the version of Node. */
export async function buildForNode22(folder: string): Promise<void> {
  await buildApp(folder)
  for (const name of globSync(['*.mjs', 'app/*.{mjs,js}'], { cwd: folder })) {
    const file = join(folder, name)
    const { code } = await transform(readFileSync(file, 'utf8'), FOR_NODE_22)
    writeFileSync(file, code)
  }
}
