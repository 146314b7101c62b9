// Learns which bytes of one plug-in's state change by themselves (counters, time stamps, seeds), and
// says whether a later read differs from the basis anywhere else.
import { beyond, joinRegions, mapRegions, pairRegions, tooMuch } from './regions.ts'
import type { Region } from './regions.ts'
import type { Site } from './shift-diff.ts'

const CONTAINER_HEAD = 16

/** The component part of a state in the KTV3 container; any other buffer whole. */
export function componentOf(data: Buffer): Buffer {
  if (data.length < CONTAINER_HEAD || data.toString('latin1', 0, 4) !== 'KTV3') return data
  const end = CONTAINER_HEAD + data.readUInt32LE(8)
  const isWhole = data.readUInt32LE(4) === 1 && end + data.readUInt32LE(12) === data.length
  return isWhole ? data.subarray(CONTAINER_HEAD, end) : data
}

export class StateWatch {
  basis: Buffer | null = null
  /** In the basis's coordinates. */
  regions: Region[] = []
  /** Too much changed by itself: from then on every difference is a change. */
  refused = false

  reset(state: Buffer): void {
    this.basis = state
    this.regions = []
  }

  /** Two reads taken one right after the other. */
  learnPair(a: Buffer, b: Buffer): void {
    const { basis } = this
    const places = basis && pairRegions(a, b)
    if (places) this.grow(mapRegions(b, places, basis))
  }

  grow(places: readonly Region[]): void {
    const real = places.filter(([start, end]) => end > start)
    if (!this.basis || real.length === 0 || this.refused) return
    const joined = joinRegions([...this.regions, ...real])
    if (tooMuch(joined, this.basis.length)) this.refused = true
    else this.regions = joined
  }

  same(state: Buffer): boolean {
    return this.basis !== null && this.unexplained(this.basis, state).next().done === true
  }

  changes(state: Buffer): Site[] {
    return this.basis ? [...this.unexplained(this.basis, state)] : []
  }

  /** The change was taken: the state is the new basis. */
  accept(state: Buffer): void {
    const { basis } = this
    if (basis && !basis.equals(state)) {
      this.regions = this.refused ? [] : mapRegions(basis, this.regions, state)
    }
    this.basis = state
  }

  private unexplained(basis: Buffer, state: Buffer): Generator<Site> {
    return beyond(basis, this.refused ? [] : this.regions, state)
  }
}
