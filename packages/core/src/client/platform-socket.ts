// The socket where nobody gives another: the platform's own WebSocket.
import type { ClientSocket } from './types.ts'

export function platformSocket(url: string): ClientSocket {
  const WebSocket = (globalThis as { WebSocket?: new (url: string) => ClientSocket }).WebSocket
  if (!WebSocket) throw new Error('No WebSocket implementation available')
  return new WebSocket(url)
}
