// The transports to a relay, and the choice between them.
export { ApiError } from './api-error.ts'
export { closePrivateTransports, privateTransport, transportFor } from './choice.ts'
export { plainTransport } from './plain-transport.ts'
export type { RelayTransport, UploadRequest } from './relay-transport.ts'
