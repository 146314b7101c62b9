// Why the connection to a private session's host couldn't be opened, or ended.

import { PASSAGE_CLOSE } from './wire/close-codes.ts'

export type PrivateFailure =
  | 'host-away'
  | 'no-answer'
  | 'door'
  | 'busy'
  | 'update'
  | 'refused'
  | 'wrong-key'
  | 'no-key'
  | 'unreachable'

const MOST_CAUSES = 6

/** Its message is a sentence for the person. */
export class PrivateStreamError extends Error {
  override readonly name = 'PrivateStreamError'
  readonly failure: PrivateFailure
  readonly closeCode: number

  constructor(message: string, failure: PrivateFailure, closeCode: number = PASSAGE_CLOSE.cut) {
    super(message)
    this.failure = failure
    this.closeCode = closeCode
  }

  /** The host refused the link's key: it opens the session no more. */
  get sealed(): boolean {
    return this.failure === 'refused'
  }
}

/** The private stream's failure in an error's cause chain. */
export function privateFailureOf(error: unknown): PrivateStreamError | null {
  let cause = error
  for (let depth = 0; depth < MOST_CAUSES && cause instanceof Error; depth++) {
    if (cause instanceof PrivateStreamError) return cause
    ;({ cause } = cause)
  }
  return null
}

const SENTENCES: Record<Exclude<PrivateFailure, 'unreachable'>, string> = {
  'host-away':
    "The host isn't hosting this session right now: it runs from their computer while Vantoro is open there.",
  'no-answer': "The host's computer didn't answer in time.",
  door: "This link doesn't open the session right now: the host may have made new invite links. If it goes on, ask the host for the link again.",
  busy: 'This session has as many connections as it takes right now. Try again in a moment.',
  update:
    'This Vantoro is too old for this session: update it (Settings › Updates), then join again.',
  refused:
    "This invite link doesn't open a session (its key isn't one of the session's: the host may have made new links). Ask the host for the link again.",
  'wrong-key':
    "The computer that answered isn't this session's host: its key doesn't match the link. Nothing was sent to it.",
  'no-key': 'This app holds no key of this session.',
}

const REFUSALS = new Map<number, keyof typeof SENTENCES>([
  [PASSAGE_CLOSE.hostAway, 'host-away'],
  [PASSAGE_CLOSE.noAnswer, 'no-answer'],
  [PASSAGE_CLOSE.door, 'door'],
  [PASSAGE_CLOSE.busy, 'busy'],
  [PASSAGE_CLOSE.updateRequired, 'update'],
])

export const streamError = (failure: keyof typeof SENTENCES): PrivateStreamError =>
  new PrivateStreamError(
    SENTENCES[failure],
    failure,
    failure === 'refused' ? PASSAGE_CLOSE.badKey : PASSAGE_CLOSE.cut,
  )

const unreachable = (what: string, reason: string): PrivateStreamError =>
  new PrivateStreamError(`${what}${reason && ` (${reason})`}.`, 'unreachable')

/** Of a passage that ended before its stream opened. */
export function failureOf(code: number, reason: string): PrivateStreamError {
  const refusal = REFUSALS.get(code)
  return refusal ? streamError(refusal) : unreachable("Vantoro's servers can't be reached", reason)
}

/** Of a stream that was open. Only a sealed close, which no relay can forge, refuses the key. */
export const endedOf = (code: number, reason: string, clean: boolean): PrivateStreamError =>
  clean && code === PASSAGE_CLOSE.badKey
    ? streamError('refused')
    : unreachable('The connection to the host was lost', reason)

/** As the platform's `fetch` fails. */
export const networkFailure = (cause: unknown): TypeError =>
  new TypeError('fetch failed', { cause })
