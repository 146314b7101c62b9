// The failures of the account service's client, and the refusals that the person reads.
import { messageOf } from '@vantoro/core'

/**
 * A refusal or failure as the service's client reports it, with details that callers use before
 * `asAccountError` drops them.
 */
export class CloudError extends Error {
  override readonly name = 'CloudError'
  /** 0 when no answer arrived. */
  readonly status: number
  readonly code: string
  retryAfterMs: number | undefined
  detail: Record<string, unknown> | undefined

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }

  get offline(): boolean {
    return this.status === 0
  }
}

export class AccountError extends Error {
  override readonly name = 'AccountError'
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

const OFFLINE =
  "You're offline: Vantoro's servers can't be reached. Check the internet connection, then try again."

/**
 * The code survives `asAccountError`, so this test works before and after the conversion. Errors
 * of other classes give false.
 */
export const refusedWith = (error: unknown, ...codes: string[]): boolean =>
  (error instanceof CloudError || error instanceof AccountError) && codes.includes(error.code ?? '')

/**
 * An AccountError passes through unchanged, so converting twice does no harm. With status 0 the
 * offline text replaces the message but the code stays; other errors keep just their message.
 */
export function asAccountError(error: unknown): AccountError {
  if (error instanceof AccountError) return error
  if (!(error instanceof CloudError)) return new AccountError(messageOf(error))
  return new AccountError(error.offline ? OFFLINE : error.message, error.code)
}
