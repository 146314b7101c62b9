// What a room knows of a connected peer. On the relay it is a `Connection`; a test hands in a few
// lines of its own.
import type { PeerInfo, RelayMessage, Role } from '@vantoro/core'

export interface RoomPeer {
  /** New for every connection. */
  readonly clientId: string
  /** The installation's id, when the room let the connection have it. */
  readonly peerId: string | null
  /** The secret by which the installation proves itself, whatever id it says. */
  readonly word: string | null
  /** As the peer says: nobody here can check it. */
  readonly account: string | null
  readonly role: Role
  /** The room keeps `focus`, `name`, `color`, `live` and `picture` current. */
  readonly info: PeerInfo
  /** How long it takes until the peer has what it is sent, and its answer is here. */
  readonly roundTripMs: number
  send(text: string): void
  /** False when the frame was not taken. */
  sendDirect(frame: Uint8Array): boolean
  close(code: number, reason: string): void
}

export const encode = (message: RelayMessage): string => JSON.stringify(message)
