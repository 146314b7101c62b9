// What the person reads of a resync, and whom they mean by a name.
import { plural } from '@vantoro/core'
import type { PeerInfo } from '@vantoro/core'
import type { ResyncOutcome } from './types.ts'

const NAMES_SHOWN = 4

/** Of a giver's failure only the code reaches the asker. */
export class ResyncError extends Error {
  override readonly name = 'ResyncError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

export function failText(code: string, who: string): string {
  switch (code) {
    case 'unavailable':
      return `${who}'s Live can't write a copy of its Set (Vantoro in it is out of date, or doesn't run fully).`
    case 'timeout':
      return `${who}'s app didn't answer (it may be out of date, or busy): try again in a moment.`
    case 'left':
      return `${who} left the session.`
    case 'busy':
      return `${who}'s Live is busy: try again in a moment.`
    default:
      return `${who}'s app couldn't send a copy of its Set.`
  }
}

/** The collaborator of that name, or a sentence on why there is none. */
export function findPeer(candidates: readonly PeerInfo[], name: string): PeerInfo | string {
  const namesOf = (peers: readonly PeerInfo[]): string => peers.map((one) => one.name).join(', ')
  if (candidates.length === 0) return 'Nobody else is in this session.'
  const wanted = name.trim().toLowerCase()
  if (wanted === '') {
    return candidates.length === 1 ? candidates[0]! : `Say whose Set: ${namesOf(candidates)}.`
  }
  const begin = candidates.filter((peer) => peer.name.toLowerCase().startsWith(wanted))
  const exact = begin.filter((peer) => peer.name.toLowerCase() === wanted)
  if (exact.length === 1) return exact[0]!
  if (begin.length > 1) return `More than one collaborator is called that: ${namesOf(begin)}.`
  return begin[0] ?? `Nobody called ${name.trim()} is in this session (${namesOf(candidates)}).`
}

export function resyncLine(outcome: ResyncOutcome): string {
  const { from, reason, failed } = outcome
  if (reason !== undefined) return `Couldn't resync from ${from}: ${reason}`
  const failures = failed.map(({ name, why }) => `${name} (${why})`).join(', ')
  const left = failures && `; left: ${failures}`
  return `Resynced from ${from}: ${whatWasDone(outcome)}; ${howItStands(outcome)}${left}.`
}

function whatWasDone(outcome: ResyncOutcome): string {
  const { replaced, inserted, returnContents = 0, mainDevices, undoSteps } = outcome
  const parts = [
    replaced > 0 && `${plural(replaced, 'track')} replaced`,
    inserted > 0 && `${plural(inserted, 'track')} added`,
    returnContents === 1 && "a return's devices replaced",
    returnContents > 1 && `${returnContents} returns' devices replaced`,
    mainDevices && "the Main track's devices replaced",
  ].filter(Boolean)
  if (parts.length === 0) return 'nothing to replace'
  const undo = undoSteps === 1 ? ' (one Undo takes it back)' : ` (${undoSteps} Undo steps)`
  return parts.join(', ') + (undoSteps > 0 ? undo : '')
}

function howItStands(outcome: ResyncOutcome): string {
  if (outcome.same === null) return 'not compared afterwards'
  if (outcome.same) return 'your Set is now the same as theirs'
  return `still different: ${outcome.remaining.length > 0 ? summarize(outcome) : 'see the log'}`
}

function summarize({ left, remaining }: ResyncOutcome): string {
  if (left.length === 0) return `${remaining.length} lines`
  const names = left
    .slice(0, NAMES_SHOWN)
    .map(({ kind, name }) => (kind === 'track' || kind === 'return' ? `"${name}"` : name))
  return names.join(', ') + (left.length > NAMES_SHOWN ? '...' : '')
}
