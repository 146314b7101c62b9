// A person's work on automation, and a fault of the script's part that reports it.
import { envelopeId, type Point } from '@vantoro/core'
import { clearLane, drawLane } from '../actions/automation.ts'
import { drawEnvelope } from '../actions/clips.ts'
import type { Live } from '../live.ts'
import { missing, type Lane } from '../set/objects.ts'
import { byHand } from './lever.ts'

interface OneLane {
  /** A track, or a clip. */
  id: string
  target: string
}

/** Draws automation of a track, or a clip's envelope; null takes it away. */
export const draw = (
  live: Live,
  { id, target, points, kind }: OneLane & { points: Point[] | null; kind?: Lane['kind'] },
): void =>
  byHand(live, 'Draw Automation', () => {
    const owner = live.set.get(id)
    if (owner.type === 'clip') drawEnvelope(live.set, owner, target, points)
    else if (points) drawLane(live.set, owner, target, points, kind)
    else clearLane(live.set, owner, target)
  })

/** Gives a clip's envelope a loop of its own, as eight numbers; null links it to the clip's again. */
export const loopEnvelope = (
  live: Live,
  { id, target, loop }: OneLane & { loop: number[] | null },
): void =>
  byHand(live, 'Change Envelope Loop', () => {
    const { tree } = live.set
    const lane = tree.lane(id, target)
    const envelope = tree.get(envelopeId(id, target))
    if (lane?.clip) tree.putLane({ ...lane, loop })
    else if (envelope) tree.fill(envelope, loop ? { envelopeLoop: loop } : undefined)
    else throw missing('envelope')
  })

/** Every overridden control follows its lane again. */
export const reenable = (live: Live): void =>
  byHand(live, 'Re-Enable Automation', () => {
    for (const object of live.set.tree.all()) {
      for (const [key, value] of Object.entries(object.props)) {
        if (key.startsWith('ov:') && value === true) live.set.tree.set(object, key, false)
      }
    }
  })

/** The lane's next change is reported as following a version that the app never heard of. */
export const skipVersion = (live: Live, { id, target }: OneLane): void =>
  void live.automation.raise({ parent: id, target })
