// Chooses the transport for a relay's address.
import { thisComputer, withoutTrailingSlashes } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { isPrivateAddress } from '../passage/index.ts'
import { plainTransport } from './plain-transport.ts'
import { PrivateTransport } from './private-transport.ts'
import type { RelayTransport } from './relay-transport.ts'

/** Kept by computer, so that engines in one process share nothing. */
const transports = new WeakMap<Computer, Map<string, PrivateTransport>>()

export const transportFor = (server: string, computer = thisComputer()): RelayTransport =>
  isPrivateAddress(server) ? privateTransport(server, computer) : plainTransport(computer)

/** One for each session: all its relay clients share its streams and its last failure. */
export function privateTransport(server: string, computer: Computer): PrivateTransport {
  const address = withoutTrailingSlashes(server)
  const known = transports.get(computer) ?? new Map<string, PrivateTransport>()
  const transport = known.get(address) ?? new PrivateTransport(address, computer)
  transports.set(computer, known.set(address, transport))
  return transport
}

export function closePrivateTransports(computer: Computer): void {
  for (const transport of transports.get(computer)?.values() ?? []) transport.close()
}
