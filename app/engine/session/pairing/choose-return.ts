// Which stored point the open Set descends from. Work done without the session can be merged only
// against such a point, and a point counts only by evidence.
import { stat } from 'node:fs/promises'
import { hasFeature, samePath, sameStamp } from '../../live/index.ts'
import type { LiveNode, Welcome } from '../../live/index.ts'
import { consumedOf } from '../store/index.ts'
import type { Consumed, ResumePoint, SessionStore, SetFileStamp } from '../store/index.ts'
import { nearestPoint } from './nearest-point.ts'
import type { SetLook } from './replace-ask.ts'

export interface ResumePlan {
  point: ResumePoint
  /** The Set was saved somewhere between this one and the point, when its app didn't run. */
  former?: ResumePoint
  /** Live is the run that the point was taken in, so its ids still hold. */
  sameLive: boolean
  via: 'latest' | 'set' | 'saved'
  /** Absent when only the file's time suggests that the Set is the point's. */
  known?: true
  /** The point id that the Set names. */
  named?: string
  /** The named point is to be stored as merged after this return. */
  rewrite?: boolean
  look?: SetLook
}

export interface ReturnChoice {
  plan: ResumePlan | null
  look?: SetLook
  /** Why the point that the Set names can't be used. */
  why?: string
  /** For a person who wants the Set merged all the same: what it may never have had isn't deleted. */
  merge?: ResumePlan | null
  /** The Set is exactly the file whose return was merged, at this point. */
  merged?: ResumePoint
}

const CONSUMED_WHY = {
  otherFile:
    "the Set's file names a resume point whose return was merged, and it isn't the file it was then (saved again, or replaced: another time or size): what of it is its person's can't be told",
  inexact:
    "Live differs from the Set's file, whose return was merged, and that file wasn't exactly Live at that return: what its person did after opening it can't be told from what was merged",
  notCompared:
    "Live couldn't be compared with the Set's file, whose return was merged: what its person did after opening it can't be told",
  earlier:
    "the Set is like an earlier file of its name than the last one whose return was merged: whether that was put back, or its person took back what they had done, can't be told",
}

const NEVER_SAVED =
  "the Set's file names no resume point, like the one that the session began with: whether it comes from that one, or an older version or another song was put in its place, can't be told"

export const namedPoint = (welcome: Welcome | null): string | undefined =>
  welcome?.set.point || undefined

export const scriptNamesPoints = (welcome: Welcome | null): boolean =>
  hasFeature(welcome, 'set-point')

export async function setFileOf(welcome: Welcome | null): Promise<SetFileStamp | null> {
  const path = welcome?.set.path
  const stats = path && (await stat(path).catch(() => null))
  return stats ? { path, mtimeMs: stats.mtimeMs, size: stats.size } : null
}

const sameRun = (point: ResumePoint, welcome: Welcome | null): boolean =>
  point.instance !== undefined && point.instance === welcome?.instance

/**
 * The point after the named one stands in for it when Live never learned the newer id, but not for a file
 * from before it: what that file lacks would be merged as the person's deletes.
 */
async function keptPoint(
  store: SessionStore,
  welcome: Welcome | null,
): Promise<ResumePoint | null> {
  const named = namedPoint(welcome)
  const point = named ? await store.loadById(named) : null
  if (!point || point.id === named) return point
  const file = await setFileOf(welcome)
  return file && file.mtimeMs < point.at ? null : point
}

/**
 * `takeLook` compares Live with the Set's file; it is called only where a stored point may be the Set's. `live` is
 * what the Set holds. `compare` says whether two files hold the same.
 */
