// Why the connection to a private session's host couldn't be opened, or ended.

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

const DROPPED = 1006
const MOST_CAUSES = 6

/** Its message is a sentence for the person. */
export class PrivateStreamError extends Error {
  override readonly name = 'PrivateStreamError'
  readonly failure: PrivateFailure
  readonly closeCode: number

  constructor(message: string, failure: PrivateFailure, closeCode = DROPPED) {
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
