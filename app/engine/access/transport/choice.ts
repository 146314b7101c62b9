// Chooses the transport for a relay's address.
import type { Computer } from '../../live/index.ts'
import { PrivateStreamError, isPrivateAddress } from '../passage/index.ts'
import { plainTransport } from './plain-transport.ts'
import type { RelayTransport } from './relay-transport.ts'

export const transportFor = (server: string, computer?: Computer): RelayTransport =>
  isPrivateAddress(server) ? tooOldForPrivate : plainTransport(computer)

/** This version has no sealed transport yet, and fails like any version too old for a session. */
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
