// The session's live connection, straight to its relay. Unlike the platform's WebSocket it reports how
// much has arrived, so that a large Set on a slow connection isn't taken for silence.
import type { Agent } from 'node:http'
import type { Socket } from 'node:net'
import { WebSocket } from 'ws'
import type { ClientSocket } from '@vantoro/core'

/** A whole Set arrives as one message. */
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024

class PlainSocket extends WebSocket {
  private tcp: Socket | null = null

  constructor(url: string, agent: Agent | undefined) {
    super(url, {
      maxPayload: MAX_MESSAGE_BYTES,
      perMessageDeflate: false,
      // Megabytes of batches may be read at once: each has a turn of its own.
      allowSynchronousEvents: false,
      agent,
    })
    this.once('upgrade', ({ socket }) => (this.tcp = socket))
    // Every error is followed by a close, so callers need no error listener.
    this.on('error', () => {})
  }

  get bytesReceived(): number {
    return this.tcp?.bytesRead ?? 0
  }
}

export const plainSocket = (url: string, agent?: Agent): ClientSocket =>
  new PlainSocket(url, agent) as ClientSocket
