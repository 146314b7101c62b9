// What a content check reports of a plug-in and its state, and what is left of it without what the
// plug-in reads in any case.
import type { PluginFormat } from '../../chains/types.ts'

export interface PluginRecord {
  format?: PluginFormat
  classId?: string
  name?: string
  vendor?: string
  version?: string
}

interface Library {
  name: string
  root: string
  /** `present` and `absent` together. */
  files: number
  bytes: number
  present: number
  absent: number
  fp: string
}

export interface ManifestLibrary extends Library {
  vendor: string | null
  version: string | null
  /** The folder holds the person's own data. */
  userData?: true
  /** How the program knew the library: "registry", "nicnt", "product" and so on. */
  by?: string
  refused?: number
}

export interface ManifestFile {
  path: string
  size: number
  fp: string
  /** An index into `libraries`. */
  lib?: number
}

export interface AbsentEntry {
  path: string
  how: 'open' | 'look'
  /** The system's own status. */
  status?: string
  lib?: number
  refused?: true
}

export interface RefusedEntry {
  path: string
  how: 'open' | 'look' | 'list'
  dir: boolean
  dll: boolean
  root?: string
  by?: string
}

export interface AccessEntry {
  path: string
  /** The path that it led to. */
  final?: string
  /** Bits: 1 opened, 2 looked at, 4 listed. */
  how: number
  ok: boolean
  dir: boolean
  wrote: boolean
}

export interface ManifestWindow {
  title: string
  texts: string[]
  picture?: string
  closedWith?: string
  phase?: 'base' | 'state'
}

export interface SoundSummary {
  silent: boolean
  peakDb?: number
  rmsDb?: number
  bands?: number[]
  /** Two plays of the same state sounded alike. */
  selfMatch?: boolean
  selfDiffDb?: number
}

export interface ContentManifest {
  v: 1
  plugin: PluginRecord & { module?: string }
  /** The SHA-256 of the state that was given. */
  state: string | null
  loaded: boolean
  stateTaken: boolean
  seconds: number
  /** False when the plug-in was still loading as the check gave up. */
  settled: boolean
  /** The program made the run without a state itself. */
  baseIncluded?: boolean
  libraries: ManifestLibrary[]
  files: ManifestFile[]
  absent: AbsentEntry[]
  /** Only when the sandbox was on. */
  refused?: RefusedEntry[]
  /** Only when the program lists accesses. */
  access?: AccessEntry[]
  windows: ManifestWindow[]
  dlls: { missing: string[] }
  sound?: SoundSummary
  error?: string
  sandbox?: 'on' | 'failed'
  /** Some list is incomplete. */
  cut?: boolean
}

export interface LibraryEntry {
  /** Under the library's root, in lower case and with forward slashes. */
  rel: string
  size: number
  fp: string
  path: string
}

export interface ContentLibrary extends Library {
  vendor?: string
  version?: string
  by?: string
  entries: LibraryEntry[]
  missing: string[]
}

export interface ContentWindow {
  title: string
  text: string
}

export interface ContentResult {
  plugin: PluginRecord
  loaded: boolean
  stateTaken: boolean
  settled: boolean
  seconds: number
  libs: ContentLibrary[]
  absentPaths: string[]
  windows: ContentWindow[]
  dllsMissing: string[]
  silent: boolean
  sound?: SoundSummary
  error?: string
  /** What the state wanted and the sandbox refused. */
  refused: { path: string; folder: string; by: string }[]
  sandboxed: boolean
  cut: boolean
}

export const conclusive = (result: ContentResult): boolean =>
  result.loaded &&
  result.stateTaken &&
  result.settled &&
  result.dllsMissing.length === 0 &&
  !result.error &&
  !result.cut

export const needsNothing = (result: ContentResult): boolean =>
  conclusive(result) &&
  [result.libs, result.absentPaths, result.windows, result.refused].every(
    (list) => list.length === 0,
  )
