// The client of a relay's HTTP interface.
export type { RelayInfo, RoomInfo } from './responses.ts'
export { TOO_LONG, WrongContent } from './file-download.ts'
export { whyUnreachable } from './network-error.ts'
export { RelayApi } from './relay-api.ts'
