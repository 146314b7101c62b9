// Appends to a file, one write at a time. What arrives during a write goes out together with the
// next: a fast upload needs few writes, and the bytes of a slow one are on the disk at once.
import type { FileHandle } from 'node:fs/promises'

/** Held in memory before the sender has to wait. */
const MOST_HELD = 4 * 1024 * 1024

export class BatchingWriter {
  private readonly file: FileHandle
  private readonly onWritten: (bytes: number) => void
  private held: Uint8Array[] = []
  private heldBytes = 0
  private writing: Promise<void> | null = null
  private failure: { error: unknown } | null = null

  constructor(file: FileHandle, onWritten: (bytes: number) => void) {
    this.file = file
    this.onWritten = onWritten
  }

  /** Resolves when there is room for more. */
  async add(chunk: Uint8Array): Promise<void> {
    this.check()
    this.held.push(chunk)
    this.heldBytes += chunk.length
    this.writing ??= this.writeHeld()
    if (this.heldBytes >= MOST_HELD) await this.writing
  }

  /** Resolves when everything is written. */
  async end(): Promise<void> {
    while (this.writing) await this.writing
    this.check()
  }

  private check(): void {
    if (this.failure) throw this.failure.error
  }

  private async writeHeld(): Promise<void> {
    const chunks = this.held
    const bytes = this.heldBytes
    this.held = []
    this.heldBytes = 0
    try {
      await writeAll(this.file, chunks, bytes)
      this.onWritten(bytes)
    } catch (error) {
      // Kept for the next call: nobody may be waiting right now.
      this.failure = { error }
    }
    this.writing = this.heldBytes > 0 && !this.failure ? this.writeHeld() : null
  }
}

async function writeAll(file: FileHandle, chunks: Uint8Array[], bytes: number): Promise<void> {
  let rest = chunks
  let left = bytes
  while (left > 0) {
    const { bytesWritten } = await file.writev(rest)
    left -= bytesWritten
    if (left > 0) rest = [Buffer.concat(rest).subarray(bytesWritten)]
  }
}