export async function chooseReturn(
  store: SessionStore,
  welcome: Welcome | null,
  takeLook?: () => Promise<SetLook>,
  live?: Iterable<LiveNode>,
  compare?: (copy: string, file: string) => Promise<{ same?: boolean | null }>,
): Promise<ReturnChoice> {
  const latest = await store.loadLatest()
  const named = namedPoint(welcome)
  const kept = await keptPoint(store, welcome)
  // A point of a saved file says what that holds: work since then is new.
  const consumed = kept?.file ? null : consumedOf(kept)
  const save = await store.loadSaved()
  const saved = await savedPlan(store, welcome, save)
  // By this look the return notes the file as merged: opened again, for any session, it must not bring the same work twice.
  const look = named || saved ? await takeLook?.() : undefined
  const looked = look && { look }
  const file = await setFileOf(welcome)
  const isOfFile = !!file && !!kept?.file && sameStamp(file, kept.file)
  const planFor = (
    point: ResumePoint,
    via: ResumePlan['via'],
    former?: ResumePoint,
  ): ReturnChoice => {
    const naming = named && { named, rewrite: kept !== null && !isOfFile }
    if (latest) point = { ...point, last: latest }
    const plan = { point, ...(former && { former }), sameLive: sameRun(point, welcome), via }
    return { plan: { ...plan, known: true, ...naming, ...looked }, ...looked }
  }

  if (latest && sameRun(latest, welcome)) return planFor(latest, 'latest')
  if (saved?.known) {
    // No file names a point from after its save: Live has brought back what it held when it crashed.
    const isOfSet = kept?.id === named && !kept?.file && !consumed
    if (kept && isOfSet && kept.at > saved.point.file!.mtimeMs) return planFor(kept, 'set')
    // Otherwise that point is older than the save: what was done in between would count as new.
    return planFor(saved.point, 'saved')
  }
  if (!named) {
    if (!saved || !scriptNamesPoints(welcome)) return { plan: saved }
    return { plan: null, merge: { ...saved, ...looked }, why: NEVER_SAVED, ...looked }
  }
  const merged = consumedOf(save)
  const isMerged = merged !== null && (await isMergedFile(store, welcome, merged))
  const former = kept ? await store.formerLoads(named) : []
  /** `between`: the Set was saved somewhere between the point found and this one. */
  const planAmong = async (
    loads: typeof former,
    why: string,
    between?: ResumePoint | null,
  ): Promise<ReturnChoice> => {
    const found = await nearestPoint(loads, live, { file, platform: store.computer.platform })
    if (!found) return { plan: null, why, ...looked }
    const { nearest, last } = found
    if (nearest === last)
      return between ? planFor(between, 'set', nearest) : planFor(nearest, 'set')
    const { plan: merge } = planFor(between ?? last, 'set', nearest)
    return { plan: null, merge, why: CONSUMED_WHY.earlier, ...looked }
  }
  /** For work on a file that was saved before Live had all that was merged. */
  const planBetween = (why: string): Promise<ReturnChoice> =>
    planAmong(consumed ? former : [], why, kept)
  if (!isMerged) {
    if (!kept) return { plan: null, ...looked }
    if (!consumed) {
      const origins = kept.file ? [kept] : originsOf(store, file, save, kept, named)
      const loads = origins.map((origin) => () => Promise.resolve(origin))
      return planAmong([...loads, ...former], CONSUMED_WHY.earlier)
    }
    if (!(await isMergedFile(store, welcome, consumed))) {
      // It may only have been saved once more.
      const isSame = look?.copy && (await compare?.(look.copy, store.mergedFile))?.same
      return isSame ? { plan: null, merged: kept, look } : planBetween(CONSUMED_WHY.otherFile)
    }
  }
  const mergedAt = isMerged ? save : kept
  if (look?.same === true && mergedAt) return { plan: null, merged: mergedAt, look }
  if (look?.same !== false) return { plan: null, why: CONSUMED_WHY.notCompared, ...looked }
  return kept && consumed?.exact ? planFor(kept, 'set') : planBetween(CONSUMED_WHY.inexact)
}

export const chooseResumePoint = async (
  ...args: Parameters<typeof chooseReturn>
): Promise<ResumePlan | null> => (await chooseReturn(...args)).plan

async function isMergedFile(store: SessionStore, welcome: Welcome | null, { file }: Consumed) {
  const now = await setFileOf(welcome)
  return (
    !!file &&
    !!now &&
    samePath(file.path, now.path, store.computer.platform) &&
    sameStamp(file, now)
  )
}

/**
 * A Set that was saved again without the app names a point from just before the save that it comes from. What was done in
 * between would count as new. Gives that save, or both where the names don't tell.
 */
