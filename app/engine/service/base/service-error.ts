// How calls are refused: with a sentence for the person, and sometimes a code for the window.
import { isAccountRefusalAtCreate, messageOf } from '@vantoro/core'
import { BridgeError } from '../../live/index.ts'
import { EditionRefusedError, LiveVersionRefusedError } from '../../setup/index.ts'
import { ApiError, RelayUnreachableError } from '../../storage/index.ts'

export class ServiceError extends Error {
  override readonly name = 'ServiceError'
  readonly code: string | undefined

  constructor(message: string, code?: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** The session was left while it started: whoever started it has nothing to report. */
export class LeftMeanwhile extends Error {
  override readonly name = 'LeftMeanwhile'

  constructor(message = 'the session was left while it started') {
    super(message)
  }
}

export interface Refusal {
  message: string
  code: 'live_version' | 'edition_refused'
}

export function refuse(refusal: Refusal | null): void {
  if (refusal) throw new ServiceError(refusal.message, refusal.code)
}

const PORT_TAKEN =
  'Another program uses the port Vantoro hosts on. Choose another port in Settings › Hosting.'

/** Any failure as a refusal. */
export function friendly(error: unknown): ServiceError {
  if (error instanceof ServiceError) return error
  const message = messageOf(error)
  if (
    error instanceof EditionRefusedError ||
    error instanceof LiveVersionRefusedError ||
    error instanceof RelayUnreachableError
  ) {
    return new ServiceError(message, error.code, { cause: error })
  }
  if (error instanceof BridgeError) return new ServiceError(message)
  if (error instanceof ApiError && error.status === 403 && isAccountRefusalAtCreate(message)) {
    return new ServiceError(message, 'storage_full')
  }
  return new ServiceError(message.includes('EADDRINUSE') ? PORT_TAKEN : message)
}

export const unreachable = (error: unknown): boolean =>
  error instanceof RelayUnreachableError ||
  (error instanceof ServiceError && error.code === 'relay_unreachable')
