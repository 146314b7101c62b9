// A rack names the sounds of the plug-ins inside it by their places. Where one side rearranged the rack, a sound
// that the other side picked goes to where its plug-in is now.
import type { DocNode, Props } from '../document/index.ts'
import { isFileRef, nestedSoundKey, parseNestedSoundKey } from '../schema/index.ts'
import type { Sides, Versions } from './versions.ts'

/** From the keys of the sounds before to those now, as far as they stand elsewhere. */
type SoundMoves = ReadonlyMap<string, string>

const filesOf = ({ props }: DocNode): [key: string, sha256: string][] =>
  Object.entries(props).flatMap(([key, file]) =>
    parseNestedSoundKey(key)?.what === 's' && isFileRef(file) ? [[key, file.sha256]] : [],
  )

/** A plug-in that is moved keeps its sound. Where several have the same one, nothing tells them apart. */
function soundMoves(before: DocNode, now: DocNode): SoundMoves {
  const [olds, news] = [filesOf(before), filesOf(now)]
  const moves = new Map<string, string>()
  for (const [key, sha256] of olds) {
    const [was, is] = [olds, news].map((files) => files.filter(([, other]) => other === sha256))
    if (was!.length !== 1 || is!.length !== 1 || is![0]![0] === key) continue
    const [from, to] = [parseNestedSoundKey(key)!, parseNestedSoundKey(is![0]![0])!]
    for (const what of ['s', 'v', 'k', 'n', 'c'] as const)
      moves.set(nestedSoundKey(from.sig, from.path, what), nestedSoundKey(to.sig, to.path, what))
  }
  // One that stayed, or got another sound meanwhile, keeps its place to itself: the person is asked.
  const isClear = [...moves.values()].every((to) => moves.has(to) || before.props[to] == null)
  return isClear ? moves : new Map()
}

const followed = (node: DocNode, moves: SoundMoves): DocNode => ({
  ...node,
  props: Object.fromEntries(
    Object.entries(node.props).map(([key, value]) => [moves.get(key) ?? key, value]),
  ),
})

export function withSoundsFollowed({ same }: Versions, sides: Sides): Sides {
  const { before, mine, now } = sides
  if (!before || mine.type !== 'device') return sides
  const isReplaced = ({ props }: DocNode): boolean =>
    !same(props.preset, before.props.preset, 'preset')
  if (isReplaced(mine) === isReplaced(now)) return sides
  if (isReplaced(now)) {
    const moves = soundMoves(before, now)
    return { before: followed(before, moves), mine: followed(mine, moves), now }
  }
  const [was, merged]: [Props, Props] = [{ ...before.props }, { ...mine.props }]
  for (const [from, to] of soundMoves(before, mine)) {
    const theirs = now.props[from]
    if (theirs === undefined || same(theirs, was[from], from)) continue
    merged[to] = theirs
    was[from] = theirs
  }
  return { before: { ...before, props: was }, mine: { ...mine, props: merged }, now }
}
