// When the person is told that nobody makes a sound: only after a while, as peers come and their
// catalogs look, and not while one of them says that it will render soon.
import { SOON_MAX_MS, soonBy } from '../../../render/index.ts'
import type { RenderScope } from '../scope.ts'
import { WaitTimes } from '../wait-times.ts'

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
