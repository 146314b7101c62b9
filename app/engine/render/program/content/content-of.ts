// Reduces a manifest to what the state itself needs, without what the plug-in reads anyway.
import { compareText } from '@vantoro/core'
import { sha256Hex } from '../../../live/index.ts'
import { cutTo } from '../names.ts'
import { defined } from './defined.ts'
import type {
  AbsentEntry,
  ContentLibrary,
  ContentManifest,
  ContentResult,
  ContentWindow,
  LibraryEntry,
  ManifestFile,
  ManifestLibrary,
  ManifestWindow,
  RefusedEntry,
} from './manifest.ts'
import { lowerSlashPath, relUnder } from './paths.ts'
import { Searches, isFolderOnly, refusedFolder } from './searches.ts'

/**
 * What is known of a library from elsewhere. It goes before what the manifest says of the same
 * root.
 */
export interface KnownLibrary {
  name: string
  version?: string | null | undefined
  vendor?: string | null | undefined
}

/**
 * Matches a whole text only, so "Cancel" goes while "Cancel the download first" stays.
 */
const BUTTONS =
  /^(?:ok|cancel|yes|no|continue|close|skip|retry|try again|ignore|abort|help|later|not now)$/i
const LONGEST_WINDOW_TEXT = 300
const UNTITLED_WINDOW = 'a window'

/**
 * @param base The same plug-in, loaded without a state.
 * @param vendor Names a known library's folder.
 * @param baseHas Whether a `lowerSlashPath` is one of the plug-in's base files, or with `shapes` has
 *   the shape of one of its temporary files.
 * @param vendorOwn Whether a file belongs to the plug-in's own vendor.
 * @param programsPlace Whether a folder is one of the system's program folders.
 */
export function contentOf(
  run: ContentManifest,
  base?: ContentManifest | null,
  vendor?: (root: string) => KnownLibrary | null | undefined,
  baseHas?: (path: string, shapes: boolean) => boolean,
  vendorOwn?: (path: string) => boolean,
  programsPlace: (folder: string) => boolean = () => false,
): ContentResult {
  // Files the base run looked for in vain count as well: a miss that happens without a state isn't
  // caused by the state.
  const basePaths = new Set(
    [...(base?.files ?? []), ...(base?.absent ?? [])].map(({ path }) => lowerSlashPath(path)),
  )
  // `vendorOwn` gets the path as it was written, the other two checks the lowered one.
  const isOwn = (path: string, shapes = true): boolean => {
    const low = lowerSlashPath(path)
    return basePaths.has(low) || !!baseHas?.(low, shapes) || !!vendorOwn?.(path)
  }
  // A personal folder is normally left out of the result. Once the sandbox has refused something
  // in it, the library stays, because the refusal may be why the sound is incomplete.
  const refusedLibs = new Set(run.absent.filter(({ refused }) => refused).map(({ lib }) => lib))
  const isPersonal = (lib: number | undefined): boolean =>
    lib !== undefined && !!run.libraries[lib]?.userData && !refusedLibs.has(lib)
  const counts = ({ path, lib }: ManifestFile | AbsentEntry): boolean =>
    !isPersonal(lib) && !isOwn(path)

  const searches = new Searches(run, programsPlace)
  const absent = run.absent.filter(counts)
  // The keys are indexes into `run.libraries`, so that list mustn't be filtered or sorted before
  // these lookups. Entries without a library land under undefined and reach no library, though
  // their missing paths are still in `absentPaths`.
  const filesByLib = Map.groupBy(run.files.filter(counts), ({ lib }) => lib)
  const absentByLib = Map.groupBy(absent, ({ lib }) => lib)

  const libs = run.libraries.flatMap((library, index) => {
    const [files, missing] = [filesByLib.get(index) ?? [], absentByLib.get(index) ?? []]
    // One kind of look must explain all the misses. A library with one folder look and one probe
    // is kept, while one with no misses at all passes, as `every` is true of an empty list.
    const onlyLookedAt =
      missing.every(isFolderOnly) || missing.every((entry) => searches.isProbe(entry))
    if (files.length === 0 && onlyLookedAt) return []
    // Called with the root as the manifest spells it.
    return neededLibrary(library, files, missing, vendor?.(library.root))
  })

  // The shapes of temporary files are for single files, so they aren't tried on a refused folder
  // or a listing. Those are the plug-in's own only by their path or vendor.
  const refused = refusalsOf(run).filter(
    (entry) =>
      !isOwn(entry.path, !entry.dir && entry.how !== 'list') &&
      !isFolderOnly(entry) &&
      !searches.isRefusedProbe(entry.path) &&
      !searches.isLoaderLook(entry),
  )

  // The module's path is taken out, and the other plug-in fields go on unchanged.
  const { module: _module, ...plugin } = run.plugin
  // Refused paths are kept out of `absentPaths` because `refused` reports them: a file that may
  // not be opened isn't known to be missing.
  return defined<ContentResult>({
    plugin,
    loaded: run.loaded,
    stateTaken: run.stateTaken,
    settled: run.settled,
    seconds: run.seconds,
    libs,
    absentPaths: [...new Set(absent.filter((entry) => !entry.refused).map(({ path }) => path))],
    windows: newWindows(run.windows, base?.windows ?? []),
    dllsMissing: run.dlls.missing,
    silent: run.sound?.silent ?? false,
    sound: run.sound,
    error: run.error,
    refused: refused.map((entry) => ({
      path: entry.path,
      folder: refusedFolder(entry),
      by: entry.by ?? 'refused',
    })),
    sandboxed: run.sandbox === 'on',
    cut: run.cut ?? false,
  })
}

