// Which of the document's objects the tracks and devices of a Set file are. A file has no ids of ours:
// they are matched by position, and count only where the name or the class agrees as well.
import type { IdMap, Shadow } from '../../live/index.ts'
import type { LaneTarget, ParsedSet, ParsedTrack } from './parse-als.ts'

/** Document ids in the file's order; null for what has no match. */
export interface SetMapping {
  tracks: (string | null)[]
  returns: (string | null)[]
  main: string | null
  /** By the document id of their owner. */
  devices: Map<string, (string | null)[]>
}

const MAIN = 'master'
const SEND_PATH = /^Sends\/TrackSendHolder#(\d+)\/Send$/

/** A text says why the file is not what Live has open. */
export function mapSet(
  set: ParsedSet,
  shadow: Pick<Shadow, 'orders' | 'prop'>,
  ids: Pick<IdMap, 'toDoc'>,
): SetMapping | string {
  const order = (key: string): readonly string[] => shadow.orders.get(key) ?? []
  const matching = (liveId: string | undefined, key: string, value: string): string | null =>
    liveId !== undefined && shadow.prop(liveId, key) === value ? ids.toDoc(liveId) : null
  const map: SetMapping = { tracks: [], returns: [], main: MAIN, devices: new Map() }
  const mapDevices = (liveId: string, { devices }: ParsedTrack): void => {
    const chain = order(`devices:${liveId}`)
    const mapped = devices.map(({ tag }, i) => matching(chain[i], 'className', tag))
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
  if (set.main) mapDevices(MAIN, set.main)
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

/** The lane target in the document; null when its device or return has no match. */
export function targetString(target: LaneTarget, owner: string, map: SetMapping): string | null {
  if (target.scope === 'device') {
    const device = map.devices.get(owner)?.[target.device]
    return device == null ? null : `${device}:${target.path}`
  }
  const send = SEND_PATH.exec(target.path)
  if (!send) return `mixer:${target.path}`
  const returnId = map.returns[Number(send[1])]
  return returnId == null ? null : `mixer:send:${returnId}`
}
