// Why a stretch of a recording isn't taken for a clip's sound, and the journal's words for it.
import { shortSig } from '../sound/clip-captures.ts'
import type { ForeignSource } from './foreign-sound.ts'
import type { History, SigEntry } from './fingerprints.ts'
import { timeOfDay } from './scope.ts'

type UnheardExpression = 'missing' | 'untold' | 'early'

export type Refusal =
  | { is: 'expression'; how: UnheardExpression }
  /** The track didn't play the clip there. */
  | { is: 'elsewhere'; why: string }
  | { is: 'changed'; history: History; wall0: number; wall1: number }
  | { is: ForeignSource }
  /** It is what the clip was before. `kept` is the clip's last capture; what arrives at a place has none. */
  | {
      is: 'older'
      entry: SigEntry
      current: string
      kept?: { sig: string | undefined; isSame: boolean }
    }
  | { is: 'uncut'; reasons: string[] }

const EXPRESSION: Record<UnheardExpression, string> = {
  missing: "this Live hasn't got its notes' own expression (Vantoro doesn't set it here)",
  untold:
    "its notes' own expression wasn't played (Vantoro in this Live doesn't tell a clip of the expression it sets: Live not restarted since an update)",
  early:
    "heard before Vantoro in this Live was known to tell a clip of its notes' own expression (Live restarted, or paired again, since)",
}

const FOREIGN: Record<ForeignSource, string> = {
  armed: 'the track was armed, and may have played what came into it',
  standIn: "what stands in for a plug-in before it didn't play the clip's current sound",
}

export const soundText = ({ sig, since, margin }: SigEntry): string =>
  `the sound of fingerprint ${shortSig(sig)} (it held from ${timeOfDay(since)}, margin ${margin} ms)`

export const olderText = (current: string): string =>
  `an older one (the clip's is ${shortSig(current)} now)`

function notHeld(history: History, wall0: number, wall1: number): string {
  const at = history.findLastIndex(({ since }) => since <= wall0)
  const [entry, next] = [history[at], history[at + 1]]
  if (!entry)
    return `the app saw the clip first at ${timeOfDay(next?.since ?? 0)}, after the sound began`
  if (entry.since + entry.margin > wall0) {
    return `its fingerprint became ${shortSig(entry.sig)} at ${timeOfDay(entry.since)}, within ${entry.margin} ms before the sound began (an edit from somebody else may not have been in this Live yet)`
  }
  const what =
    next && next.sig !== entry.sig
      ? `its fingerprint changed to ${shortSig(next.sig)} at ${timeOfDay(next.since)}`
      : `an edit came to it at ${timeOfDay(entry.until ?? 0)}`
  return `${what}, before the sound ended at ${timeOfDay(wall1)}`
}

export function refusalText(refusal: Refusal): string {
  switch (refusal.is) {
    case 'uncut':
      return `not cut: ${refusal.reasons.join('; ')}`
    case 'expression':
      return `not its sound: ${EXPRESSION[refusal.how]}`
    case 'elsewhere':
      return `not its sound: ${refusal.why}`
    case 'changed':
      return `not its sound: ${notHeld(refusal.history, refusal.wall0, refusal.wall1)}`
    case 'older': {
      const { entry, current, kept } = refusal
      const why = kept
        ? `its last capture, ${shortSig(kept.sig)}, is ${kept.isSame ? 'that one' : 'newer'}`
        : 'the sound that arrives at a place is wanted as it is now'
      return `${soundText(entry)}, ${olderText(current)}: not kept (${why})`
    }
    default:
      return `not its sound: ${FOREIGN[refusal.is]}`
  }
}
