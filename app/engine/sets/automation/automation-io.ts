// How arrangement automation reaches Live: in real time through the Remote Script, or through the saved
// Set file. Everything here is in the document's ids.
import { diffPoints, pointsOf } from '@vantoro/core'
import type { DocNode, DocOp, Point } from '@vantoro/core'

export type LaneKind = 'float' | 'bool' | 'enum'

/** An Arrangement lane of a track, or an envelope of a clip. */
export interface LaneRecord {
  parent: string
  target: string
  kind: LaneKind
  points: Point[]
  type?: 'envelope'
  /** An envelope's own loop; absent while it isn't known. */
  loop?: number[] | null
  /** Live's scripting interface writes this envelope's points: only its loop travels here. */
  api?: true
}

/** A lane as Live told it. */
export interface ToldLane {
  points: Point[]
  at: number
  /** When it told of what was there before. */
  since: number
}

export interface AutomationSnapshot {
  /** The tracks and clips whose lanes are reported. */
  owners: ReadonlySet<string>
  lanes: LaneRecord[]
  /** Ids of lanes that Live has and that couldn't be read. */
  unreadable?: ReadonlySet<string>
  /** Something couldn't be read that doesn't even tell its lane: any lane may be missing. */
  incomplete?: boolean
  /** With the first snapshot: the points of the lanes in an earlier read, whose owners couldn't be told. */
  earlier?: Point[][]
  /** How the lanes became what they are, the latest last. */
  told?: ReadonlyMap<LaneRecord, readonly ToldLane[]>
  /** So much later than it happened. */
  tellsAfterMs?: number
  /** When the person saved the file, if they have since the last read. */
  savedAt?: number
}

/** The session's lanes under each owner of a snapshot. */
export type DesiredLanes = ReadonlyMap<string, LaneRecord[]>

export type AutomationOutcome =
  | {
      ok: true
      /** The lanes of the written owners as Live has them now. */
      lanes: LaneRecord[]
      /** Wanted lanes that Live can't place. */
      unresolved: LaneRecord[]
      reloading: boolean
      /** With `reloading`: whether Live loaded the rewritten Set. */
      confirmed?: Promise<boolean>
    }
  /** `retried`: it is written again by itself once Live has time. */
  | { ok: false; reason: string; retryOnSave?: true; retried?: true }

export interface AutomationIo {
  readonly mode: 'live' | 'save'
  /** How problems name it. */
  readonly label: string
  /** In save mode, how many of the person's saves were seen. */
  readonly savesSeen?: number
  /** Live has changed lanes, and `changed` is about to be called. */
  readonly hasNews?: boolean
  /** `changed` is called whenever there is something new to read. `isUndrawn`: no lane has changed. */
  start(changed: (isUndrawn?: boolean) => void): Promise<void>
  stop(): void
  /** Null when there is nothing to say now; a text is a problem to show. */
  read(): Promise<AutomationSnapshot | string | null>
  /** `changed`: the ids of the lanes that differ. */
  write(desired: DesiredLanes, changed: ReadonlySet<string>): Promise<AutomationOutcome>
  /** False for a lane that can't reach Live this way. */
  takes?(lane: LaneRecord): boolean
  /** A cycle of reading and writing has ended. */
  cycleDone?(): void
  /** Tries again the lanes that Live refused to place; true if there are any. */
  retryUnplaced?(): boolean
  /** Others may have deleted clips in which there is something to read. */
  noteRemote?(): void
}

/** Live keeps a default point at the head of every lane, at or before this time. */
export const FIRST_POINT_TIME = -63_000_000

/** Every Set has these lanes: they are never taken away, only cleared to their first point. */
export const KEPT_LANES: ReadonlySet<string> = new Set(['mixer:Tempo', 'mixer:TimeSignature'])

export const isDefaultPoint = (point: Point | undefined): boolean =>
  point !== undefined && point[0]! <= FIRST_POINT_TIME

/** Whether the points automate nothing. */
export const isTrivial = (points: readonly Point[]): boolean =>
  points.length === 0 || (points.length === 1 && isDefaultPoint(points[0]))

export const ownPoints = (points: readonly Point[]): Point[] =>
  points.filter((point) => !isDefaultPoint(point))

/** The relay keeps a lane if others have drawn there by then. */
export function deleteOps(node: DocNode): DocOp[] {
  const { id } = node
  const clear = diffPoints(ownPoints(pointsOf(node)), [])
  return [...(clear ? [{ op: 'splice', id, ...clear } as const] : []), { op: 'delete', id }]
}

/** The wanted points, behind the present default point unless they bring their own. */
export const withDefaultPoint = (wanted: Point[], present: readonly Point[]): Point[] =>
  isDefaultPoint(present[0]) && !isDefaultPoint(wanted[0]) ? [present[0]!, ...wanted] : wanted
