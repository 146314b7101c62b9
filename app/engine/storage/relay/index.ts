// The client of a relay's HTTP interface.
export type { RelayInfo, RoomCreated, RoomInfo, Capabilities } from './responses.ts'
export { TOO_LONG, WrongContent } from './file-download.ts'
export type { DownloadOptions } from './file-download.ts'
export { partsDoneWaitMs } from './file-upload.ts'
export { whyUnreachable } from './network-error.ts'
export { RelayApi, STALL_MS } from './relay-api.ts'
export type { SessionOptions } from './relay-api.ts'
