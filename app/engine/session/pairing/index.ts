// How the Set that is open in Live is bound to a session, and what the person is asked on the way.
export {
  MIN_CONFIDENCE,
  adopt,
  heldIn,
  isUnheard,
  matchConfidence,
  sameNotes,
  sampleOf,
} from './adopt.ts'
export { chooseResumePoint, setFileOf } from './choose-return.ts'
export type { ResumePlan } from './choose-return.ts'
export { FormerSession } from './former-session.ts'
export { PairedSet } from './paired-set.ts'
export type { SessionMark } from './paired-set.ts'
export { Pairing, untilConnected } from './pairing.ts'
export type { PairingHooks, SessionMode, SetChange } from './pairing.ts'
export { Questions } from './questions.ts'
export { ReplaceDeclined, lookFields } from './replace-ask.ts'
export type { QuestionOptions, ReplaceAnswer, ReplaceAsk } from './replace-ask.ts'
