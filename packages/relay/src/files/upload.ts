// One upload in progress, which others may read while it is still being written.
import { type FileHandle, open } from 'node:fs/promises'

export const READ_CHUNK = 256 * 1024
/** A relay that takes in a fast upload gets around to its readers only now and then. */
const READS_AT_ONCE = 8

export class Upload {
  /** What the uploader declared. */
  readonly size: number
  readonly tmp: string
  readonly final: string
  written = 0
  state: 'writing' | 'done' | 'failed' = 'writing'
  error: unknown = null
  private wake: (() => void)[] = []

  constructor(size: number, tmp: string, final: string) {
    this.size = size
    this.tmp = tmp
    this.final = final
  }

  grow(bytes: number): void {
    this.written += bytes
    this.poke()
  }

  /** The file is verified and in its place. */
  finish(): void {
    this.state = 'done'
    this.poke()
  }

  fail(error: unknown): void {
    this.state = 'failed'
    this.error = error
    this.poke()
  }

  /** Lets every waiting reader look again. */
  poke(): void {
    const readers = this.wake
    this.wake = []
    for (const wake of readers) wake()
  }

  /**
   * The bytes from `start` to `end`, inclusive, as they arrive. The last one comes only when the
   * whole file is verified, so that nobody takes an unverified file for a complete one. A reader
   * whose `gone` has fired ends at the next `poke`.
   */
  async *read(
    start: number,
    end: number = this.size - 1,
    gone?: AbortSignal,
  ): AsyncGenerator<Uint8Array> {
    // Once complete it has moved.
    const file = await open(this.tmp).catch(() => open(this.final))
    try {
      let at = start
      while (at <= end && !gone?.aborted) {
        if (this.state === 'failed') throw this.error ?? new Error('the upload failed')
        const bound = this.state === 'done' ? end + 1 : Math.min(this.written, end)
        if (at < bound) {
          const reads: Promise<Uint8Array>[] = []
          for (let from = at; from < bound && reads.length < READS_AT_ONCE; from += READ_CHUNK) {
            reads.push(readPiece(file, from, Math.min(READ_CHUNK, bound - from)))
          }
          for (const piece of await Promise.all(reads)) {
            at += piece.length
            yield piece
          }
        } else {
          await new Promise<void>((resolve) => this.wake.push(resolve))
        }
      }
    } finally {
      await file.close()
    }
  }
}

async function readPiece(file: FileHandle, at: number, length: number): Promise<Uint8Array> {
  const { buffer, bytesRead } = await file.read(new Uint8Array(length), 0, length, at)
  if (bytesRead < length) throw new Error('the uploaded file is shorter than written')
  return buffer
}
