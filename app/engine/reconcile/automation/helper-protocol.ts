// What the automation helper inside Live says and is asked, in Live's ids. Every lane has a version, and
// each change names the version that it starts from.
import { isCount, isPlainObject } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import type { LaneKind, ToldLane } from '../../sets/index.ts'

export interface LaneName {
  parent: string
  target: string
  /** An envelope of a clip. */
  clip: boolean
}

export interface LiveLane extends LaneName {
  kind: LaneKind
  ver: number
  points: Point[]
  /** Its latest changes, and when Live told of them. */
  told?: readonly ToldLane[]
  /** Live's scripting interface writes its points: only its loop travels here. */
  api: boolean
  /** Absent until one was announced. */
  loop?: number[] | null
}

export type LaneItem =
  | { k: 'full'; lane: LiveLane }
  /** `lane.points` are the new points alone. */
  | { k: 'splice'; lane: LiveLane; ver0: number; i0: number; del: number; total: number }
  | { k: 'loop'; name: LaneName; ver0: number; ver: number; loop: number[] | null }
  | { k: 'gone'; name: LaneName }
  | { k: 'reset' | 'synced' | 'ignored' | 'unknown' }
  | { k: 'malformed'; of: keyof typeof MALFORMED; name: LaneName | null }

export type WriteOp = { parent: string; target: string } & (
  | { o: 'create'; clip?: true }
  | { o: 'splice'; ver: number; i0: number; del: number; points: Point[] }
  | { o: 'remove'; ver: number }
  | { o: 'loop'; ver: number; loop: number[] | null }
)

export type WriteResult =
  | { ok: true; ver: number | null; total: number | null }
  | { ok: false; code: string; why: string | null }

/** What the helper granted at the start. */
export interface Grants {
  clipsOn: boolean
  loopsOn: boolean
  /** It can take a lane away. */
  removeOn: boolean
}

export const MALFORMED = {
  full: "a lane announced in a form this app can't read",
  splice: "a lane change in a form this app can't read",
  loop: "an envelope's loop announced in a form this app can't read",
}

const LOOP_LENGTH = 8

export const keyOf = ({ clip, parent, target }: LaneName): string =>
  `${clip ? 'c' : 't'}\0${parent}\0${target}`

const isKind = (value: unknown): value is LaneKind =>
  value === 'float' || value === 'bool' || value === 'enum'
const isNumbers = (value: unknown): value is number[] =>
  Array.isArray(value) && value.every(Number.isFinite)
const isPoints = (value: unknown): value is Point[] =>
  Array.isArray(value) &&
  value.every((point) => isNumbers(point) && (point.length === 2 || point.length === 6))

export function readItem(item: Record<string, unknown>): LaneItem {
  const { k, parent, target, ver0, ver } = item
  const clip = k === 'loop' || item.clip === true
  const name =
    typeof parent === 'string' && typeof target === 'string' ? { parent, target, clip } : null
  switch (k) {
    case 'full': {
      const lane = readLane(item, name)
      return lane ? { k, lane } : { k: 'malformed', of: k, name }
    }
    case 'splice': {
      const lane = readLane(item, name)
      const { i0, del, total } = item
      return lane && isCount(ver0) && isCount(i0) && isCount(del) && isCount(total)
        ? { k, lane, ver0, i0, del, total }
        : { k: 'malformed', of: k, name }
    }
    case 'loop': {
      const { loop } = item
      const isLoop = loop === null || (isNumbers(loop) && loop.length === LOOP_LENGTH)
      return name && isLoop && isCount(ver0) && isCount(ver)
        ? { k, name, ver0, ver, loop }
        : { k: 'malformed', of: k, name }
    }
    case 'gone':
      return name ? { k, name } : { k: 'ignored' }
    case 'reset':
    case 'synced':
      return { k }
    default:
      return { k: 'unknown' }
  }
}

function readLane(item: Record<string, unknown>, name: LaneName | null): LiveLane | null {
  const { kind, ver, points } = item
  if (!name || !isKind(kind) || !isCount(ver) || !isPoints(points)) return null
  return { ...name, kind, ver, points, api: name.clip && item.api === true }
}

export function readResult(result: unknown): WriteResult {
  const { ok, ver, total, code, why } = isPlainObject(result) ? result : {}
  if (ok === true)
    return { ok, ver: isCount(ver) ? ver : null, total: isCount(total) ? total : null }
  return {
    ok: false,
    code: typeof code === 'string' ? code : 'fault',
    why: typeof why === 'string' ? why : null,
  }
}
