// Each content is uploaded once, however many callers share it: also for somebody who has left the session, and comes
// straight back.
import type { FileTransfer, ProgressListener } from './transfer-report.ts'

export interface Sharer {
  /** False once nothing in the session needs the file. */
  wanted: () => boolean
  tell: ProgressListener
  /** A new attempt begins at once, in place of one that fails. */
  retry: () => void
}

export class RunningUpload {
  readonly sharers = new Set<Sharer>()
  done: Promise<void> = Promise.resolve()

  isWanted = (): boolean => this.sharers.values().some(({ wanted }) => wanted())

  tell = (transfer: FileTransfer): void => {
    for (const tell of new Set(this.sharers.values().map((sharer) => sharer.tell))) tell(transfer)
  }
}

export class RunningUploads {
  /** By session and content. */
  private readonly running = new Map<string, RunningUpload>()

  /** True when the content was on its way already. */
  async join(
    key: string,
    sharer: Sharer,
    send: (upload: RunningUpload) => Promise<void>,
  ): Promise<boolean> {
    const joined = this.running.get(key)
    const upload = joined ?? new RunningUpload()
    for (const { retry } of upload.sharers) if (retry !== sharer.retry) retry()
    upload.sharers.add(sharer)
    if (!joined) {
      this.running.set(key, upload)
      upload.done = send(upload).finally(() => this.running.delete(key))
    }
    try {
      await upload.done
      return joined !== undefined
    } finally {
      upload.sharers.delete(sharer)
    }
  }
}
