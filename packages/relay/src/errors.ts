// Failures that the relay's HTTP API answers with a status and a message.

export class StatusError extends Error {
  readonly status: number

  /** The message is English text for the client. */
  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}
