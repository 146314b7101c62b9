// The recordings and note logs that the stand-ins for missing plug-ins request.
import { innerArrivesId, parseInnerId } from '@vantoro/core'
import type { Doc } from '@vantoro/core'
import { clipHasGroove } from '../../../render/index.ts'
import type { DryPlace, NotePlayer } from '../../base/ports.ts'
import type { Players } from './players.ts'
import type { LimitedStandIn, StandIn } from './stand-ins.ts'

interface Heard {
  standIns: readonly StandIn[]
  players: Pick<Players, 'placed' | 'linkOf'>
}

const isFrozen = (doc: Doc, { trackId }: StandIn): boolean =>
  doc.get(trackId)?.props.frozen === true

export const limitedNeeds = (doc: Doc, { standIns }: Heard): string[] =>
  standIns
    .filter((standIn) => standIn.limited && !isFrozen(doc, standIn))
    .map(({ devices }) => devices.at(-1)!)

/** The unit whose sound goes into the stand-in's plug-ins. */
function inputOf(doc: Doc, { trackId, devices, inner }: LimitedStandIn): string | undefined {
  const first = devices[0]!
  if (inner) {
    const place = inner.instrument ? undefined : parseInnerId(first)
    return (place && innerArrivesId(place.rackId, place.path)) ?? undefined
  }
  const onTrack = doc.children(trackId, 'device')
  const at = onTrack.findIndex(({ id }) => id === first)
  return at < 0 ? undefined : (onTrack[at - 1]?.id ?? trackId)
}

export const dryPlaces = (doc: Doc, { standIns, players }: Heard): DryPlace[] =>
  standIns.flatMap((standIn) => {
    const { key, trackId, kind, after = null, devices } = standIn
    const fx = players.placed(key)
    const node = standIn.limited && kind === 'effect' ? inputOf(doc, standIn) : undefined
    return fx === undefined || node === undefined
      ? []
      : [{ trackId, node, after, last: devices.at(-1)!, fx }]
  })

/** A groove, like a MIDI effect that can't be followed, changes notes in a way that only Live knows. */
export const notePlayers = (doc: Doc, { standIns, players }: Heard): NotePlayer[] =>
  standIns.flatMap((standIn) => {
    const { key, trackId, kind, devices, limited } = standIn
    const link = players.linkOf(key)
    if (kind !== 'instrument' || link === undefined || isFrozen(doc, standIn)) return []
    const matters = limited || doc.children(trackId, 'clip').some((clip) => clipHasGroove(clip))
    return matters ? [{ trackId, instrumentId: devices[0]!, link }] : []
  })
