// Failures that the relay's HTTP API answers with a status and a message.

export const REKEYED_TEXT =
  "The host made new invite links, so the link you have doesn't open this session any more. Ask the host for the new one."

export class StatusError extends Error {
  readonly status: number
  /** What the client can tell it by. */
  readonly code: string | undefined

  /** The message is English text for the client. */
  constructor(status: number, message: string, code?: string) {
    super(message)
    this.status = status
    this.code = code
  }
}
