// What the author of a plug-in state tells the others about its needs: a summary on the device, and a
// shared file with every library's files. `user` is this computer's user name, which neither may hold.
import { MAX_CONTENT_LIBS, MAX_CONTENT_NAMES, fieldsOf, parseJson } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { cutTo, normName } from '../names.ts'
import { defined } from './defined.ts'
import type { ContentLibrary, ContentResult, ContentWindow, PluginRecord } from './manifest.ts'
import { MAX_MANIFEST_FILES, count, listOf } from './parse-manifest.ts'
import { scrub } from './scrub.ts'

export type SummaryLibrary = {
  name: string
  files: number
  bytes: number
  fp: string
  absent?: number
  version?: string
  vendor?: string
}

/** A device's `pcontent`. */
export type ContentSummary = {
  v: 1
  state: string
  sig?: string
  by?: string
  name?: string
  libs: SummaryLibrary[]
  dllsMissing: string[]
  silent: boolean
  windows?: string[]
  version?: string
  /** The shared manifest. */
  m?: FileRef
}

/**
 * Without the fields that belong to this computer, such as the root folder. Entries and missing
 * files travel in flat lists of their own.
 */
type SharedLibrary = Omit<ContentLibrary, 'root' | 'by' | 'entries' | 'missing'>

export interface SharedManifest extends Pick<ContentResult, 'loaded' | 'stateTaken' | 'settled'> {
  v: 1
  kind: typeof SHARED_KIND
  plugin: PluginRecord
  state: string
  libraries: SharedLibrary[]
  /**
   * `lib` is an index into `libraries`, here and in `absent`.
   */
  files: { lib: number; rel: string; size: number; fp: string }[]
  absent: { lib: number; rel: string }[]
  dlls: { missing: string[] }
  windows: ContentWindow[]
  sound: { silent: boolean }
}

/** By a library's `normName`, then by relative path. */
export type AuthorFiles = Map<string, Map<string, { size: number; fp: string }>>

/**
 * Written by `sharedManifest` and demanded by `filesOfShared`, so changing it makes files that
 * were shared before unreadable.
 */
const SHARED_KIND = 'kestrin-content'

/**
 * Undefined for an empty text too, so that `defined` leaves the field out.
 */
const known = (text: string | undefined, most: number): string | undefined =>
  text ? cutTo(text, most) : undefined

/**
 * Scrubs before it cuts: a cut through the middle of the user name would leave a piece that
 * `scrub` no longer recognises. The verdict passes its own titles through here as well, so both
 * sides are compared in the same form.
 */
export const summaryTitle = (title: string, user: string): string => cutTo(scrub(title, user), 200)
export const summaryVersion = (version: string | undefined): string | undefined =>
  known(version, 64)

export function summaryOf(
  result: ContentResult,
  state: string,
  by: { peer?: string | undefined; name?: string | undefined } | undefined,
  manifestRef: FileRef | null | undefined,
  sig: string | null | undefined,
  user: string,
): ContentSummary {
  // Collected after scrubbing, which can make two titles alike: "Open C:\a\x.wav" and "Open
  // D:\b\x.wav" both become "Open x.wav" and count once.
  const titles = new Set(result.windows.map(({ title }) => summaryTitle(title, user)))
  titles.delete('')
  // A `sig` over 128 characters is left out, since a shortened one would be a different value.
  // Names and versions are cut instead, and an empty set of titles leaves out `windows`.
  return defined<ContentSummary>({
    v: 1,
    state,
    sig: sig && sig.length <= 128 ? sig : undefined,
    by: known(by?.peer, 64),
    name: known(by?.name, 64),
    libs: result.libs.slice(0, MAX_CONTENT_LIBS).map(summaryLibrary),
    dllsMissing: result.dllsMissing
      .slice(0, MAX_CONTENT_NAMES)
      .map((dll) => cutTo(scrub(dll, user), 128)),
    silent: result.silent,
    windows: titles.size > 0 ? [...titles].slice(0, MAX_CONTENT_NAMES) : undefined,
    version: summaryVersion(result.plugin.version),
    m: manifestRef
      ? { sha256: manifestRef.sha256, name: manifestRef.name, size: manifestRef.size }
      : undefined,
  })
}

/**
 * Zero missing files are left out, so an absent `absent` means none.
 */
const summaryLibrary = (library: ContentLibrary): SummaryLibrary =>
  defined<SummaryLibrary>({
    name: cutTo(library.name, 200),
    files: library.files,
    bytes: library.bytes,
    fp: library.fp,
    absent: library.absent || undefined,
    version: summaryVersion(library.version),
    vendor: known(library.vendor, 128),
  })

/**
 * Unlike the summary, this keeps every library, which the indexes rely on: the files of `libs[1]`
 * carry `lib: 1` and must find their library at that position. Of each entry only the relative
 * path goes along, not the full one.
 */
export function sharedManifest(result: ContentResult, state: string, user: string): SharedManifest {
  const { plugin, loaded, stateTaken, settled, libs } = result
  return {
    v: 1,
    kind: SHARED_KIND,
    plugin,
    state,
    loaded,
    stateTaken,
    settled,
    libraries: libs.map(({ name, files, bytes, present, absent, fp, vendor, version }) =>
      defined<SharedLibrary>({ name, files, bytes, present, absent, fp, vendor, version }),
    ),
    files: libs.flatMap(({ entries }, lib) =>
      entries.map(({ rel, size, fp }) => ({ lib, rel, size, fp })),
    ),
    absent: libs.flatMap(({ missing }, lib) => missing.map((rel) => ({ lib, rel }))),
    dlls: { missing: result.dllsMissing.map((dll) => scrub(dll, user)) },
    windows: result.windows.map(({ title, text }) => ({
      title: scrub(title, user),
      text: scrub(text, user),
    })),
    sound: { silent: result.silent },
  }
}

/** Null when the text is no shared manifest. */
export function filesOfShared(text: string): AuthorFiles | null {
  const shared = fieldsOf(parseJson(text))
  if (shared.kind !== SHARED_KIND || !Array.isArray(shared.libraries)) return null
  // Indexes are taken before nameless libraries are skipped, so the later ones keep the numbers
  // that the files refer to.
  const names = new Map<unknown, string>()
  for (const [index, { name }] of shared.libraries.map(fieldsOf).entries()) {
    if (typeof name === 'string' && name) names.set(index, normName(name))
  }

  const lists: AuthorFiles = new Map()
  // A file whose `lib` matches no named library, or whose `rel` isn't a string, is skipped alone;
  // the rest still counts.
  for (const { lib, rel, size, fp } of listOf(shared.files, MAX_MANIFEST_FILES).map(fieldsOf)) {
    const name = names.get(lib)
    if (name === undefined || typeof rel !== 'string') continue
    // Libraries whose names normalise alike share one map, where a later file with the same
    // relative path replaces the earlier one. A library without files gets no map at all.
    if (!lists.has(name)) lists.set(name, new Map())
    lists.get(name)!.set(rel, { size: count(size) ?? 0, fp: typeof fp === 'string' ? fp : '' })
  }
  return lists
}
