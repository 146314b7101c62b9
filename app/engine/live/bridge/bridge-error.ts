import type { ApplyAnswer } from './live-records.ts'

export type BridgeErrorCode =
  | 'closed'
  | 'not_running'
  | 'timeout'
  | 'unreachable'
  | 'busy'
  | 'unauthorized'
  | 'protocol'

/** The one error of the connection to Live. */
export class BridgeError extends Error {
  override readonly name = 'BridgeError'
  readonly code: BridgeErrorCode
  /** Of an `apply` that timed out: the answer that Live may still give. */
  readonly late?: Promise<ApplyAnswer>

  constructor(code: BridgeErrorCode, message: string, late?: Promise<ApplyAnswer>) {
    super(message)
    this.code = code
    if (late) this.late = late
  }
}

export const SCRIPT_UNREAD =
  "Vantoro in Live and this app aren't the same version: restart Live to finish updating Vantoro."

export const scriptUnread = (): BridgeError => new BridgeError('protocol', SCRIPT_UNREAD)
export const bridgeClosed = (): BridgeError => new BridgeError('closed', 'bridge closed')
