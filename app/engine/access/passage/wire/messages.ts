// Sync messages of any size, cut into records and joined again.
import { PASSAGE_CLOSE } from './close-codes.ts'
import { REC, RecordError, recordPieces } from './records.ts'
import type { SecureStream } from './secure-stream.ts'

const MSG_BINARY = 1
const MSG_LAST = 2

export const NO_ACCESS = "This session doesn't exist, or its link is wrong."
/** What a relay tells a sync client whose key it refuses. */
export const UNAUTHORIZED = JSON.stringify({
  t: 'error',
  code: 'unauthorized',
  message: NO_ACCESS,
  fatal: true,
})

export function messageRecords(data: string | Uint8Array): Buffer[] {
  const kind = typeof data === 'string' ? 0 : MSG_BINARY
  const pieces = [...recordPieces(typeof data === 'string' ? Buffer.from(data) : data)]
  if (pieces.length === 0) return [Buffer.of(kind | MSG_LAST)]
  return pieces.map((piece, i) =>
    Buffer.concat([Buffer.of(i === pieces.length - 1 ? kind | MSG_LAST : kind), piece]),
  )
}

export function sendMessage(stream: SecureStream, data: string | Uint8Array): void {
  for (const payload of messageRecords(data)) stream.send(REC.MSG, payload)
}

export class MessageAssembler {
  max: number
  /** The message so far, in one buffer: kept apart, pieces of a byte each would cost a hundred times that. */
  private buffer = Buffer.alloc(0)
  private size = 0
  private binary: boolean | undefined

  constructor(max: number) {
    this.max = max
  }

  /** The whole message, at its last piece. */
  add(payload: Buffer): string | Buffer | undefined {
    const flags = payload[0]
    if (flags === undefined) throw new RecordError('a message record without its flags')
    const binary = (flags & MSG_BINARY) !== 0
    if (binary !== (this.binary ??= binary))
      throw new RecordError("a message whose pieces aren't of one kind")
    const size = this.size + payload.length - 1
    if (size > this.max) throw new RecordError('a message larger than this end takes')
    if (size > this.buffer.length) this.grow(size)
    payload.copy(this.buffer, this.size, 1)
    this.size = size
    if (!(flags & MSG_LAST)) return undefined
    const whole = this.buffer.subarray(0, size)
    this.buffer = Buffer.alloc(0)
    this.size = 0
    this.binary = undefined
    return binary ? whole : whole.toString()
  }

  /** Takes a record of a sync stream, which it closes for one that doesn't belong there. */
  take(stream: SecureStream, type: number, payload: Buffer): string | Buffer | undefined {
    if (type !== REC.MSG) {
      stream.close(PASSAGE_CLOSE.protocol, 'not a message')
      return undefined
    }
    try {
      const message = this.add(payload)
      stream.consumed(payload.length)
      return message
    } catch {
      stream.close(PASSAGE_CLOSE.tooLarge, 'message too large')
      return undefined
    }
  }

  private grow(size: number): void {
    const grown = Buffer.allocUnsafe(this.size === 0 ? size : Math.min(this.max, 2 * size))
    this.buffer.copy(grown, 0, 0, this.size)
    this.buffer = grown
  }
}