function originsOf(
  { computer }: SessionStore,
  open: SetFileStamp | null,
  save: ResumePoint | null,
  kept: ResumePoint,
  named: string,
): ResumePoint[] {
  // An earlier file, such as Live's backup, lacks what the save has.
  if (!open || !save?.file || save.prev !== named || open.mtimeMs < save.file.mtimeMs) return [kept]
  // Its app may have run on until the later save, so the file may hold more than the point.
  const { file, ...point } = save
  const again: ResumePoint = { ...point, savedAgain: true }
  // The Set may have got another name at home. One that had another name before the save lacks what that has, too.
  const isOfSet = [open.path, kept.set].some(
    (path) => path && samePath(file.path, path, computer.platform),
  )
  return isOfSet ? [again] : [again, kept]
}

async function savedPlan(
  store: SessionStore,
  welcome: Welcome | null,
  point: ResumePoint | null,
): Promise<ResumePlan | null> {
  const file = await setFileOf(welcome)
  if (!point?.file || !file || !samePath(point.file.path, file.path, store.computer.platform))
    return null
  const plan: ResumePlan = { point, sameLive: false, via: 'saved' }
  if (sameStamp(point.file, file))
    return isOwnSave(point, welcome) ? { ...plan, known: true } : null
  // What a session began with names none, nor does what was saved in its place.
  const isFirst = !point.prev && !namedPoint(welcome)
  const mayGoOn = isFirst || !scriptNamesPoints(welcome)
  return mayGoOn && file.mtimeMs >= point.file.mtimeMs ? plan : null
}

/** Another computer's save, which a synced folder put there as soon as it was made, names a point of that computer. */
function isOwnSave({ id, prev, telling }: ResumePoint, welcome: Welcome | null): boolean {
  const named = namedPoint(welcome)
  return !named || !prev || [id, prev, telling].includes(named)
}

/** The stored point of the save that is open, which says more than its Live can tell now, or else the Set's file. */
export async function openedSave(
  store: SessionStore,
  welcome: Welcome | null,
): Promise<ResumePoint | SetFileStamp | null> {
  const saved = await savedPlan(store, welcome, await store.loadSaved())
  return saved?.known ? saved.point : setFileOf(welcome)
}

/** What there is to log about a stored point that isn't used; null when the room has no point. */
export async function whyNoResumePoint(
  store: SessionStore,
  welcome: Welcome | null,
): Promise<{ why: string; [field: string]: unknown } | null> {
  const [latest, saved] = [await store.loadLatest(), await store.loadSaved()]
  if (!latest && !saved) return null
  const file = await setFileOf(welcome)
  const named = namedPoint(welcome)
  const kept = await keptPoint(store, welcome)
  const consumed = consumedOf(kept)
  const [savedFile, livePath] = [saved?.file, welcome?.set.path]
  const same =
    !!savedFile && !!livePath && samePath(savedFile.path, livePath, store.computer.platform)

  const why = (): string => {
    if (!welcome?.instance) return "Live hasn't said which Live it is"
    if (named && !kept) {
      return "the Set names a resume point that isn't kept here any more (an older run's, or another computer's): no state is known that its file descends from"
    }
    if (latest && !sameRun(latest, welcome) && !saved) {
      return 'Live was restarted and no save of the Set was seen while the app ran'
    }
    if (!savedFile) return 'the saved point has no file'
    if (!livePath) return "Live hasn't said where its Set is"
    if (!same) return 'Live has another Set open than the one saved with the point'
    if (!file) return "the Set's file can't be read"
    if (file.mtimeMs < savedFile.mtimeMs) return "the Set's file is older than the save the app saw"
    if (!sameStamp(file, savedFile) && scriptNamesPoints(welcome)) {
      return "the Set's file names no resume point and isn't the save the app saw (saved while an app ran that didn't see it, or a copy put over it): no state is known that it descends from"
    }
    return 'unknown'
  }
  return {
    setPoint: named ?? null,
    setPointKept: named ? kept !== null : null,
    setPointMerged: consumed && { file: consumed.file, exact: consumed.exact, at: consumed.at },
    scriptNamesPoints: scriptNamesPoints(welcome),
    latestInstance: latest?.instance ?? null,
    liveInstance: welcome?.instance ?? null,
    latestAt: latest?.at ?? null,
    saved: saved !== null,
    savedPath: savedFile?.path ?? null,
    livePath: livePath ?? null,
    samePath: same,
    savedMtime: savedFile?.mtimeMs ?? null,
    fileMtime: file?.mtimeMs ?? null,
    fileSize: file?.size ?? null,
    savedSize: savedFile?.size ?? null,
    why: why(),
  }
}
