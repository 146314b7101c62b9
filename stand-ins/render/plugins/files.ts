// The files as plug-ins see them: through the sandbox's policy, if there is one.
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { posix } from 'node:path'
import { capsOf } from '../system.ts'
import type { RenderSettings } from '../system.ts'

export type FileRead =
  | { path: string; outcome: 'read'; size: number; fp: string }
  | { path: string; outcome: 'absent' | 'refused' }

/**
 * The path is the rest of the line, spaces included.
 */
const RULE = /^(deny|root|temp|file|read|list|shadow) (.+)$/
/**
 * These kinds cover a folder with all that is below it; the others match just the path that they
 * name.
 */
const WHOLE_FOLDERS = ['deny', 'root', 'temp']

/**
 * Gives paths one spelling before they are compared: `C:\Kits\..\A\` becomes `C:/A`.
 */
const normal = (path: string): string =>
  posix.normalize(path.replaceAll('\\', '/')).replace(/\/$/, '')
/**
 * A folder is within itself. The slash added to both sides keeps `/kits2` out of `/kits`, and case
 * is ignored.
 */
const isWithin = (path: string, folder: string): boolean =>
  `${normal(path)}/`.toLowerCase().startsWith(`${normal(folder)}/`.toLowerCase())

export class Files {
  readonly refused: string[] = []
  /** What the program reports of the policy; nothing when there is none. */
  readonly sandbox: 'on' | 'failed' | undefined
  private readonly settings: RenderSettings
  private readonly rules: { kind: string; path: string }[] = []

  constructor(settings: RenderSettings, policyFile: string | undefined) {
    this.settings = settings
    if (policyFile === undefined) return
    const [head, ...lines] = existsSync(policyFile)
      ? readFileSync(policyFile, 'utf8').split('\n')
      : []
    // A missing policy file leaves `head` undefined and so ends as `failed`, as does a wrong first
    // line.
    const holds =
      head === 'ktsandbox 1' && !settings.sandbox && capsOf(settings).includes('sandbox')
    this.sandbox = holds ? 'on' : 'failed'
    this.addRules(lines)
  }

  /** How many of the lines are rules. */
  addRules(lines: readonly string[]): number {
    const before = this.rules.length
    for (const [, kind, path] of lines.map((line) => RULE.exec(line) ?? [])) {
      if (kind && path) this.rules.push({ kind, path })
    }
    return this.rules.length - before
  }

  read(path: string): FileRead {
    // Checked before the disk is touched, so a forbidden path is `refused` whether or not the file
    // exists.
    if (!this.allows(path)) {
      this.refused.push(path)
      return { path, outcome: 'refused' }
    }
    try {
      const bytes = readFileSync(this.realPath(path))
      const fp = createHash('sha256').update(bytes).digest('hex').slice(0, 32)
      const { finalPaths, paths } = this.settings
      // With `finalPaths`, a file on a mapped drive is reported where it really lies.
      const final = finalPaths && paths?.[path.slice(0, 2)] ? this.realPath(path) : path
      return { path: final, outcome: 'read', size: bytes.length, fp }
    } catch {
      return { path, outcome: 'absent' }
    }
  }

  /** The program's own reading, which no policy restricts. */
  list(folder: string): string[] {
    try {
      return readdirSync(this.realPath(folder))
    } catch {
      return []
    }
  }

  private allows(path: string): boolean {
    if (this.sandbox !== 'on') return true
    // A drive letter may stand for a folder that the policy names.
    const kinds = this.rules
      .filter((rule) => {
        const [file, named] = [this.realPath(path), this.realPath(rule.path)]
        return isWithin(file, named) && (WHOLE_FOLDERS.includes(rule.kind) || isWithin(named, file))
      })
      .map(({ kind }) => kind)
    // One `deny` outweighs every other rule, `list` alone doesn't permit reading, and a path that
    // no rule matches is refused. With `root /kits` and `deny /kits/old`, `/kits/a.wav` can be
    // read and `/kits/old/a.wav` can't.
    return !kinds.includes('deny') && kinds.some((kind) => kind !== 'list')
  }

  private realPath(path: string): string {
    // The longest matching prefix wins. With `S:` mapped to `/srv/kits`, `S:\Kick\a.wav` becomes
    // `/srv/kits/Kick/a.wav`.
    const [mapped] = Object.entries(this.settings.paths ?? {})
      .filter(([prefix]) => isWithin(path, prefix))
      .sort(([a], [b]) => b.length - a.length)
    return mapped ? mapped[1] + normal(path).slice(normal(mapped[0]).length) : normal(path)
  }
}
