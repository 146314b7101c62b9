// Runs a worker's passes, one at a time. Listeners only ask for a pass; the pass reads everything anew.
import type { Cancel, Clock } from '@vantoro/core'

export interface PassLoopOptions {
  clock: Clock
  /** The delay of an ordinary pass. */
  delayMs: number
  pass: () => Promise<void>
  failed: (error: unknown) => void
}

export class PassLoop {
  private readonly options: PassLoopOptions
  private timer: { due: number; cancel: Cancel } | undefined
  private active = false
  private running = false
  private again = false

  constructor(options: PassLoopOptions) {
    this.options = options
  }

  get started(): boolean {
    return this.active
  }

  start(): void {
    this.active = true
  }

  /** Keeps one timer: the earliest that was asked for. */
  schedule(delayMs = this.options.delayMs): void {
    const { clock } = this.options
    const due = clock.monotonic() + delayMs
    if (!this.active || (this.timer && this.timer.due <= due)) return
    this.timer?.cancel()
    const fire = (): void => {
      this.timer = undefined
      void this.evaluate()
    }
    this.timer = { due, cancel: clock.after(delayMs, fire, true) }
  }

  /** Whether a time of the monotonic clock has come; if not, a pass is scheduled for then. */
  reached(time: number): boolean {
    const left = time - this.options.clock.monotonic()
    if (left > 0) this.schedule(Math.ceil(left))
    return left <= 0
  }

  /** A call during a pass has one more run after it. */
  async evaluate(): Promise<void> {
    this.again = true
    if (this.running) return
    this.running = true
    try {
      while (this.again && this.active) {
        this.again = false
        await this.options.pass()
      }
    } catch (error) {
      this.options.failed(error)
    } finally {
      this.running = false
    }
  }

  stop(): void {
    this.active = false
    this.timer?.cancel()
    this.timer = undefined
  }
}
