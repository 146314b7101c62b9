// One file on its way into the store, which others may read while it is still being written.
import { open } from 'node:fs/promises'

export const READ_CHUNK = 256 * 1024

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
          const chunk = new Uint8Array(Math.min(READ_CHUNK, bound - at))
          const { bytesRead } = await file.read(chunk, 0, chunk.length, at)
          if (bytesRead === 0) throw new Error('the uploaded file is shorter than written')
          at += bytesRead
          yield chunk.subarray(0, bytesRead)
        } else {
          await new Promise<void>((resolve) => this.wake.push(resolve))
        }
      }
    } finally {
      await file.close()
    }
  }
}
