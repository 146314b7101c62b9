// Reads a content check's output. It comes from a process that ran an untrusted state, so whatever is
// malformed is dropped field by field, and every list has a limit.
import { SHA256_RE, fieldsOf, isFiniteNumber, isPlainObject, parseJson } from '@vantoro/core'
import { defined } from './defined.ts'
import type {
  AbsentEntry,
  AccessEntry,
  ContentManifest,
  ManifestFile,
  ManifestLibrary,
  ManifestWindow,
  RefusedEntry,
  SoundSummary,
} from './manifest.ts'
import { lastPartOf } from './paths.ts'

/**
 * Also the cap on the access list here, and on the files that `filesOfShared` reads from an
 * author's shared manifest.
 */
export const MAX_MANIFEST_FILES = 200_000
const MAX_ABSENT = 50_000
/** The program itself lists no more, so a list this long is incomplete. */
const REFUSED_MAX = 4096
const MAX_LIBS = 256
const MAX_WINDOWS = 16
const MAX_TEXTS = 32
const MAX_PATH = 4096
const MAX_WINDOW_TEXT = 1000
/** Debuggers' helpers, which system libraries look for. */
const NEVER_NEEDED_DLLS: ReadonlySet<string> = new Set(['symsrv.dll', 'srcsrv.dll'])
const MAX_DLLS = 64
const MAX_BANDS = 32

/**
 * Lengths beyond which a raw list marks the manifest as `cut`. 256 libraries are still complete
 * and 257 are not. The limit for `refused` is one lower than the program's own maximum, so that a
 * full list of 4096 already counts as cut, while 4095 doesn't.
 */
const LIST_LIMITS = {
  libraries: MAX_LIBS,
  files: MAX_MANIFEST_FILES,
  access: MAX_MANIFEST_FILES,
  absent: MAX_ABSENT,
  refused: REFUSED_MAX - 1,
}

type Fields = Record<string, unknown>

/**
 * A string that is too long is dropped, not shortened, because a shortened path would name
 * something else. An empty one counts as unknown too.
 */
const text = (value: unknown, most = MAX_PATH): string | undefined =>
  typeof value === 'string' && value.length > 0 && value.length <= most ? value : undefined
const finite = (value: unknown): number | undefined => (isFiniteNumber(value) ? value : undefined)
export const count = (value: unknown): number | undefined =>
  isFiniteNumber(value) && value >= 0 ? value : undefined
/**
 * Compares strictly and returns the allowed value itself, so "true" or 1 never passes for `true`.
 * `false` can be a real answer, distinct from undefined.
 */
const oneOf = <const T>(value: unknown, ...allowed: T[]): T | undefined =>
  allowed.find((candidate) => candidate === value)
/**
 * For text that is only shown or compared, where the beginning is still useful; anything but a
 * string becomes empty.
 */
const cutString = (value: unknown, most: number): string =>
  typeof value === 'string' ? value.slice(0, most) : ''
/**
 * Without `most` the whole list is taken, as `slice(0, undefined)` runs to the end.
 */
export const listOf = (value: unknown, most?: number): unknown[] =>
  Array.isArray(value) ? value.slice(0, most) : []

/** The entries of a list that have a path, and that `read` accepts. */
function withPaths<T>(
  list: unknown,
  most: number,
  read: (path: string, entry: Fields) => T | undefined,
): T[] {
  // The limit applies before entries are judged, so malformed ones use up places as well.
  const kept: T[] = []
  for (const entry of listOf(list, most).map(fieldsOf)) {
    const path = text(entry.path)
    const value = path === undefined ? undefined : read(path, entry)
    if (value) kept.push(value)
  }
  return kept
}

