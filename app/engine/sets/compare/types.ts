// A Set as the comparison sees it, and the result of comparing two.
import type { SetBuild } from '../../setup/index.ts'
import type { Facts } from './facts.ts'

export type ElementKind = 'track' | 'return' | 'main' | 'scene' | 'set' | 'order'

export interface SetElement {
  key: string
  kind: ElementKind
  name: string
  /** Normalized values by their place inside the element. */
  facts: Facts
  /** The places of facts that nothing shares yet. */
  todo: Set<string>
  /** Position in the Set's track list, tracks and returns counted together. */
  index?: number
  isGroup?: true
  /** The key of the group that holds the track. */
  group?: string | null
}

export interface SetModel {
  build: SetBuild
  elements: Map<string, SetElement>
}

export interface SetDifference {
  place: string
  here: string | null
  there: string | null
  todo: boolean
}

export interface ElementReport {
  /** The other Set's key, unless only this Set has the element. */
  key: string
  kind: ElementKind
  name: string
  state: 'equal' | 'differs' | 'only-here' | 'only-there'
  /** This Set's key, when the two were paired under different keys. */
  hereKey?: string
  /** The first of the `total` differences. */
  diffs: SetDifference[]
  total: number
  todo: number
  /** Facts that only one side has and that are put down to the builds. They are not in `total`. */
  build: number
}

export interface SetCompareReport {
  equal: boolean
  /** How many tracks and returns were paired under different keys. */
  otherIds: number
  buildsDiffer: boolean
  here: SetBuild
  there: SetBuild
  elements: ElementReport[]
}

export interface CompareOptions {
  /** How many differences each element lists. */
  maxDiffs?: number
  /** How many 32-bit floats apart two decimals may be and still count as the same. */
  floatSteps?: number
  /** Asked about two values that differ. */
  sameValue?: (place: string, here: string, there: string) => boolean
}
