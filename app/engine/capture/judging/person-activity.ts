// Whether somebody is at work in Live. What changes while nobody is, Live did by itself.
import type { SyncContext } from '../../context/index.ts'

/** A person idle for longer counts as away. */
const FIRST_READ_QUIET_MS = 8000
/** How long "nobody is at work" stays true after Live went silent about input. */
const SAID_HOLD_MS = 5000
/** A change follows the input that made it within one of the Remote Script's ticks. */
const REPORT_LAG_MS = 250

type Deps = Pick<SyncContext, 'bridge' | 'clock' | 'personAgo'>

export class PersonActivity {
  private readonly ctx: Deps
  private said: { nobody: boolean; silentSince?: number } | undefined

  constructor(ctx: Deps) {
    this.ctx = ctx
  }

  /** Takes Live's latest report about the person's input. */
  heardInput(): void {
    const input = this.ctx.bridge.welcome?.input
    if (input?.says) this.said = { nobody: !input.busy && !input.held }
    else if (this.said) this.said.silentSince ??= this.ctx.clock.monotonic()
  }

  /** Live says at this moment that nobody is at work. */
  saysNobody(): boolean {
    this.heardInput()
    return this.said?.nobody === true && this.said.silentSince === undefined
  }

  /** Live says that nobody is at work, or said so until a moment ago. */
  nobodyAtWork(): boolean {
    this.heardInput()
    if (!this.said?.nobody) return false
    const { silentSince } = this.said
    return silentSince === undefined || this.ctx.clock.monotonic() - silentSince <= SAID_HOLD_MS
  }

  /**
   * Whether the person may have made what Live reports now. After a hang or a dialog, their input and its
   * end arrive in one go, ahead of the change.
   */
  justWorked(): boolean {
    return (this.ctx.personAgo() ?? Infinity) <= REPORT_LAG_MS
  }

  /** Live has been left alone for a while. */
  nobody(): boolean {
    return (this.ctx.personAgo() ?? 0) > FIRST_READ_QUIET_MS
  }
}
