// When the plug-ins inside each rack were last replaced, which voids what was known of them.
import type { Clock } from '@vantoro/core'
import type { InnerLoads } from '../../../context/index.ts'
import { NEVER } from './slot-map.ts'

const INNER_LOADED_MS = 20_000

export class RackLoads implements InnerLoads {
  onInnerLoaded: ((rackId: string) => void) | undefined
  private readonly clock: Clock
  private readonly forgetInner: (rackId: string) => void
  private readonly loadedAt = new Map<string, number>()
  private readonly remade = new Set<string>()

  constructor(clock: Clock, forgetInner: (rackId: string) => void) {
    this.clock = clock
    this.forgetInner = forgetInner
  }

  noteInnerLoaded(rackId: string): void {
    this.forgetInner(rackId)
    this.loadedAt.set(rackId, this.clock.monotonic())
    this.remade.delete(rackId)
    this.onInnerLoaded?.(rackId)
  }

  innerAsFound(rackId: string): boolean {
    return this.loadedAt.has(rackId)
  }

  innerLoadedLately(rackId: string): boolean {
    return this.clock.monotonic() - (this.loadedAt.get(rackId) ?? NEVER) <= INNER_LOADED_MS
  }

  noteInnerRemade(rackId: string): void {
    this.forgetInner(rackId)
    this.remade.add(rackId)
  }

  innerRemade(rackId: string): boolean {
    return this.remade.has(rackId)
  }

  takeInnerRemade(rackId: string): boolean {
    return this.remade.delete(rackId)
  }

  forget(rackId: string): void {
    this.loadedAt.delete(rackId)
    this.remade.delete(rackId)
  }

  reset(): void {
    this.loadedAt.clear()
    this.remade.clear()
  }
}
