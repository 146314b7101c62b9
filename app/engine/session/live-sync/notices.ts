// Reports problems: each is logged and passed on once, lost changes whenever they happen, and shown in Live's
// status line, which takes at most one text in an interval.
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { EACH_TIME_PROBLEMS, UNSHOWN_PROBLEMS } from '../../context/index.ts'
import type { Problem } from '../../context/index.ts'
import type { LiveBridge } from '../../live/index.ts'

const NOTIFY_INTERVAL_MS = 1200
/** What is lost of the same clip so long after that was told is another change. */
const AGAIN_MS = 10_000
/** The longest text that Live's status line is sent. */
export const NOTE_LENGTH = 200

export interface NoticesOptions {
  bridge: Pick<LiveBridge, 'notify'>
  /** False: nothing is written into Live. */
  inLive: boolean
  onProblem: (problem: Problem) => void
  onSolved: (problem: Problem) => void
  clock: Clock
  log: Logger
}

const keyOf = ({ nodeId, code, message }: Problem): string =>
  JSON.stringify([nodeId, code, message])

export class Notices {
  private readonly options: NoticesOptions
  /** When each was told last. */
  private readonly reported = new Map<string, number>()
  private interval: Cancel | undefined
  private waiting: { text: string; ofOthers: boolean } | undefined

  constructor(options: NoticesOptions) {
    this.options = options
  }

  /**
   * Of a burst the first text is shown at once, and the last when the interval is over. `ofOthers`: news of what
   * collaborators do, which never hides what the app says to this person.
   */
  notify(text: string, ofOthers = false): void {
    if (!this.options.inLive || (ofOthers && this.waiting?.ofOthers === false)) return
    this.waiting = { text, ofOthers }
    if (!this.interval) this.sendWaiting()
  }

  problem(problem: Problem): void {
    const { nodeId, code, message } = problem
    if (!EACH_TIME_PROBLEMS.has(code)) {
      const key = keyOf(problem)
      const now = this.options.clock.monotonic()
      const last = this.reported.get(key) ?? -Infinity
      if (now - last < (code === 'change_undone' ? AGAIN_MS : Infinity)) return
      this.reported.set(key, now)
    }
    this.options.log.warn('problem', { code, ...(nodeId && { node: nodeId }), message })
    this.options.onProblem(problem)
    if (!UNSHOWN_PROBLEMS.has(code)) this.notify(`Vantoro: ${message}`)
  }

  /** Should it come again, it is told again. */
  solved(problem: Problem): void {
    if (this.reported.delete(keyOf(problem))) this.options.onSolved(problem)
  }

  stop(): void {
    this.interval?.()
    this.interval = this.waiting = undefined
  }

  private sendWaiting(): void {
    const { bridge, clock } = this.options
    this.interval = undefined
    if (this.waiting === undefined) return
    bridge.notify(this.waiting.text.slice(0, NOTE_LENGTH))
    this.waiting = undefined
    this.interval = clock.after(NOTIFY_INTERVAL_MS, () => this.sendWaiting(), true)
  }
}
