// Taking back a rearranged rack gives its chains their former places. What others said of a chain since goes
// there with it.
import { NO_CHAIN, chainMoves, chainPlaceOf, followChains } from '@vantoro/core'
import type { ChainMoves, DocChange, Props } from '@vantoro/core'

export interface ChainsBefore {
  /** From a chain's place now to its former one. */
  moves: ChainMoves
  props: Props
}

const ofChains = (props: Props): Props =>
  Object.fromEntries(Object.entries(props).filter(([key]) => chainPlaceOf(key) !== undefined))

/** `changes`: those of one rack; `now`: its present props. Null when they moved no chain. */
export function chainsBefore(changes: readonly DocChange[], now: Props): ChainsBefore | null {
  const settings = changes.filter((change) => change.kind === 'set')
  if (!settings.some(({ key }) => key === 'preset')) return null
  const after = { ...now }
  for (const { key, value } of settings) if (value !== undefined) after[key] = value
  const before = { ...after }
  for (const { key, prev } of settings.toReversed()) {
    if (prev === undefined) delete before[key]
    else before[key] = prev
  }
  // A name that came with the contents is another chain's.
  const moves = chainMoves(after, before, true)
  if (!moves) return null
  const props = { ...ofChains(before), ...followChains(ofChains(now), moves) }
  for (const key of Object.keys(ofChains(now)))
    if (key.endsWith(':name') && !(key in props)) props[key] = NO_CHAIN
  return { moves, props }
}
