// Decides when to tell the person that no peer can render a plug-in: only after a delay, since peers
// may still join or be searching for it, and not while one announces that it will render soon.
import { SOON_MAX_MS, soonBy } from '../../../render/index.ts'
import { WaitTimes } from '../../base/wait-times.ts'
import type { RenderScope } from '../scope.ts'

export class NobodyWatch {
  private readonly scope: RenderScope
  private readonly nobody: WaitTimes
  private readonly soon: WaitTimes

  constructor(scope: RenderScope) {
    this.scope = scope
    this.nobody = new WaitTimes(scope)
    this.soon = new WaitTimes(scope)
  }

  /** For each pass in which nobody makes the sound of these devices. */
  isTimeToTell(key: string, devices: readonly string[]): boolean {
    const { ctx, timings } = this.scope
    if (!soonBy(ctx.client, devices)) this.soon.end(key)
    else if (!this.soon.lasted(key, SOON_MAX_MS)) this.nobody.end(key)
    return this.nobody.lasted(key, timings.nobodyGraceMs)
  }

  end(key: string): void {
    this.nobody.end(key)
  }

  reset(): void {
    this.nobody.clear()
    this.soon.clear()
  }
}
