// The downloads that the planner waits for: one at a time for each content, and after a failure another
// try with a doubling delay.
import { Pauses, isFileRef } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { KeyedTimers, signature } from '../../context/index.ts'
import type { Problem, SyncContext } from '../../context/index.ts'
import { transferTrouble } from '../../storage/index.ts'
import type { FileSync, TransferTrouble, TroubleKind } from '../../storage/index.ts'

const REFETCH_MAX_MS = 300_000
const SLOW_MS = 30_000
const SAVE_LOOK_MS = 500
/** The file itself is in the storage folder by then. */
const NO_PROJECT = "your Set's project folder isn't there (its drive may not be connected)"

/** Mostly gone by the next try. */
const BRIEF: ReadonlySet<TroubleKind> = new Set(['blocked', 'not-found'])

interface Retry {
  waiters: string[]
  tries: number
  told?: { kind: TroubleKind; problems: Problem[] }
}

type Deps = Pick<SyncContext, 'client' | 'clock' | 'failed' | 'log' | 'problem' | 'solved'>
type Files = Pick<
  FileSync,
  'fetch' | 'refetchMs' | 'waitsForDisk' | 'waitsForFolder' | 'waitsForUpload'
>

export interface DownloadHooks {
  /** With an id: plan that node again. With null: run now. */
  fetched: (docId: string | null) => void
  /** The folder of the Set's file. */
  project: () => string | null | undefined
  /** The Set has no folder yet, and is about to be saved into one. */
  savingFirst: () => boolean
}

export const troubleSentence = ({ kind, text }: TransferTrouble): string =>
  kind === 'refused' ? `${text}.` : `${text}. Vantoro tries again by itself.`

export class SampleDownloads {
  private readonly ctx: Deps
  private readonly files: Files
  private readonly hooks: DownloadHooks
  /** By SHA-256: the running download's start, and the nodes that wait for it. */
  private readonly running = new Map<string, { since: number; waiters: Set<string> }>()
  private readonly retries = new Map<string, Retry>()
  private readonly timers: KeyedTimers
  private readonly pauses: Pauses
  private stopped = false

  constructor(ctx: Deps, files: Files, hooks: DownloadHooks) {
    this.ctx = ctx
    this.files = files
    this.hooks = hooks
    this.timers = new KeyedTimers(ctx.clock)
    this.pauses = new Pauses(ctx.clock)
  }

  fetch(docId: string, ref: FileRef, intoProject: boolean): void {
    const waiters = this.running.get(ref.sha256)?.waiters
    if (waiters) waiters.add(docId)
    else void this.download(ref, intoProject, new Set([docId]))
  }

  retryNow(): void {
    for (const [sha256, retry] of this.retries) this.retry(sha256, retry)
  }

  busy(): boolean {
    return this.running.size > 0
  }

  receives(): boolean {
    const { files } = this
    const waits = (sha256: string): boolean =>
      files.waitsForFolder(sha256) || files.waitsForDisk(sha256) || files.waitsForUpload(sha256)
    return !this.running.keys().every(waits)
  }

  busyBeyondSlow(): boolean {
    const now = this.ctx.clock.monotonic()
    return this.running.values().some(({ since }) => now - since < SLOW_MS)
  }

  /** Also for one that the session has just lost. */
  isAwaited(docId: string): boolean {
    return this.running.values().some(({ waiters }) => waiters.has(docId))
  }

  waiters(): string[] {
    return [...this.running].flatMap(([sha256, { waiters }]) => this.waitingFor(sha256, waiters))
  }

  stop(): void {
    this.stopped = true
    this.timers.clear()
    this.retries.clear()
    this.pauses.end()
  }

  /** A file that the relay never got is asked for minutes on, also once the session has replaced it. */
  private waitingFor(sha256: string, waiters: Iterable<string>): string[] {
    const isIt = (value: unknown): boolean => isFileRef(value) && value.sha256 === sha256
    const { doc } = this.ctx.client
    return [...waiters].filter((docId) =>
      Object.values(doc.get(docId)?.props ?? {})
        .flat()
        .some(isIt),
    )
  }

