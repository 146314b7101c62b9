// Gives up a journal that can't be sorted out. The folders that it names are offered for removal only
// where the folder in use is known to hold the person's files; otherwise they are kept.
import { rename } from 'node:fs/promises'
import { samePath } from '../../live/index.ts'
import type { FormerPlace, KeptPlace } from '../../live/index.ts'
import { ignore, isLink, isPlainDir, present, unlinkDir } from '../disk/index.ts'
import { mergeLeftovers } from './asides.ts'
import { placeEntry, readJournal, retireJournal } from './journal.ts'
import type { Journal, PlaceApply, RecoveryRecord } from './journal.ts'
import { isInUse, isOutside } from './place-context.ts'
import type { PlaceContext } from './place-context.ts'

/**
 * Ends a stuck journal in a fixed order: put back a missing home path, sort the named folders,
 * report the record, and only then rename the journal file. Sorting a move rests on `storeHolds`,
 * which decides between leftovers and kept copies. A kept target carries a `switched` note of what
 * was still unmerged; `markMerged` crosses folders off that note, and `keptToGiveUp` reads it
 * later to find copies that are no longer needed.
 */
type Places = Pick<Journal, 'from' | 'to' | 'phase' | 'home' | 'aside'>

/** Null without a journal. */
export async function setJournalAside(
  ctx: PlaceContext,
  onDone?: (record: RecoveryRecord) => Promise<void>,
): Promise<Journal | null> {
  const { cache } = ctx
  const journal = await readJournal(ctx.journal)
  if (!journal) return null
  const { from, aside, givenUp, kind } = journal
  const merges = await mergeLeftovers(ctx)
  // Looked up before the steps below, which may rename or unlink the aside.
  const hadAside = aside !== undefined && (await present(aside))
  const switched = { from, ...(hadAside && { aside }), ...(merges.length > 0 && { merges }) }

  const homeIsEmpty = !(await present(cache))
  // An aside that is a link becomes the home path again if that is gone; otherwise only the link
  // is removed, not the folder behind it.
  if (aside && (await isLink(aside)))
    await (homeIsEmpty ? rename(aside, cache) : unlinkDir(aside)).catch(ignore)
  if (givenUp && homeIsEmpty) await rename(givenUp, cache).catch(ignore)

  const sorted =
    kind === 'choose'
      ? { leftovers: await leftByChoice(ctx, journal) }
      : await leftByMove(ctx, journal, switched)
  const place = await placeInUse(ctx, journal)
  // Reported before the journal is retired, so that a failing `onDone` leaves the journal where it
  // is.
  await onDone?.({ outcome: 'undone', journal: { ...journal, apply: undefined }, ...sorted, place })
  await retireJournal(ctx, 'stuck')
  return journal
}

/** `to` is a folder of this change's making that isn't used. */
const isSpareTarget = async (ctx: PlaceContext, { to, id, made }: Journal): Promise<boolean> =>
  (id !== undefined || made) && isOutside(ctx, to) && !(await isInUse(ctx, to))

async function leftByChoice(ctx: PlaceContext, journal: Journal): Promise<FormerPlace[]> {
  const leftovers: FormerPlace[] = []
  const old = journal.apply?.abandon
  if (old && !(await isInUse(ctx, old.path))) {
    // An old place outside is offered even while it can't be seen, such as on a drive that is
    // away; one that isn't outside must exist.
    if (isOutside(ctx, old.path) || (await present(old.path))) leftovers.push(old)
  }
  if (!journal.adopted && (await isSpareTarget(ctx, journal)))
    leftovers.push(placeEntry(journal.to, journal.id))
  return leftovers
}

async function leftByMove(
  ctx: PlaceContext,
  journal: Journal,
  switched: NonNullable<KeptPlace['switched']>,
): Promise<Pick<RecoveryRecord, 'leftovers' | 'kept'>> {
  const { from, fromId, to, id, phase } = journal
  const leftovers: FormerPlace[] = []
  const kept: KeptPlace[] = []
  const holds = await storeHolds(ctx, journal)
  if (isOutside(ctx, from) && !samePath(from, to, ctx.platform) && !(await isInUse(ctx, from)))
    (holds ? leftovers : kept).push(placeEntry(from, fromId))
  if (await isSpareTarget(ctx, journal)) {
    // A target still in the copying phase was never switched to, so it can go even when `holds` is
    // false.
    if (holds || phase === 'copying') leftovers.push(placeEntry(to, id))
    else kept.push({ ...placeEntry(to, id), switched })
  }
  return { leftovers, kept }
}

async function placeInUse(ctx: PlaceContext, journal: Journal): Promise<PlaceApply | undefined> {
  const { from, fromId, to, id, apply } = journal
  if (!(await isLink(ctx.cache))) return { location: null, id: null }
  if (await isInUse(ctx, to)) return { location: to, id: id ?? null }
  if (await isInUse(ctx, from)) return { location: from, id: apply?.abandon?.id ?? fromId ?? null }
  // The home path is a link to neither folder, so the place in use stays unknown.
  return undefined
}

/** Whether the folder in use holds the person's files. */
async function storeHolds(
  ctx: PlaceContext,
  { from, to, phase, home, aside }: Places,
): Promise<boolean> {
  const hasSwitched = phase !== 'copying'
  if (hasSwitched && !home && (await isInUse(ctx, to))) return true
  if (await isInUse(ctx, from)) return true
  // From here on the home path must be a plain folder with nothing waiting to be merged into it.
  if (!(await isPlainDir(ctx.cache)) || (await mergeLeftovers(ctx)).length > 0) return false
  // The files started out at home, and no plain folder was set aside, so they are taken never to
  // have left.
  if (!isOutside(ctx, from) && !(aside && (await isPlainDir(aside)))) return true
  // For a move home, a `to` that is gone is the sign that it became the home folder.
  return hasSwitched && home === true && !(await present(to))
}

/** The kept copies that the folder in use has made needless. */
export async function keptToGiveUp(ctx: PlaceContext, kept: KeptPlace[]): Promise<KeptPlace[]> {
  const needless: KeptPlace[] = []
  for (const entry of kept) {
    if (!entry.switched || (await isInUse(ctx, entry.path))) continue
    const { from, aside, merged, merges = [] } = entry.switched
    const allMerged = (aside === undefined || merged) && merges.length === 0
    // While something is unmerged, the copy is needless only if the folder it was made from is in
    // use again.
    if (!allMerged && !(await isInUse(ctx, from))) continue
    // The entry is judged as a move that had just switched. Without `home`, the last test in
    // `storeHolds` can't pass.
    if (await storeHolds(ctx, { from, to: entry.path, phase: 'switching', aside }))
      needless.push(entry)
  }
  // All or nothing: one set-aside folder still waiting keeps every copy.
  return needless.length > 0 && (await mergeLeftovers(ctx)).length === 0 ? needless : []
}

/** The kept list after these set-aside folders were merged. */
export function markMerged(
  kept: KeptPlace[],
  paths: string[],
  platform: NodeJS.Platform,
): KeptPlace[] {
  const isMerged = (path: string): boolean => paths.some((other) => samePath(other, path, platform))
  return kept.map((entry) => {
    if (!entry.switched) return entry
    const { merges = [], ...switched } = entry.switched
    const waiting = merges.filter((path) => !isMerged(path))
    // `switched` is a fresh object from the rest pattern, so the caller's entry isn't changed.
    if (switched.aside !== undefined && isMerged(switched.aside)) switched.merged = true
    return { ...entry, switched: { ...switched, ...(waiting.length > 0 && { merges: waiting }) } }
  })
}
