// Which line leads to a relay's address.
import type { Computer } from '../../live/index.ts'
import { PrivateStreamError, isPrivateAddress } from '../passage/index.ts'
import { plainTransport } from './plain-transport.ts'
import type { RelayTransport } from './relay-transport.ts'

export const transportFor = (server: string, computer?: Computer): RelayTransport =>
  isPrivateAddress(server) ? tooOldForPrivate : plainTransport(computer)

/** This version opens no sealed lines yet, and says so as any version too old for a session does. */
const tooOldForPrivate: RelayTransport = {
  private: true,
  fetch: async () => refuse(),
  upload: async () => refuse(),
  socket: () => refuse(),
}

function refuse(): never {
  throw new PrivateStreamError(
    'This Vantoro is too old for this session: update it (Settings › Updates), then join again.',
    'update',
  )
}
