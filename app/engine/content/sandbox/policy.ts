// A sandbox policy: the lines that say what a plug-in may read, and the file that holds them.
import { readdirSync, statSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { POLICY_HEAD } from '../../render/index.ts'
import { fileAllowed, rootAllowed } from './folder-rules.ts'
import { hasControlCharacter } from './path-forms.ts'
import type { SandboxPlaces } from './places.ts'
import type { SandboxCheck } from './sandbox-check.ts'

/** The ways of knowing a library that let it be opened whole. */
const MARKED: ReadonlySet<string> = new Set(['registry', 'nicnt', 'product', 'content'])

/** The bits of an access. */
const OPENED = 1
const LOOKED_AT = 2
export const LISTED = 4

export interface PolicyFile {
  file: string
  folder: string
  /** The plug-in's own folder for temporary files. */
  temp: string
  lines: string[]
  /** Removes the folder; never fails. */
  done(): Promise<void>
}

/** Collects lines, each once, and leaves out what the rules refuse. */
class Lines extends Set<string> {
  private readonly places: SandboxPlaces

  constructor(places: SandboxPlaces) {
    super()
    this.places = places
  }

  root(folder: string): boolean {
    const allowed = rootAllowed(folder, this.places)
    if (allowed) this.add(`root ${this.places.paths.nativePath(folder)}`)
    return allowed
  }

  files(kind: 'file' | 'shadow', ...paths: (string | undefined)[]): void {
    for (const path of paths) {
      if (path && fileAllowed(path, this.places))
        this.add(`${kind} ${this.places.paths.nativePath(path)}`)
    }
  }

  /** For each library, whether it is opened. */
  libraries({ libraries }: SandboxCheck): boolean[] {
    return libraries.map(
      ({ root, by, present }) => root !== '' && present > 0 && MARKED.has(by) && this.root(root),
    )
  }
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** What a plug-in reads when it loads without a state. */
export function baseLines(
  check: SandboxCheck,
  module: string,
  places: SandboxPlaces,
  isDir: (path: string) => boolean = isFolder,
): string[] {
  const lines = new Lines(places)
  if (!isDir(module) || !lines.root(module)) lines.files('file', module)
  lines.libraries(check)
  for (const { path, final, how, wrote, dir } of check.access ?? []) {
    if (how & LISTED && !lines.root(path)) lines.files('file', path)
    if (how & (OPENED | LOOKED_AT)) lines.files('file', path, final)
    if (how & OPENED && wrote && !dir) lines.files('shadow', path, final)
  }
  return [...lines]
}

export function stateLines(check: SandboxCheck, places: SandboxPlaces): string[] {
  const lines = new Lines(places)
  const opened = lines.libraries(check)
  for (const { path, lib } of [...check.files, ...check.absent]) {
    if (!opened[lib]) lines.files('file', path)
  }
  return [...lines]
}

/** Everything in the app's data folder but its cache. */
function denyLines({ dataDir, paths }: SandboxPlaces): string[] {
  try {
    return readdirSync(dataDir)
      .filter((name) => name.toLowerCase() !== 'cache')
      .map((name) => `deny ${paths.nativePath(join(dataDir, name))}`)
  } catch {
    return []
  }
}

/** Makes `folder`, and in it a policy with the head, the temp folder, the denials and then `rules`. */
export async function writePolicy(
  folder: string,
  rules: readonly string[],
  places: SandboxPlaces,
): Promise<PolicyFile> {
  const [file, temp] = [join(folder, 'policy.txt'), join(folder, 'temp')]
  const all = [POLICY_HEAD, `temp ${places.paths.nativePath(temp)}`, ...denyLines(places), ...rules]
  const lines = [...new Set(all)].filter((line) => !hasControlCharacter(line))
  const done = (): Promise<void> => rm(folder, { recursive: true, force: true }).catch(() => {})
  try {
    await mkdir(temp, { recursive: true })
    await writeFile(file, `${lines.join('\n')}\n`)
  } catch (error) {
    await done()
    throw error
  }
  return { file, folder, temp, lines, done }
}
