// The usual line: HTTP and WebSocket straight to the relay's address.
import { plainSocket } from './plain-socket.ts'
import { plainUpload } from './plain-upload.ts'
import type { RelayTransport } from './relay-transport.ts'

export const plainTransport: RelayTransport = {
  private: false,

  fetch(url, request = {}, { timeoutMs, started } = {}) {
    started?.()
    const ends = request.signal ? [request.signal] : []
    if (timeoutMs !== undefined) ends.push(AbortSignal.timeout(timeoutMs))
    return fetch(url, { ...request, signal: AbortSignal.any(ends) })
  },

  upload: plainUpload,
  socket: plainSocket,
}
