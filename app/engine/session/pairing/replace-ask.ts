// The questions that a pairing asks before the session's version replaces the person's Set, or while a
// return waits for them or for Live.
import type { LogFields } from '@vantoro/core'
import type { SetFileStamp } from '../store/index.ts'

export type ReplaceWhy = 'unknown' | 'poor' | 'copy'
export type WaitWhy = 'helper' | 'export' | 'stop'

export interface ReplaceAsk {
  why: ReplaceWhy | WaitWhy | 'save'
  /** The copy of Live's Set that was kept for this question. */
  copy: string | null
  /** The Set's file and name. */
  file: string | null
  set?: string
  /** Asked in a running session, not at its start. */
  running?: true
  detail: string
  again?: true
  /** What was done in the Set can be merged. */
  merge?: true
  /** Nobody was asked: Live opened the Set again, which the session has. */
  reopened?: true
  /** Of "export" and "stop": the device concerned. */
  name?: string
}

/** `signal` fires when the question has become moot. */
export type Confirm<Answer = boolean> = (ask: ReplaceAsk, signal: AbortSignal) => Promise<Answer>

/** True lets the session's version replace the Set. */
export type ReplaceAnswer = boolean | 'merge'

export interface QuestionOptions {
  confirmReplace?: Confirm<ReplaceAnswer>
  /** Asks the person to save the Set; false cancels. */
  confirmSave?: Confirm
  /** Tells the person that a return waits for Live; false cancels. */
  confirmWait?: Confirm
  /** The session's version is about to replace the Set. */
  replacing?: (ask: ReplaceAsk) => void
}

const NOT_REPLACED = "the session's version didn't replace it."
const NOT_READ =
  'you cancelled before everything in it was read, and nothing of the session came into it.'
const DECLINED: Record<ReplaceAsk['why'], string> = {
  unknown: NOT_REPLACED,
  poor: NOT_REPLACED,
  copy: NOT_REPLACED,
  save: 'you cancelled before it was saved, and nothing of the session came into it.',
  helper: NOT_READ,
  export: NOT_READ,
  stop: NOT_READ,
}

export class ReplaceDeclined extends Error {
  override readonly name = 'ReplaceDeclined'
  readonly ask: ReplaceAsk

  constructor(ask: ReplaceAsk) {
    super(`Your Set was left as it is: ${DECLINED[ask.why]}`)
    this.ask = ask
  }
}

export const PAIRING_GIVEN_UP = 'The pairing with Live was given up: Live went, or the app stopped.'

/** A copy of the Set as Live has it now, and whether that is what the Set's file has. */
export interface SetLook {
  copy: string | null
  /** Null when nothing tells. */
  same: boolean | null
  /** Whatever else differs, the plug-ins sound as in the file. */
  sameSounds?: boolean
  file: SetFileStamp | null
  copyMs: number
  compareMs: number
  /** Why there is no copy or no comparison, or the first differences. */
  note?: string | string[]
}

export const lookFields = (look: SetLook | undefined): LogFields =>
  look
    ? {
        setCopy: look.copy,
        setIsFile: look.same,
        setCopyMs: look.copyMs,
        setCompareMs: look.compareMs,
        setNote: look.note,
      }
    : {}