function neededLibrary(
  library: ManifestLibrary,
  files: ManifestFile[],
  absent: AbsentEntry[],
  known: KnownLibrary | null | undefined,
): ContentLibrary {
  const { root, by } = library
  // Different spellings of one path share a relative path, so "D:\Kit\Drums\Kick.wav" and
  // "d:/kit/drums/kick.wav" count once, as "drums/kick.wav". The first one read gives the size and
  // fingerprint.
  const byRel = new Map<string, LibraryEntry>()
  for (const { path, size, fp } of files) {
    const rel = relUnder(root, path)
    if (!byRel.has(rel)) byRel.set(rel, { rel, size, fp, path })
  }
  // A file that was missed at one moment and read at another counts as present, so `present` and
  // `absent` never overlap and add up to `files`.
  const entries = [...byRel.values()]
  const missing = [...new Set(absent.map(({ path }) => relUnder(root, path)))].filter(
    (rel) => !byRel.has(rel),
  )
  // An empty vendor or version falls through to the manifest's, but a known name is taken even
  // when empty. `bytes` covers present files alone, as a missing one has no size.
  return defined<ContentLibrary>({
    name: known?.name ?? library.name,
    root,
    files: entries.length + missing.length,
    bytes: entries.reduce((sum, { size }) => sum + size, 0),
    present: entries.length,
    absent: missing.length,
    fp: libraryFingerprint(entries),
    vendor: known?.vendor || library.vendor || undefined,
    version: known?.version || library.version || undefined,
    by,
    entries,
    missing,
  })
}

/** The sandbox's own list, then the refused paths that only the absent list names. */
function refusalsOf({ refused = [], absent, libraries }: ContentManifest): RefusedEntry[] {
  const listed = new Set(refused.map(({ path }) => lowerSlashPath(path)))
  const unlisted = absent.filter(
    (entry) => entry.refused && !listed.has(lowerSlashPath(entry.path)),
  )
  return [
    ...refused,
    ...unlisted.map(({ path, how, lib }) => {
      // Index -1 finds nothing, so a refusal without a library gets neither a root nor a `by`.
      const { root, by } = libraries[lib ?? -1] ?? {}
      return defined<RefusedEntry>({ path, how, dir: false, dll: false, root, by })
    }),
  ]
}

export const comparedTitle = (title: string): string => title.trim().toLowerCase()

/**
 * The title alone decides whether a window is usual, so a base window that shows another text is
 * still left out.
 */
function newWindows(windows: ManifestWindow[], base: ManifestWindow[]): ContentWindow[] {
  const usual = new Set(base.map(({ title }) => comparedTitle(title)))
  return windows
    .filter(({ title, phase }) => phase !== 'base' && !usual.has(comparedTitle(title)))
    .map((window) => ({ title: window.title.trim() || UNTITLED_WINDOW, text: windowText(window) }))
}

/** An "&" marks a control's shortcut key. */
const cleaned = (text: string): string =>
  text
    .replace(/&(?=\S)/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/**
 * Texts are cleaned before they are compared, so "&Cancel" is recognised as a button, while the
 * "&" in "R & B" stays because a space follows it. With no words left, the title is used.
 */
function windowText({ title, texts }: Pick<ManifestWindow, 'title' | 'texts'>): string {
  const words = [...new Set(texts.map(cleaned))].filter((text) => text && !BUTTONS.test(text))
  return cutTo(words.join(' ') || cleaned(title) || UNTITLED_WINDOW, LONGEST_WINDOW_TEXT)
}

/** The same on every computer that has the same files under the same relative paths. */
export function libraryFingerprint(entries: readonly Omit<LibraryEntry, 'path'>[]): string {
  // Sorted, so the order in which the plug-in read its files doesn't change the result. The
  // relative path is part of each line: the same file under a root one level higher gives another
  // fingerprint.
  const lines = entries
    .toSorted((a, b) => compareText(a.rel, b.rel))
    .map(({ rel, size, fp }) => `${rel}\t${size}\t${fp}\n`)
  return sha256Hex(lines.join('')).slice(0, 32)
}
