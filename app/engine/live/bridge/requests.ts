// Pending requests to Live: each is answered, timed out or failed exactly once.
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { BridgeError, SCRIPT_UNREAD } from './bridge-error.ts'
import type { ApplyAnswer, RecordReader } from './live-records.ts'
import type { Message } from './message.ts'

const REQUEST_TIMEOUT_MS = 60_000
const APPLY_QUIET_FACTOR = 10
/** The hard limit for a batch, however many messages Live sends meanwhile. */
const APPLY_CAP_MS = 30 * 60_000
const APPLY_SOONEST_MS = 50
const MODAL_RECHECK_MS = 1000
const ABANDONED_KEPT = 32
const WORDS_KINDS = 4
const WORDS_REQUESTS = 6

export interface Request extends Message {
  t: string
}

export interface Answer {
  message: Message
  /** Its place on the stream, counted in messages from Live. */
  seq: number
}

interface Pending {
  what: string
  at: number
  resolve: (answer: Answer) => void
  reject: (error: BridgeError) => void
  /** Times the request out. */
  check: () => void
  timer: Cancel
}

interface LateWaiter {
  resolve: (answer: ApplyAnswer) => void
  reject: (error: unknown) => void
}

export interface RequestsOptions {
  clock: Clock
  log: Logger
  records: RecordReader
  requestTimeoutMs?: number | undefined
  applyQuietMs?: number | undefined
  write(message: Message): void
  cancel(rid: number): void
  liveWaits(): boolean
  waitedMs(): number
}

export class Requests {
  private readonly options: RequestsOptions
  private readonly clock: Clock
  private readonly pending = new Map<number, Pending>()
  private readonly abandoned = new Map<number, LateWaiter>()
  private rid = 0
  private heardAt = -Infinity

  constructor(options: RequestsOptions) {
    this.options = options
    this.clock = options.clock
  }

  /** Any message arrived from Live. */
  heard(): void {
    this.heardAt = this.clock.monotonic()
  }

  ask(request: Request, timeoutMs?: number): Promise<Answer> {
    const { requestTimeoutMs = REQUEST_TIMEOUT_MS, applyQuietMs } = this.options
    const isApply = request.t === 'apply'
    const limit = timeoutMs ?? requestTimeoutMs
    const quiet = applyQuietMs ?? limit * APPLY_QUIET_FACTOR
    const patience = isApply && timeoutMs === undefined ? quiet : limit
    const first = Math.min(limit, patience)
    const rid = ++this.rid
    const at = this.clock.monotonic()
    const waitedBefore = this.options.waitedMs()

    return new Promise((resolve, reject) => {
      const again = (ms: number): void => {
        pending.timer()
        pending.timer = this.clock.after(ms, pending.check)
      }
      const check = (): void => {
        if (this.pending.get(rid) !== pending) return
        if (this.options.liveWaits()) return again(MODAL_RECHECK_MS)
        const ran = this.clock.monotonic() - at
        const left = first - (ran - (this.options.waitedMs() - waitedBefore))
        if (left > 0) return again(left)
        const silence = this.clock.monotonic() - this.heardAt
        if (isApply && silence < patience && ran < APPLY_CAP_MS) {
          const next = Math.min(patience - silence, APPLY_CAP_MS - ran)
          return again(Math.max(APPLY_SOONEST_MS, next))
        }
        this.take(rid)
        this.options.cancel(rid)
        const late = isApply ? this.lateAnswer(rid) : undefined
        reject(new BridgeError('timeout', `Live did not answer '${request.t}' in time`, late))
      }
      const timer = this.clock.after(first, check)
      const pending: Pending = {
        what: requestWords(request),
        at,
        resolve,
        reject,
        check,
        timer,
      }
      this.pending.set(rid, pending)
      this.options.write({ ...request, rid })
    })
  }

  /** Resolves the pending request; false when there is none. */
  answer(rid: number, message: Message, seq: number): boolean {
    const pending = this.take(rid)
    if (!pending) return this.answerLate(rid, message, seq)
    if (message.t === 'error') {
      const text = errorText(message.message, 'Live reported an error')
      pending.reject(new BridgeError('protocol', text))
    } else pending.resolve({ message, seq })
    return true
  }

  /** A dialog has closed: timeouts run again. */
  checkAll(): void {
    for (const pending of this.pending.values()) {
      pending.timer()
      pending.timer = this.clock.after(0, pending.check)
    }
  }

  failAll(message: string): void {
    const waiters = Array.from(this.pending.keys(), (rid) => this.take(rid)!)
    const late = [...this.abandoned.values()]
    this.abandoned.clear()
    for (const waiter of [...waiters, ...late]) waiter.reject(new BridgeError('closed', message))
  }

  /** Describes the oldest pending requests, for the log. */
  waitingOn(): string[] {
    const now = this.clock.monotonic()
    return Array.from(this.pending.values())
      .filter(({ what }) => what !== 'ping')
      .slice(0, WORDS_REQUESTS)
      .map(({ what, at }) => `${what} (${Math.round((now - at) / 1000)} s)`)
  }

  private take(rid: number): Pending | undefined {
    const pending = this.pending.get(rid)
    pending?.timer()
    this.pending.delete(rid)
    return pending
  }

  private lateAnswer(rid: number): Promise<ApplyAnswer> {
    const late = new Promise<ApplyAnswer>((resolve, reject) => {
      this.abandoned.set(rid, { resolve, reject })
    })
    // Nobody has to wait for it.
    late.catch(() => {})
    for (const [oldest, waiter] of this.abandoned) {
      if (this.abandoned.size <= ABANDONED_KEPT) break
      this.abandoned.delete(oldest)
      waiter.reject(new BridgeError('timeout', "Live did not answer 'apply' in time"))
    }
    return late
  }

  private answerLate(rid: number, message: Message, seq: number): boolean {
    const waiter = this.abandoned.get(rid)
    if (!waiter) return false
    this.abandoned.delete(rid)
    let outcome: Record<string, unknown>
    try {
      if (message.t === 'error') {
        throw new BridgeError('protocol', errorText(message.message, SCRIPT_UNREAD))
      }
      const applied = this.options.records.applied(message, seq)
      outcome = { commands: applied.results.length }
      waiter.resolve(applied)
    } catch (error) {
      outcome = { error: (error as Error).message }
      waiter.reject(error)
    }
    this.options.log.warn('Live answered a batch this app had given up on', { rid, ...outcome })
    return true
  }
}

const errorText = (message: unknown, otherwise: string): string =>
  typeof message === 'string' ? message : otherwise

/** "apply of 12 (8 set, 3 create, 1 delete)", or the request's type. */
function requestWords(request: Message): string {
  if (request.t !== 'apply' || !Array.isArray(request.cmds)) return String(request.t)
  const counts = new Map<string, number>()
  for (const command of request.cmds as (Message | null)[]) {
    const kind = typeof command?.c === 'string' ? command.c : '?'
    counts.set(kind, (counts.get(kind) ?? 0) + 1)
  }
  const kinds = Array.from(counts, ([kind, count]) => ({ kind, count }))
    .toSorted((a, b) => b.count - a.count)
    .map(({ kind, count }) => `${count} ${kind}`)
  const shown = kinds.length > WORDS_KINDS ? [...kinds.slice(0, WORDS_KINDS), '...'] : kinds
  return `apply of ${request.cmds.length} (${shown.join(', ')})`
}
