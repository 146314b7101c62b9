// A guest's first record shows that it holds one of the session's keys, without sending the key. The
// proof is bound to one handshake, so it is worth nothing on any other stream.
import { createHmac, timingSafeEqual } from 'node:crypto'
import { ADMIT_LABEL } from '../../labels.ts'
import { jsonPayload, objectIn } from './records.ts'

export const HASH_BYTES = 32
const MAX_OPEN_BYTES = 1024

export type StreamKind = 'sync' | 'http'

export const admissionProof = (hash: Uint8Array, th: Uint8Array): Buffer =>
  createHmac('sha256', hash).update(`${ADMIT_LABEL}\0`).update(th).digest()

/** The index of the key hash that made the proof, or -1. */
export function admittedBy(proof: Buffer, th: Buffer, hashes: readonly Uint8Array[]): number {
  if (proof.length !== HASH_BYTES) return -1
  // All are tried, so that the time taken doesn't tell which one fits.
  return hashes
    .map((hash) => hash.length === HASH_BYTES && timingSafeEqual(admissionProof(hash, th), proof))
    .indexOf(true)
}

export const openRecord = (kind: StreamKind, proof: Buffer): Buffer =>
  jsonPayload({ k: kind, a: proof.toString('base64url') })

export function parseOpen(payload: Buffer): { kind: StreamKind; proof: Buffer } | null {
  if (payload.length > MAX_OPEN_BYTES) return null
  const { k, a } = objectIn(payload)
  if ((k !== 'sync' && k !== 'http') || typeof a !== 'string' || !/^[\w-]{43}$/.test(a)) return null
  return { kind: k, proof: Buffer.from(a, 'base64url') }
}
