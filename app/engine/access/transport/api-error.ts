/** A relay that refused a request, or couldn't be reached: `status` is then 0. */
export class ApiError extends Error {
  override readonly name = 'ApiError'
  readonly status: number
  /** The relay's own word for a refusal that the app acts on. */
  readonly code: string | undefined

  constructor(status: number, message: string, cause?: unknown, code?: string) {
    super(message, cause === undefined ? undefined : { cause })
    this.status = status
    this.code = code
  }
}
