// What a connection needs of its WebSocket. On the relay it is one of `ws`; in a test, two objects
// that hand each other their messages.

export interface PeerSocket {
  /** 1 while messages can be sent. */
  readonly readyState: number
  /** Bytes taken by `send` that the network hasn't taken yet. */
  readonly bufferedAmount: number
  /** Bytes that have arrived, those of an unfinished message included. */
  readonly bytesReceived: number
  send(data: Uint8Array, options: { binary: boolean }): void
  /** One message, whose pieces are made as the network takes them. */
  sendText(pieces: Iterable<Uint8Array>): void
  ping(): void
  close(code: number, reason: string): void
  /** Ends the connection at once, without a closing handshake. */
  terminate(): void
  on(event: 'message', listener: (data: Uint8Array, isBinary: boolean) => void): unknown
  on(event: 'pong' | 'close', listener: () => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
}

export const SOCKET_OPEN = 1

const MAX_REASON_BYTES = 123

/** A close frame carries 123 bytes of reason: a longer one is cut between two characters. */
export function closeReason(text: string): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(MAX_REASON_BYTES))
  return text.slice(0, read)
}
