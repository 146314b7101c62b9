// The live sessions: their peers, the order of their batches, and who may join them.
export type { BatchKind } from './sequencer.ts'
export { DEFAULT_ROOM_OPTIONS, type RoomOptions } from './options.ts'
export { Room } from './room.ts'
export {
  type CreatedRoom,
  RoomManager,
  type RoomManagerOptions,
  type ShutdownReason,
  type SessionKeys,
  hashKey,
  safeEqualHex,
} from './room-manager.ts'
export { generateRoomId } from './room-ids.ts'
export { type RoomPeer, encode } from './room-peer.ts'
