// When the plug-ins inside each rack were last replaced, which voids what was known of them.
import type { Clock } from '@vantoro/core'
import type { InnerLoads } from '../../../context/index.ts'
import { NEVER } from './slot-map.ts'

const INNER_LOADED_MS = 20_000
const INNER_REMADE_MS = 60_000

export class RackLoads implements InnerLoads {
  onInnerLoaded: ((rackId: string) => void) | undefined
  private readonly clock: Clock
  private readonly forgetInner: (rackId: string) => void
  private readonly loadedAt = new Map<string, number>()
  private readonly remadeAt = new Map<string, number>()

  constructor(clock: Clock, forgetInner: (rackId: string) => void) {
    this.clock = clock
    this.forgetInner = forgetInner
  }

  noteInnerLoaded(rackId: string): void {
    this.forgetInner(rackId)
    this.loadedAt.set(rackId, this.clock.now())
    this.remadeAt.delete(rackId)
    this.onInnerLoaded?.(rackId)
  }

  innerAsFound(rackId: string): boolean {
    return this.loadedAt.has(rackId)
  }

  innerLoadedLately(rackId: string): boolean {
    return this.clock.now() - (this.loadedAt.get(rackId) ?? NEVER) <= INNER_LOADED_MS
  }

  noteInnerRemade(rackId: string): void {
    this.forgetInner(rackId)
    this.remadeAt.set(rackId, this.clock.now())
  }

  innerRemade(rackId: string): boolean {
    const lately = this.clock.now() - (this.remadeAt.get(rackId) ?? NEVER) <= INNER_REMADE_MS
    if (!lately) this.remadeAt.delete(rackId)
    return lately
  }

  takeInnerRemade(rackId: string): boolean {
    return this.remadeAt.delete(rackId)
  }

  forget(rackId: string): void {
    this.loadedAt.delete(rackId)
    this.remadeAt.delete(rackId)
  }

  reset(): void {
    this.loadedAt.clear()
    this.remadeAt.clear()
  }
}
