// What an FL session's relay and its peers send each other, one JSON object per WebSocket message.
import type { RawData } from 'ws'
import { hasMoreValues, parseJson } from '@vantoro/core'
import type { JsonObject } from '@vantoro/core'
import type { FlNode, FlOp } from '../document.ts'
import type { Value } from '../values.ts'

export const RELAY_PORT = 47390
export const SHA = /^[0-9a-f]{64}$/
/** Of one message. The largest document has 8 million. */
const MOST_VALUES = 10_000_000
export const NO_SUCH_SESSION = 'no such session'

export type FlPeer = { id: string; name: string; color: string }
export type Refusal = { why: string; id: string; props?: string[]; by?: string }
export type Welcome = {
  me: string
  seq: number
  nodes: FlNode[]
  peers: FlPeer[]
  presences: { from: string; p: JsonObject }[]
  /** The `ref` of the client's last batch that arrived. */
  received?: number
}

export type PeerMessage =
  /** `client` is a secret by which the relay knows the sender again after a lost connection. */
  | { t: 'hello'; room: string; name: string; color?: string | undefined; client?: string }
  | { t: 'ops'; ops: FlOp[]; share?: true; ref?: number }
  | { t: 'presence'; p: JsonObject }
  | { t: 'ping'; c: number }

export type FlRelayMessage =
  | ({ t: 'welcome' } & Welcome)
  | { t: 'peers'; peers: FlPeer[] }
  | { t: 'ops'; seq: number; from: string; ops: FlOp[]; ref?: Value }
  | ({ t: 'refused'; ref?: Value } & Refusal)
  | { t: 'presence'; from: string; p: JsonObject }
  | { t: 'pong'; c: number; s: number }

/** Undefined when the frame is not JSON, or would take too much memory. */
export function parseFrame(data: RawData): unknown {
  const text = Buffer.isBuffer(data) ? data.toString() : ''
  return hasMoreValues(text, MOST_VALUES) ? undefined : parseJson(text)
}