/** The manifest, or why there is none. Plug-ins may print before and after it. */
export function parseContentManifest(output: string): ContentManifest | string {
  // Takes the outermost braces: in `log {"v":1} bye`, `from` is 4 and `to` is 10, which leaves
  // `{"v":1}`. Without a closing brace `to` is -1, so the next line catches that case too.
  const [from, to] = [output.indexOf('{'), output.lastIndexOf('}')]
  if (from < 0 || to < from) return 'the program said no manifest'
  const raw = parseJson(output.slice(from, to + 1))
  if (raw === undefined) return "the program's manifest isn't JSON"
  if (!isPlainObject(raw) || raw.v !== 1) return "the program's manifest is of another kind"

  const libraries: ManifestLibrary[] = []
  // From a library's index in the program's list to its index in `libraries`. They differ once an
  // entry is dropped: if entry 0 has no root, entry 1 is stored at 0, and a file with `lib: 1`
  // must get `lib: 0`. The keys are unknown so that an unchecked `entry.lib` can be looked up
  // directly; one that matches nothing leaves its file without a library.
  const places = new Map<unknown, number>()
  for (const [index, entry] of listOf(raw.libraries, MAX_LIBS).entries()) {
    const library = readLibrary(fieldsOf(entry))
    // `push` returns the new length, so one less is the place of the library just added.
    if (library) places.set(index, libraries.push(library) - 1)
  }
  const sandbox = oneOf(raw.sandbox, 'on', 'failed')
  // Measured on the raw lists, since the readers below shorten them without a word.
  const overLimit = Object.entries(LIST_LIMITS).some(([name, most]) => {
    const list = raw[name]
    return Array.isArray(list) && list.length > most
  })

  // Missing flags lean different ways: `loaded` and `stateTaken` need an explicit true, whereas
  // `settled` holds unless it is explicitly false. Fields that come out undefined are left out of
  // the record, such as `refused` when the sandbox wasn't on.
  return defined<ContentManifest>({
    v: 1,
    plugin: readPlugin(fieldsOf(raw.plugin)),
    state: typeof raw.state === 'string' && SHA256_RE.test(raw.state) ? raw.state : null,
    loaded: raw.loaded === true,
    stateTaken: raw.stateTaken === true,
    seconds: count(raw.seconds) ?? 0,
    settled: raw.settled !== false,
    baseIncluded: isPlainObject(raw.base),
    libraries,
    files: withPaths(raw.files, MAX_MANIFEST_FILES, (path, entry) =>
      readFile(path, entry, places.get(entry.lib)),
    ),
    absent: withPaths(raw.absent, MAX_ABSENT, (path, entry) =>
      readAbsent(path, entry, places.get(entry.lib)),
    ),
    refused: sandbox === 'on' ? withPaths(raw.refused, MAX_ABSENT, readRefused) : undefined,
    access: Array.isArray(raw.access)
      ? withPaths(raw.access, MAX_MANIFEST_FILES, readAccess)
      : undefined,
    windows: listOf(raw.windows, MAX_WINDOWS).filter(isPlainObject).map(readWindow),
    dlls: { missing: readMissingDlls(fieldsOf(raw.dlls).missing) },
    sound: isPlainObject(raw.sound) ? readSound(raw.sound) : undefined,
    error: text(raw.error, 1000),
    sandbox,
    cut: raw.traceFull === true || overLimit,
  })
}

const readPlugin = (plugin: Fields): ContentManifest['plugin'] =>
  defined<ContentManifest['plugin']>({
    format: oneOf(plugin.format, 'vst2', 'vst3'),
    classId: text(plugin.classId, 256),
    name: text(plugin.name, 256),
    vendor: text(plugin.vendor, 256),
    version: text(plugin.version, 256),
    module: text(plugin.module),
  })

/**
 * A library needs a name and a root; everything else has a fallback. Unknown vendor and version
 * become null, so these keys stay in the record, while a `refused` of zero is left out.
 */
