// Tracks how long each condition has lasted, so that a notice can wait in case it ends by itself.
import type { RenderScope } from './scope.ts'

export class WaitTimes {
  private readonly scope: Pick<RenderScope, 'ctx' | 'loop'>
  private readonly since = new Map<string, number>()

  constructor(scope: WaitTimes['scope']) {
    this.scope = scope
  }

  /** Returns since when it lasts. */
  start(key: string): number {
    const since = this.since.get(key) ?? this.scope.ctx.clock.monotonic()
    this.since.set(key, since)
    return since
  }

  /** Starts it if need be. While it hasn't lasted so long, a pass is scheduled for then. */
  lasted(key: string, ms: number): boolean {
    return this.scope.loop.reached(this.start(key) + ms)
  }

  end(key: string): void {
    this.since.delete(key)
  }

  keepOnly(keys: Pick<ReadonlySet<string>, 'has'>): void {
    for (const key of this.since.keys()) if (!keys.has(key)) this.since.delete(key)
  }

  clear(): void {
    this.since.clear()
  }
}
