// The transports to a relay, and the choice between them.
export { ApiError } from './api-error.ts'
export { closePrivateTransports, privateTransport, transportFor } from './choice.ts'
export type { RelayTransport } from './relay-transport.ts'