function readLibrary(entry: Fields): ManifestLibrary | undefined {
  const [name, root] = [text(entry.name, 256), text(entry.root)]
  if (name === undefined || root === undefined) return undefined
  return defined<ManifestLibrary>({
    name,
    root,
    files: count(entry.files) ?? 0,
    bytes: count(entry.bytes) ?? 0,
    present: count(entry.present) ?? 0,
    absent: count(entry.absent) ?? 0,
    fp: text(entry.fp, 256) ?? '',
    vendor: text(entry.vendor, 256) ?? null,
    version: text(entry.version, 64) ?? null,
    userData: oneOf(entry.userData, true),
    by: text(entry.by, 32),
    refused: count(entry.refused) || undefined,
  })
}

/**
 * A file without a valid size is dropped, but a size of 0 is valid. An unknown library only leaves
 * out `lib`.
 */
function readFile(path: string, entry: Fields, lib: number | undefined): ManifestFile | undefined {
  const size = count(entry.size)
  if (size === undefined) return undefined
  const fp = text(entry.fp, 256) ?? ''
  return lib === undefined ? { path, size, fp } : { path, size, fp, lib }
}

/**
 * Only "look" is recognised, and whatever else the program says, or leaves unsaid, counts as
 * "open".
 */
const readAbsent = (path: string, entry: Fields, lib: number | undefined): AbsentEntry =>
  defined<AbsentEntry>({
    path,
    how: oneOf(entry.how, 'look') ?? 'open',
    status: text(entry.status, 32),
    lib,
    refused: oneOf(entry.refused, true),
  })

const readRefused = (path: string, entry: Fields): RefusedEntry =>
  defined<RefusedEntry>({
    path,
    how: oneOf(entry.how, 'list', 'look') ?? 'open',
    dir: entry.dir === true,
    dll: entry.dll === true,
    root: text(entry.root),
    by: text(entry.by, 32),
  })

/**
 * `how` is a set of bits, so 5 means opened and listed. Anything but an integer, even the string
 * "5", becomes 0, with no bit set.
 */
const readAccess = (path: string, entry: Fields): AccessEntry =>
  defined<AccessEntry>({
    path,
    final: text(entry.final),
    how: Number.isInteger(entry.how) ? Number(entry.how) : 0,
    ok: entry.ok === true,
    dir: entry.dir === true,
    wrote: entry.wrote === true,
  })

/**
 * Titles and texts are shortened where `text` would drop them. Blank texts are removed after the
 * limit of 32 is applied, so they count towards it.
 */
const readWindow = (entry: Fields): ManifestWindow =>
  defined<ManifestWindow>({
    title: cutString(entry.title, 256),
    texts: listOf(entry.texts, MAX_TEXTS)
      .map((value) => cutString(value, MAX_WINDOW_TEXT))
      .filter((value) => value.trim() !== ''),
    picture: text(entry.picture),
    closedWith: text(entry.closedWith, 32),
    phase: oneOf(entry.phase, 'base', 'state'),
  })

/**
 * Duplicates and the debuggers' helpers also count towards the limit, as both are removed after
 * it. Helpers are matched by their last part in lower case, so `C:\x\SymSrv.DLL` is left out too.
 */
function readMissingDlls(list: unknown): string[] {
  const names = listOf(list).flatMap((value) => text(value, 256) ?? [])
  return [...new Set(names.slice(0, MAX_DLLS))].filter(
    (name) => !NEVER_NEEDED_DLLS.has(lastPartOf(name).toLowerCase()),
  )
}

function readSound({ silent, peakDb, rmsDb, bands, selfMatch, selfDiffDb }: Fields): SoundSummary {
  // The bands are kept whole or not at all: leaving out a single bad value would shift those
  // behind it to other positions.
  const whole = Array.isArray(bands) && bands.length <= MAX_BANDS && bands.every(Number.isFinite)
  return defined<SoundSummary>({
    silent: silent === true,
    peakDb: finite(peakDb),
    rmsDb: finite(rmsDb),
    bands: whole ? bands.map(Number) : undefined,
    selfMatch: oneOf(selfMatch, true, false),
    selfDiffDb: finite(selfDiffDb),
  })
}
