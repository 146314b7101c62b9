// A rack names its chains by their places. Where one side moved them, the other side's work is on a chain and
// not on a place: it is compared, and kept, where the chain is now.
import { NO_CHAIN, chainMoves, chainPlaceOf, followChains } from '../document/index.ts'
import type { ChainMoves, DocNode, Props } from '../document/index.ts'
import type { Sides, Versions } from './versions.ts'

const isChainKey = (key: string): boolean => chainPlaceOf(key) !== undefined
const followed = (node: DocNode, moves: ChainMoves): DocNode => ({
  ...node,
  props: followChains(node.props, moves),
})

export function withChainsFollowed({ same }: Versions, sides: Sides): Sides {
  const { before, mine, now } = sides
  if (!before || mine.type !== 'device') return sides
  const isReplaced = ({ props }: DocNode): boolean =>
    !same(props.preset, before.props.preset, 'preset')
  const movesTo = (node: DocNode): ChainMoves | null =>
    isReplaced(node) ? chainMoves(before.props, node.props) : null
  const [ours, theirs] = [movesTo(mine), movesTo(now)]
  if (theirs && !isReplaced(mine))
    return { before: followed(before, theirs), mine: followed(mine, theirs), now }
  if (ours && !isReplaced(now)) return withTheirWork(sides, before, ours)
  if (!ours && !theirs) return sides
  if (same(mine.props.preset, now.props.preset, 'preset'))
    return { before: theirs ? followed(before, theirs) : before, mine, now }
  // The chains go with the contents that are kept: nothing of them was the same before.
  const unlike = Object.keys(mine.props).flatMap((key) => (isChainKey(key) ? [[key, null]] : []))
  const props = { ...before.props, ...Object.fromEntries(unlike) }
  return { before: { ...before, props }, mine, now }

  /** The session's chains are to stand as the person has them, with what others changed of each. */
  function withTheirWork({ mine, now }: Sides, before: DocNode, moves: ChainMoves): Sides {
    const [was, theirs] = [followed(before, moves).props, followed(now, moves).props]
    const merged: Props = { ...mine.props }
    for (const [key, value] of Object.entries(theirs))
      if (isChainKey(key) && same(mine.props[key], was[key], key)) merged[key] = value
    const session = Object.entries(now.props).filter(([key]) => isChainKey(key))
    for (const [key] of session)
      if (key.endsWith(':name') && !(key in mine.props)) merged[key] = NO_CHAIN
    return {
      before: { ...before, props: { ...before.props, ...Object.fromEntries(session) } },
      mine: { ...mine, props: merged },
      now,
    }
  }
}