  private async download(ref: FileRef, intoProject: boolean, waiters: Set<string>): Promise<void> {
    this.running.set(ref.sha256, { since: this.ctx.clock.monotonic(), waiters })
    const wanted = (): boolean => this.waitingFor(ref.sha256, waiters).length > 0
    const failure = await this.bring(ref, intoProject, wanted).then(
      () => null,
      (error: unknown) => ({ error }),
    )
    this.running.delete(ref.sha256)
    if (this.stopped) return
    if (failure) this.failed(ref, waiters, failure.error)
    else this.arrived(ref, waiters)
    this.hooks.fetched(null)
  }

  /** After the first save the planner asks again, for the project's copy. */
  private async bring(ref: FileRef, intoProject: boolean, wanted: () => boolean): Promise<void> {
    const { files, hooks } = this
    await files.fetch(ref, intoProject ? (hooks.project() ?? null) : null, { wanted })
    while (intoProject && !this.stopped && hooks.savingFirst()) await this.pauses.wait(SAVE_LOOK_MS)
  }

  private arrived({ sha256, name }: FileRef, waiters: ReadonlySet<string>): void {
    const retry = this.retries.get(sha256)
    if (retry) {
      this.timers.cancel(sha256)
      this.ctx.log.info('a file that failed to download arrived', { name, tries: retry.tries })
      // Another node may have brought the file while these still waited for their retry.
      this.wake(sha256, retry)
      this.end(sha256, retry)
    }
    for (const docId of waiters) this.hooks.fetched(docId)
  }

  private failed({ sha256, name }: FileRef, askers: ReadonlySet<string>, error: unknown): void {
    const { ctx } = this
    const retry = this.retries.get(sha256) ?? { waiters: [], tries: 0 }
    const waiters = this.waitingFor(sha256, askers.union(new Set(retry.waiters)))
    if (waiters.length === 0) return this.end(sha256, retry)
    retry.waiters = waiters
    this.retries.set(sha256, retry)
    // The planner leaves the nodes alone until they change or are woken.
    for (const docId of waiters) ctx.failed.set(docId, signature(ctx.client.doc.get(docId)!))
    const { kind, text } = transferTrouble(error)
    const tries = ++retry.tries
    ctx.log.warn('a download failed; trying again later', {
      name,
      kind,
      tries,
      error: String(error),
    })
    const isBrief = tries === 1 && BRIEF.has(kind)
    if (kind !== 'network' && kind !== retry.told?.kind && !isBrief) {
      const why = troubleSentence({ kind, text: kind === 'not-found' ? NO_PROJECT : text })
      const message = `${name} couldn't be downloaded: ${why}`
      this.untell(retry)
      retry.told = { kind, problems: waiters.map((nodeId) => ({ nodeId, code: 'file', message })) }
      for (const problem of retry.told.problems) ctx.problem(problem)
    }
    if (kind === 'refused') return
    const delay = Math.min(REFETCH_MAX_MS, this.files.refetchMs * 2 ** (tries - 1))
    this.timers.set(sha256, delay, () => this.retry(sha256, retry))
  }

  /** The planner asks for the file again, if the nodes still need it. */
  private retry(sha256: string, retry: Retry): void {
    this.timers.cancel(sha256)
    this.wake(sha256, retry)
    if (retry.waiters.length === 0) this.end(sha256, retry)
    else this.hooks.fetched(null)
  }

  private wake(sha256: string, retry: Retry): void {
    retry.waiters = this.waitingFor(sha256, retry.waiters)
    for (const docId of retry.waiters) {
      this.ctx.failed.delete(docId)
      this.hooks.fetched(docId)
    }
  }

  private end(sha256: string, retry: Retry): void {
    this.retries.delete(sha256)
    this.untell(retry)
  }

  private untell({ told }: Retry): void {
    for (const problem of told?.problems ?? []) this.ctx.solved(problem)
  }
}
