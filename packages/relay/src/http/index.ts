// What the relay's HTTP routes, its WebSocket endpoint and its session manager share.
export { createHttpHandler } from './handler.ts'
export {
  NO_ACCESS,
  SECURITY_HEADERS,
  clientAddress,
  readJsonBody,
  sendJson,
  refuseUpgrade,
} from './requests.ts'
export { isRoomPage, roomPath } from './room-paths.ts'
export { bearer, sameSecret } from './secrets.ts'
export { SlowRequests } from './slow-requests.ts'
