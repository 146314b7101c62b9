// The live sessions: their peers, the order of their batches, and who may join them.
export { DEFAULT_ROOM_OPTIONS, type RoomOptions } from './options.ts'
export { Room } from './room.ts'
export { RoomManager, hashKey, safeEqualHex } from './room-manager.ts'
export type { CreatedRoom, RoomManagerOptions, SessionKeys } from './room-manager.ts'
export { generateRoomId } from './room-ids.ts'
export { type RoomPeer, encode } from './room-peer.ts'
