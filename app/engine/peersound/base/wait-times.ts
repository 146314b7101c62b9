// Tracks how long each condition has lasted, so that a notice can wait in case it ends by itself, and a
// backup until those before it have had their time.
import type { SyncContext } from '../../context/index.ts'
import type { PassLoop } from '../passes/pass-loop.ts'

/** How long, for each rank, a backup leaves a sound to those before it. */
export const FAILOVER_MS = 90_000

export class WaitTimes {
  private readonly scope: { ctx: Pick<SyncContext, 'clock'>; loop: PassLoop }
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
