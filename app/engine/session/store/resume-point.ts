// A resume point: the session and Live at one moment, which a later return is merged against. This is
// its stored form and the lenient readers of its optional fields.
import { inPieces, isFiniteNumber, isPlainObject } from '@vantoro/core'
import type { BatchDate, Doc, DocOp, DocSnapshot, Props } from '@vantoro/core'
import type { FileStamp, IdMap, LiveSnapshot, Shadow } from '../../live/index.ts'
import type { LaneRecord } from '../../reconcile/index.ts'

export interface SetFileStamp extends FileStamp {
  path: string
}

/** The return of a point was merged from `file`; `exact` says that Live was exactly that file then. */
export interface Consumed {
  file: SetFileStamp | null
  exact: boolean
  at: number
  copy?: string
}

export type WatchBaseline = [
  dx: string,
  live: string,
  untracked: string,
  agreed: string,
  flags: number,
]

export interface ResumePoint {
  /** Only 3 is written. Version 1 agrees on nothing; before 3 held previews stand in `pending`. */
  version: 1 | 2 | 3
  id?: string
  /** The session that it is of. Earlier versions of the app didn't say. */
  room?: string
  /** Where that was. Earlier versions of the app didn't say. */
  server?: string
  /** The id of the point written just before. */
  prev?: string
  at: number
  /** The last batch contained in `doc`. */
  seq: number
  /** When some of the batches up to that one were made. */
  batchDates?: BatchDate[]
  /** The confirmed document. */
  doc: DocSnapshot
  /** Own operations that the relay had not confirmed. */
  pending: DocOp[]
  /** By conflict id. */
  previews?: Record<string, DocOp[]>
  live: LiveSnapshot
  ids: [liveId: string, docId: string][]
  /** Document ids of the person's objects in `live` that were not in the session, nor on their way. */
  unshared?: string[]
  /** By document id: values on their way into Live that the session had replaced since, and all such lanes. */
  outdated?: Record<string, Props>
  /** Taken without a connection to the relay. */
  offline?: true
  /** Taken as the app closed. */
  closing?: true
  /** Of such a point: the last batch that the session had when Live got no more. */
  end?: number
  /** Then the session also had all that was done here. */
  sent?: true
  /** Taken while its person could only watch. */
  viewer?: true
  /** The run of Live that the point was taken from. */
  instance?: string
  /** The path of the Set's file. */
  set?: string
  /** By document id: what this computer and the session agreed about each file of a device or clip. */
  agreed?: Record<string, unknown>
  lanes?: readonly LaneRecord[]
  watch?: Record<string, WatchBaseline>
  /** Of a saved point: the save that it matches. */
  file?: SetFileStamp
  /** The id that Live was being told then, and may have noted in the file in place of `prev`. */
  telling?: string
  consumed?: Consumed
  /** Never stored: a saved point, but the Set has been saved again since. */
  savedAgain?: true
  /** Never stored: the last point that the app wrote. */
  last?: Pick<ResumePoint, 'end' | 'sent' | 'doc'>
}

/** A point as it is taken, every two seconds while anyone works. */
export interface TakenPoint extends Omit<ResumePoint, 'doc' | 'live' | 'ids'> {
  doc: ReturnType<Doc['snapshotInPieces']>
  live: ReturnType<Shadow['snapshot']>
  ids: ReturnType<IdMap['pairsInPieces']>
}

/** A stored point in the form in which a new one is saved. */
export const takenPoint = ({ doc, live, ids, ...rest }: ResumePoint): TakenPoint => ({
  ...rest,
  doc: { ...doc, nodes: inPieces(doc.nodes) },
  live: { ...live, nodes: inPieces(live.nodes) },
  ids: inPieces(ids),
})

export function isPoint(value: unknown): value is ResumePoint {
  if (!isPlainObject(value)) return false
  const { version, at, seq, doc, pending, live, ids } = value
  return (
    (version === 1 || version === 2 || version === 3) &&
    typeof at === 'number' &&
    typeof seq === 'number' &&
    isPlainObject(doc) &&
    Array.isArray(pending) &&
    isPlainObject(live) &&
    Array.isArray(live.nodes) &&
    isPlainObject(live.orders) &&
    Array.isArray(ids)
  )
}

/** Earlier versions of the app noted only when the point was taken. */
export function batchDatesOf({ batchDates, seq, at }: ResumePoint): BatchDate[] {
  if (!Array.isArray(batchDates)) return [{ seq, at }]
  return batchDates.filter(
    (one: unknown) => isPlainObject(one) && isFiniteNumber(one.seq) && isFiniteNumber(one.at),
  )
}

export function watchOf({ watch }: ResumePoint): Map<string, WatchBaseline> {
  const baselines = new Map<string, WatchBaseline>()
  for (const [id, entry] of Object.entries<unknown>(isPlainObject(watch) ? watch : {})) {
    if (!Array.isArray(entry) || typeof entry[4] !== 'number') continue
    if (entry.slice(0, 4).every((signature) => typeof signature === 'string')) {
      baselines.set(id, entry.slice(0, 5) as WatchBaseline)
    }
  }
  return baselines
}

const isSetFileStamp = (value: unknown): value is SetFileStamp =>
  isPlainObject(value) &&
  typeof value.path === 'string' &&
  typeof value.mtimeMs === 'number' &&
  typeof value.size === 'number'

export function consumedOf(point: ResumePoint | null): Consumed | null {
  const consumed: unknown = point?.consumed
  if (!isPlainObject(consumed) || typeof consumed.exact !== 'boolean') return null
  const { file, exact, at, copy } = consumed
  return {
    file: isSetFileStamp(file) ? file : null,
    exact,
    at: typeof at === 'number' ? at : 0,
    ...(typeof copy === 'string' && { copy }),
  }
}

export const pointAgreesNothing = (point: ResumePoint): boolean => point.version === 1

export function pointLanes(point: ResumePoint): LaneRecord[] | 'unknown' {
  const lanes: unknown = point.lanes
  if (pointAgreesNothing(point) || !Array.isArray(lanes)) return 'unknown'
  return lanes.filter(
    (lane) =>
      isPlainObject(lane) &&
      typeof lane.parent === 'string' &&
      typeof lane.target === 'string' &&
      Array.isArray(lane.points),
  )
}
