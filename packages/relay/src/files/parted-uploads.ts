// A large file arrives in parts, so that a connection that breaks costs a part and not all of it. Together
// they are one upload, which others read meanwhile like any other.
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { type Cancel, type Clock, newId } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import type { BlobStore, UploadInto } from './blob-store.ts'

const MIB = 1024 * 1024
/** A larger file comes in parts. */
export const MOST_AT_ONCE = 64 * MIB
export const PART_BYTES = 16 * MIB
/** Of one session: each holds a file open. */
const MOST_OF_SESSION = 64
/** How long an upload waits for its next part. */
const KEPT_MS = 600_000

export interface PartedUpload {
  id: string
  size: number
  /** Bytes that have arrived. */
  received: number
  /** Settles once the file is in its place, or can't be. */
  stored: Promise<number>
  feed: PassThrough
  stopTimer: Cancel
}

export class PartedUploads {
  private readonly blobs: BlobStore
  private readonly clock: Clock
  private readonly uploads = new Map<string, PartedUpload>()

  constructor(blobs: BlobStore, clock: Clock) {
    this.blobs = blobs
    this.clock = clock
  }

  get(room: string, sha256: string): PartedUpload | undefined {
    return this.uploads.get(`${room}/${sha256}`)
  }

  isFull(room: string): boolean {
    return (
      [...this.uploads.keys()].filter((key) => key.startsWith(`${room}/`)).length >= MOST_OF_SESSION
    )
  }

  /** `ended` is called however it ends. */
  begin(into: UploadInto, sha256: string, ended: () => void): PartedUpload {
    const feed = new PassThrough().on('error', () => {})
    const { room, size } = into
    const stored = this.blobs.put(feed, sha256, size, into).finally(() => {
      upload.stopTimer()
      this.uploads.delete(`${room}/${sha256}`)
      feed.destroy()
      ended()
    })
    stored.catch(() => {})
    const upload = { id: newId(), size, received: 0, stored, feed, stopTimer: () => {} }
    this.uploads.set(`${room}/${sha256}`, upload)
    this.keep(upload)
    return upload
  }

  /** Takes what is new of the bytes from `at` on: a part is sent again whole when it was cut. */
  async take(upload: PartedUpload, at: number, body: AsyncIterable<Uint8Array>): Promise<void> {
    let end = at
    for await (const chunk of body) {
      end += chunk.length
      const fresh = chunk.subarray(Math.max(0, chunk.length - (end - upload.received)))
      if (end <= upload.received) continue
      upload.received = end
      this.keep(upload)
      if (!upload.feed.write(fresh)) await Promise.race([once(upload.feed, 'drain'), upload.stored])
    }
  }

  close(): void {
    for (const { feed } of this.uploads.values()) feed.destroy(new Error('the relay stops'))
  }

  private keep(upload: PartedUpload): void {
    upload.stopTimer()
    upload.stopTimer = this.clock.after(KEPT_MS, () =>
      upload.feed.destroy(new StatusError(408, 'the rest of the file never came')),
    )
  }
}
