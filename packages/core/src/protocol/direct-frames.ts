// The binary frame in which the relay passes bytes from one peer to exactly one other. The peer id
// names the target on the way to the relay and the sender on the way from it.
import { isValidId } from '../base/index.ts'

/** "KD" and the format's version. */
const DIRECT_HEAD: readonly number[] = [0x4b, 0x44, 1]
export const MAX_DIRECT_BODY = 1024 * 1024

const BODY_AT = DIRECT_HEAD.length + 1

export interface DirectFrame {
  peer: string
  body: Uint8Array
}

export function encodeDirect(peer: string, body: Uint8Array): Uint8Array<ArrayBuffer> {
  if (!isValidId(peer)) throw new Error('a direct message names a peer by a valid client ID')
  if (body.length > MAX_DIRECT_BODY) {
    throw new Error(`a direct message's body is at most ${MAX_DIRECT_BODY} bytes`)
  }
  const frame = new Uint8Array(BODY_AT + peer.length + body.length)
  frame.set(DIRECT_HEAD)
  frame[DIRECT_HEAD.length] = peer.length
  for (let i = 0; i < peer.length; i++) frame[BODY_AT + i] = peer.charCodeAt(i)
  frame.set(body, BODY_AT + peer.length)
  return frame
}

/** Null when the bytes are no direct frame. The body is a view of them, not a copy. */
export function decodeDirect(bytes: Uint8Array): DirectFrame | null {
  if (bytes.length < BODY_AT || DIRECT_HEAD.some((byte, i) => bytes[i] !== byte)) return null
  const bodyAt = BODY_AT + bytes[DIRECT_HEAD.length]!
  if (bytes.length < bodyAt || bytes.length > bodyAt + MAX_DIRECT_BODY) return null
  const peer = String.fromCharCode(...bytes.subarray(BODY_AT, bodyAt))
  return isValidId(peer) ? { peer, body: bytes.subarray(bodyAt) } : null
}
