// The live sessions: their peers, the order of their batches, and who may join them.
export { valueSize } from './document-size.ts'
export { type JoinRefusal, Room } from './room.ts'
export { RoomManager } from './room-manager.ts'
export type { CreatedRoom, RoomManagerOptions, SessionKeys } from './room-manager.ts'
export { type RoomPeer, encode } from './room-peer.ts'
