// What the relay's HTTP routes, its WebSocket endpoint and its session manager share.
export { createHttpHandler } from './handler.ts'
export { NO_ACCESS, clientAddress, originAllowed, refuseUpgrade } from './requests.ts'
export { bearer } from './secrets.ts'
export { SlowRequests } from './slow-requests.ts'
