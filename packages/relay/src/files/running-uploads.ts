// The uploads in progress, and the downloads that wait for one to start.
import type { Clock } from '@vantoro/core'
import type { Upload } from './upload.ts'

type Waiter = (upload: Upload | null) => void

const keyOf = (session: string, sha256: string): string => `${session}/${sha256}`

export class RunningUploads {
  private readonly clock: Clock
  /** Of several uploads of one file the first is read; when it fails, the next. */
  private readonly uploads = new Map<string, Upload[]>()
  private readonly waiting = new Map<string, Set<Waiter>>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  get(session: string, sha256: string): Upload | null {
    return this.uploads.get(keyOf(session, sha256))?.[0] ?? null
  }

  /** Hands the upload to the downloads that wait for it. */
  begin(session: string, sha256: string, upload: Upload): void {
    const key = keyOf(session, sha256)
    this.uploads.set(key, [...(this.uploads.get(key) ?? []), upload])
    for (const answer of this.waiting.get(key) ?? []) answer(upload)
  }

  end(session: string, sha256: string, upload: Upload): void {
    const key = keyOf(session, sha256)
    const others = this.uploads.get(key)?.filter((other) => other !== upload) ?? []
    if (others.length > 0) this.uploads.set(key, others)
    else this.uploads.delete(key)
  }

  /** The upload as soon as there is one; null after `ms`, or once `cancel` fires. */
  async wait(
    session: string,
    sha256: string,
    ms: number,
    cancel?: AbortSignal,
  ): Promise<Upload | null> {
    const running = this.get(session, sha256)
    if (running || ms <= 0 || cancel?.aborted) return running
    const key = keyOf(session, sha256)
    const { promise, resolve: answer } = Promise.withResolvers<Upload | null>()
    const giveUp = (): void => answer(null)
    const stopTimer = this.clock.after(ms, giveUp)
    cancel?.addEventListener('abort', giveUp)
    const waiters = this.waiting.get(key) ?? new Set()
    this.waiting.set(key, waiters.add(answer))
    try {
      return await promise
    } finally {
      stopTimer()
      cancel?.removeEventListener('abort', giveUp)
      waiters.delete(answer)
      if (waiters.size === 0) this.waiting.delete(key)
    }
  }
}
