// One peer's WebSocket, from the accepted upgrade until it closes.
export { Connection } from './connection.ts'
export type { PeerSocket } from './peer-socket.ts'
export { WsSocket } from './ws-socket.ts'
