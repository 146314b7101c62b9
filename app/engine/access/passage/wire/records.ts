// Sealed records: all that travels on a stream after its handshake. A record's number is part of its
// nonce and its direction part of what is authenticated, so one that is altered, repeated, left out,
// moved or sent back doesn't open. Sealing is synchronous, which keeps records in order by itself.
import { createCipheriv, createDecipheriv } from 'node:crypto'
import { fieldsOf, parseJson } from '@vantoro/core'
import type { DirectionKeys, Role } from './handshake.ts'

export const REC = {
  OPEN: 16,
  MSG: 32,
  HEAD: 48,
  BODY: 49,
  END: 50,
  ABORT: 51,
  CREDIT: 64,
  CLOSE: 65,
  PING: 66,
} as const

const MAX_RECORD_BYTES = 64 * 1024
/** One more, for the flags of a message's piece. */
const MAX_PAYLOAD_BYTES = MAX_RECORD_BYTES + 1
const MAX_FRAME_BYTES = MAX_RECORD_BYTES + 64
const TAG_BYTES = 16
/** The frame's kind, the record's type and the tag. */
export const RECORD_OVERHEAD = 2 + TAG_BYTES
const MAX_RECORDS = 2 ** 40
const SEALED = 3
const FRAME_START = Buffer.of(SEALED)
const ASSOCIATED: Record<Role, Buffer> = {
  guest: Buffer.of(SEALED, 0x67),
  host: Buffer.of(SEALED, 0x68),
}

export interface StreamRecord {
  type: number
  payload: Buffer
}

export class RecordError extends Error {
  override readonly name = 'RecordError'
}

export const recordCost = (payload: Uint8Array): number => payload.length + RECORD_OVERHEAD

export function checkPayload(payload: Uint8Array): void {
  if (payload.length > MAX_PAYLOAD_BYTES) throw new RecordError('a record larger than records are')
}

/** The bytes in pieces that each fit a record; none for no bytes. */
export function* recordPieces(bytes: Uint8Array): Generator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += MAX_RECORD_BYTES)
    yield bytes.subarray(at, at + MAX_RECORD_BYTES)
}

export const jsonPayload = (value: unknown): Buffer => Buffer.from(JSON.stringify(value))

/** Empty for anything but a JSON object. */
export function objectIn(payload: Buffer | string): Record<string, unknown> {
  return fieldsOf(parseJson(payload.toString()))
}

function nonceOf(iv: Buffer, sequence: number): Buffer {
  const nonce = Buffer.from(iv)
  nonce.writeBigUInt64BE(nonce.readBigUInt64BE(4) ^ BigInt(sequence), 4)
  return nonce
}

export class RecordSealer {
  private readonly keys: DirectionKeys
  private readonly sender: Role
  private sealed = 0

  constructor(keys: DirectionKeys, sender: Role) {
    this.keys = keys
    this.sender = sender
  }

  seal(type: number, payload: Uint8Array): Buffer {
    checkPayload(payload)
    if (this.sealed >= MAX_RECORDS)
      throw new RecordError('this stream sealed all the records it may')
    const cipher = createCipheriv(
      'aes-256-gcm',
      this.keys.key,
      nonceOf(this.keys.iv, this.sealed++),
    )
    cipher.setAAD(ASSOCIATED[this.sender])
    const text = [cipher.update(Buffer.of(type)), cipher.update(payload), cipher.final()]
    return Buffer.concat([FRAME_START, ...text, cipher.getAuthTag()])
  }
}

export class RecordOpener {
  private readonly keys: DirectionKeys
  private readonly sender: Role
  private opened = 0

  constructor(keys: DirectionKeys, sender: Role) {
    this.keys = keys
    this.sender = sender
  }

  open(frame: Buffer): StreamRecord {
    if (frame.length < RECORD_OVERHEAD || frame.length > MAX_FRAME_BYTES || frame[0] !== SEALED)
      throw new RecordError("a frame that isn't a sealed record")
    if (this.opened >= MAX_RECORDS)
      throw new RecordError('this stream opened all the records it may')
    const decipher = createDecipheriv(
      'aes-256-gcm',
      this.keys.key,
      nonceOf(this.keys.iv, this.opened++),
    )
    decipher.setAAD(ASSOCIATED[this.sender]).setAuthTag(frame.subarray(-TAG_BYTES))
    const text = decipher.update(frame.subarray(1, -TAG_BYTES))
    try {
      decipher.final()
    } catch {
      throw new RecordError("a record that doesn't open: altered, replayed or out of order")
    }
    return { type: text[0]!, payload: text.subarray(1) }
  }
}
