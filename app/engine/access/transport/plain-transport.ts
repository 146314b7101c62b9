// The default transport: HTTP and WebSocket straight to the relay's address.
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'
import { timeoutSignal } from '@vantoro/core'
import { thisComputer } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { plainSocket } from './plain-socket.ts'
import { plainUpload } from './plain-upload.ts'
import type { RelayTransport } from './relay-transport.ts'

// How long each address of a relay has to answer before the next is tried. Around the world or by
// satellite the default of a quarter second is too short: without IPv6 one would never connect.
setDefaultAutoSelectFamilyAttemptTimeout(2000)

export const plainTransport = (
  computer: Pick<Computer, 'clock' | 'fetch' | 'httpAgent'> = thisComputer(),
): RelayTransport => ({
  private: false,

  fetch(url, request = {}, { timeoutMs, started } = {}) {
    started?.()
    const ends = request.signal ? [request.signal] : []
    if (timeoutMs !== undefined) ends.push(timeoutSignal(computer.clock, timeoutMs))
    return computer.fetch(url, { ...request, signal: AbortSignal.any(ends) })
  },

  upload: (url, upload) => plainUpload(url, upload, computer.httpAgent(url)),
  socket: (url) => plainSocket(url, computer.httpAgent(url)),
})
