// Which of the document's objects the tracks and devices of a Set file are. A file has no ids of ours:
// they are matched by position, and count only where the name or the class agrees as well.
import { MASTER_ID, targetRef } from '@vantoro/core'
import type { IdMap, Shadow } from '../../live/index.ts'
import type { LaneTarget, ParsedSet, ParsedTrack } from './parse-als.ts'

/** Document ids in the file's order; null for what has no match. */
export interface SetMapping {
  tracks: (string | null)[]
  returns: (string | null)[]
  main: string | null
  /** By the document id of their owner. */
  devices: Map<string, (string | null)[]>
  hasLane?: HasLane | undefined
}

/** Whether the session has a lane of that name. */
export type HasLane = (owner: string, target: string) => boolean

const SEND_PATH = /^Sends\/TrackSendHolder#(\d+)\/Send$/
/** What the helper in Live calls a mixer's controls, by their paths. It has the paths for the others. */
export const MIXER_NAMES: ReadonlyMap<string, string> = new Map([
  ['Volume', 'volume'],
  ['Pan', 'pan'],
  ['SplitStereoPanL', 'panL'],
  ['SplitStereoPanR', 'panR'],
  ['Speaker', 'speaker'],
])

/** A text says why the file is not what Live has open. */
export function mapSet(
  set: ParsedSet,
  shadow: Pick<Shadow, 'orders' | 'prop'>,
  ids: Pick<IdMap, 'toDoc'>,
  hasLane?: HasLane,
): SetMapping | string {
  const order = (key: string): readonly string[] => shadow.orders.get(key) ?? []
  const matching = (liveId: string | undefined, key: string, value: string): string | null =>
    liveId !== undefined && shadow.prop(liveId, key) === value ? ids.toDoc(liveId) : null
  const map: SetMapping = { tracks: [], returns: [], main: MASTER_ID, devices: new Map(), hasLane }
  const mapDevices = (liveId: string, { devices }: ParsedTrack): void => {
    const chain = order(`devices:${liveId}`)
    const mapped = devices.map(({ tag, index }) => matching(chain[index], 'className', tag))
    map.devices.set(ids.toDoc(liveId), mapped)
  }
  for (const list of ['tracks', 'returns'] as const) {
    const live = order(list)
    if (set[list].length !== live.length) {
      return `the file has ${set[list].length} ${list}, Live has ${live.length} (save again)`
    }
    for (const [i, track] of set[list].entries()) {
      map[list].push(matching(live[i], 'name', track.name))
      mapDevices(live[i]!, track)
    }
  }
  if (set.main) mapDevices(MASTER_ID, set.main)
  return map
}

/** The matched tracks, returns and main track, each with its document id. */
export function owners(set: ParsedSet, map: SetMapping): [ParsedTrack, string][] {
  const pairs = (tracks: (ParsedTrack | null)[], ids: (string | null)[]): [ParsedTrack, string][] =>
    tracks.flatMap((track, i) => {
      const id = ids[i]
      return track && id != null ? [[track, id]] : []
    })
  return [
    ...pairs(set.tracks, map.tracks),
    ...pairs(set.returns, map.returns),
    ...pairs([set.main], [map.main]),
  ]
}

export const mappedOwners = (set: ParsedSet, map: SetMapping): Set<string> =>
  new Set(owners(set, map).map(([, id]) => id))

/**
 * The lane target in the document; null when its device or return has no match. Up to version 1.1.1, lanes from
 * files went by their paths alone: one that the session has keeps that name.
 */
export function targetString(target: LaneTarget, owner: string, map: SetMapping): string | null {
  const { scope, path } = target
  const send = scope === 'mixer' && SEND_PATH.exec(path)
  if (send) {
    const returnId = map.returns[Number(send[1])]
    return returnId == null ? null : `mixer:send:${returnId}`
  }
  const head = scope === 'mixer' ? scope : map.devices.get(owner)?.[target.device]
  if (head == null) return null
  const name = scope === 'mixer' ? MIXER_NAMES.get(path) : target.place
  const byPath = `${head}:${path}`
  return name === undefined || map.hasLane?.(owner, byPath) ? byPath : `${head}:${name}`
}

/** Whether the file has a place for the lane. What is newer than the file may get one. */
export function mayHold(set: ParsedSet, map: SetMapping, owner: string, target: string): boolean {
  const moves = targetRef(target)
  const isKnown = moves === null || [map.returns, map.devices.get(owner)].flat().includes(moves)
  const track = owners(set, map).find(([, id]) => id === owner)?.[0]
  return (
    !track ||
    !isKnown ||
    track.targets.values().some((one) => targetString(one, owner, map) === target)
  )
}
