import type { Duplex } from 'node:stream'

/** Turns a WebSocket away before any handshake. `status` is for instance "404 Not Found". */
export function refuseUpgrade(socket: Duplex, status: string): void {
  socket.write(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`)
  socket.destroy()
}
