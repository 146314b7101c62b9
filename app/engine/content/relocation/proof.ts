// Compares the checks of a state before and after its relocation.
import { comparedTitle, lastPartOf, lowerSlashPath } from '../../render/index.ts'
import type { ContentResult, LibraryEntry, SoundSummary } from '../../render/index.ts'
import { withinWin } from '../sandbox/index.ts'

const SOUND_MATCH_DB = 1.5
const SILENCE_DB = -200
/** Bands this far below the loudest, or this quiet, are noise. */
const BAND_RANGE_DB = 50
const BAND_FLOOR_DB = -100

export interface MovedFolder {
  base: string
  face: string
  files: readonly Omit<LibraryEntry, 'rel'>[]
}

/** A file's path below its base, in its own spelling. */
export const belowBase = (base: string, path: string): string =>
  path.slice(base.length).replace(/^[\\/]+/, '')

function soundDistance(a: SoundSummary, b: SoundSummary): number {
  if (a.silent || b.silent) return a.silent && b.silent ? 0 : -SILENCE_DB
  const bands = (a.bands ?? []).flatMap((level, at) => {
    const other = b.bands?.[at]
    return other === undefined ? [] : [[level, other]]
  })
  const floor = Math.max(BAND_FLOOR_DB, Math.max(SILENCE_DB, ...bands.flat()) - BAND_RANGE_DB)
  const pairs = [
    [a.peakDb, b.peakDb],
    [a.rmsDb, b.rmsDb],
    ...bands.filter((levels) => Math.max(...levels) > floor),
  ]
  return Math.max(
    ...pairs.map(([x, y]) => (x === undefined || y === undefined ? 0 : Math.abs(x - y))),
  )
}

function soundMatches(
  a: SoundSummary | undefined,
  b: SoundSummary | undefined,
): { ok: boolean; db: number; allowed: number } {
  if (!a || !b) return { ok: false, db: NaN, allowed: SOUND_MATCH_DB }
  // A sound that differs from itself, as with random sample starts, may differ that much.
  const varies = a.selfMatch === false || b.selfMatch === false
  const allowed = Math.max(
    SOUND_MATCH_DB,
    ...(varies ? [a.selfDiffDb ?? 0, b.selfDiffDb ?? 0] : []),
  )
  const db = soundDistance(a, b)
  return { ok: db <= allowed + 1e-9, db, allowed }
}

/** The first reason why the relocated state isn't the same as the old one; null when it is. */
export function proveRelocation(
  before: ContentResult,
  after: ContentResult,
  moved: readonly MovedFolder[],
  store: string,
  letter: string,
): string | null {
  return (
    loadFault(after) ??
    newPlaceFault(after, moved, [store, `${letter}:`]) ??
    oldPlaceFault(after, moved) ??
    otherLibraryFault(before, after, moved) ??
    behaviourFault(before, after)
  )
}

function loadFault({ loaded, stateTaken, settled, dllsMissing, error }: ContentResult) {
  if (!loaded) return `the plug-in didn't load the relocated state (${error || '?'})`
  if (!stateTaken) return "the plug-in didn't take the relocated state"
  if (!settled) return 'the plug-in was still loading when the check ended'
  if (dllsMissing.length > 0) return 'a file it needs is missing'
  return error ? `the program said: ${error}` : null
}

const openedBy = ({ libs }: ContentResult): Map<string, LibraryEntry> =>
  new Map(libs.flatMap(({ entries }) => entries.map((file) => [lowerSlashPath(file.path), file])))

function newPlaceFault(after: ContentResult, moved: readonly MovedFolder[], roots: string[]) {
  const opened = openedBy(after)
  for (const { base, face, files } of moved) {
    for (const { path, size, fp } of files) {
      const tail = lowerSlashPath(`/${face}/${belowBase(base, path)}`)
      const place =
        roots.map((root) => lowerSlashPath(root) + tail).find((known) => opened.has(known)) ??
        opened.keys().find((other) => other.endsWith(tail))
      const file = opened.get(place ?? '')
      if (!file) return `it didn't open ${lastPartOf(path)} at its new place`
      if (file.size !== size || file.fp !== fp)
        return `${lastPartOf(path)} at its new place isn't the same file`
    }
  }
  return null
}

function oldPlaceFault(after: ContentResult, moved: readonly MovedFolder[]) {
  const opened = [...openedBy(after).keys()]
  const lookedFor = [...after.absentPaths, ...after.refused.map(({ path }) => path)]
  for (const { base } of moved) {
    const [open, missed] = [opened, lookedFor].map((paths) =>
      paths.find((path) => withinWin(path, base)),
    )
    if (open) return `it still opened ${lastPartOf(open)} at its old place`
    if (missed) return `it still looked for ${lastPartOf(missed)} at its old place`
  }
  return null
}

function otherLibraryFault(
  before: ContentResult,
  after: ContentResult,
  moved: readonly MovedFolder[],
) {
  const gone = new Set(moved.flatMap(({ files }) => files.map(({ path }) => lowerSlashPath(path))))
  const changed = before.libs.find(
    ({ entries, fp }) =>
      entries.some(({ path }) => !gone.has(lowerSlashPath(path))) &&
      !after.libs.some((library) => library.fp === fp),
  )
  return changed ? `the library ${changed.name} isn't opened as it was` : null
}

function behaviourFault(before: ContentResult, after: ContentResult) {
  const titles = new Set(before.windows.map(({ title }) => comparedTitle(title)))
  const window = after.windows.find(({ title }) => !titles.has(comparedTitle(title)))
  if (window) return `the plug-in showed a window it didn't before (${window.text})`
  if (before.silent !== after.silent)
    return after.silent ? 'it plays silence with the relocated state' : 'its silence changed'
  const { ok, db, allowed } = soundMatches(before.sound, after.sound)
  if (ok) return null
  return Number.isNaN(db)
    ? "its sound couldn't be compared (the check played no probe)"
    : `it sounds different (${db.toFixed(1)} dB apart, ${allowed.toFixed(1)} allowed)`
}
