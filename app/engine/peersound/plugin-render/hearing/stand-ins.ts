// What plays in the place of plug-ins that this computer lacks. A stand-in's key is its track's id for
// the instrument's place, and for an effect the track's id, ">" and the id of the device before it.
import type { StepPlan } from '../../../render/index.ts'
import type { StandInKind } from '../../base/ports.ts'
import type { OkChain } from '../scope.ts'

export interface PlayerSpot {
  key: string
  trackId: string
  kind: StandInKind
  /** The device that an effect follows; none at the top of the track's devices. */
  after: string | undefined
}

interface Common extends PlayerSpot {
  /** The plug-ins that it stands in for, in order; never empty. */
  devices: string[]
}

/** For plug-ins of a chain that is rendered from the clips' notes. */
export interface ChainStandIn extends Common {
  limited: false
  chain: OkChain
  /** Their places in the chain. */
  from: number
  to: number
  plan: StepPlan
  /** The highest of their steps that has a maker; -1 when none has. */
  step: number
}

/** For plug-ins whose input only Live can make. */
export interface LimitedStandIn extends Common {
  limited: true
  /** Why their sound can't be made from notes, as a clause of a notice. */
  why: string
  inner?: { name: string; instrument: boolean; rackIsEmpty: boolean }
  /** On a group, a return or the master. */
  bus: boolean
}

export type StandIn = ChainStandIn | LimitedStandIn

export const instrumentSpot = (trackId: string): PlayerSpot => ({
  key: trackId,
  trackId,
  kind: 'instrument',
  after: undefined,
})

export const effectSpot = (trackId: string, after: string | undefined): PlayerSpot => ({
  key: `${trackId}>${after ?? ''}`,
  trackId,
  kind: 'effect',
  after,
})

export function spotOf(key: string): PlayerSpot {
  const [trackId = '', after] = key.split('>')
  return after === undefined ? instrumentSpot(trackId) : effectSpot(trackId, after || undefined)
}
