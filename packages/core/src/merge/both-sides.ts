// Nodes that the person and the session both have: their place, and their keys one by one.
import { MOVE_KEY, NO_CHAIN, chainPlaceOf, hasPoints } from '../document/index.ts'
import type { DocNode, DocOp, Props } from '../document/index.ts'
import { LOOP_ENDS, NAME_OWN, fileCompanions, isNestedSoundKey, specFor } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { withChainsFollowed } from './chains-followed.ts'
import { mergePoints } from './merge-points.ts'
import type { MergeState } from './merge-state.ts'
import { hasMoved, placeClash } from './places.ts'
import { withWholeGroove } from './references.ts'
import { moveOpOf, setOpOf } from './recreate.ts'
import { withSoundsFollowed } from './sounds-followed.ts'
import { isDerived } from './versions.ts'
import type { Sides } from './versions.ts'

/** The name that a track shows, and the typed one that Live derives it from. */
const NAME_KEYS = ['name', NAME_OWN]

/** The props that belong to an arrangement clip's place. */
const CLIP_PLACE_KEYS = ['start']

export function bothSides(merge: MergeState): void {
  for (const shared of merge.shared) {
    const { id } = shared.mine
    if (merge.handled.has(id) || merge.skip(shared.mine)) continue
    if (merge.placed.has(id)) {
      mergeProps(merge, shared)
      continue
    }
    if (mergeClipPlace(merge, shared)) mergeProps(merge, shared, CLIP_PLACE_KEYS)
    else {
      mergePlace(merge, shared)
      mergeProps(merge, shared)
    }
  }
}

/** A clip's place in the arrangement is its track and its start together, once both sides moved it. */
function mergeClipPlace(merge: MergeState, { before, mine, now }: Sides): boolean {
  const { same } = merge
  const { id, type, props } = mine
  if (!before || type !== 'clip' || props.view !== 'arrangement') return false
  const isAt = (a: DocNode, b: DocNode): boolean =>
    a.parent === b.parent && same(a.props.start, b.props.start, 'start')
  if (isAt(mine, before) || isAt(now, before)) return false
  if (merge.own(id, MOVE_KEY) || merge.own(id, 'start')) return false
  if (isAt(mine, now)) return true
  const place = (to: DocNode, from: DocNode): DocOp[] => {
    const start = setOpOf(to, CLIP_PLACE_KEYS)
    const move = to.parent === from.parent ? [] : [moveOpOf(to, to.parent!)]
    return start ? [...move, start] : move
  }
  merge.drafts.add({
    target: id,
    kind: 'value',
    keys: [MOVE_KEY, ...CLIP_PLACE_KEYS],
    mine: place(mine, now),
    theirs: place(now, mine),
    other: merge.writerName(id, MOVE_KEY) ?? merge.writerName(id, 'start'),
    where: merge.mine,
  })
  return true
}

function mergePlace(merge: MergeState, { before, mine, now }: Sides): void {
  if (!before || mine.parent === null || !hasMoved(before, mine) || !hasMoved(now, mine)) return
  const { id } = mine
  if (!hasMoved(before, now) || merge.own(id, MOVE_KEY)) {
    merge.updates.push(moveOpOf(mine, mine.parent))
  } else if (now.parent === mine.parent) {
    merge.bothMoved.push(id)
  } else {
    merge.drafts.add(placeClash(merge, mine, now))
  }
}

/**
 * A key that only one side changed takes that side's value; a key that both changed differently is a
 * conflict, unless the session's value is the person's own.
 */
function mergeProps(merge: MergeState, sides: Sides, leftOut: readonly string[] = []): void {
  const followed = withSoundsFollowed(merge, withChainsFollowed(merge, sides))
  const { mine, now } = followed
  const { id, type, props } = mine
  if ('points' in props && hasPoints(type) && !merge.isHeld(id, 'points')) mergePoints(merge, sides)
  const { changed, clashing } = changesIn(merge, followed, leftOut)
  if (changed.length === 0) return
  const disputed = disputedWith(type, clashing)
  const isPreset = disputed.has('preset')
  const noChains = isPreset ? chainsOfNeither(mine, now) : {}
  // The sounds inside a rack are those of the plug-ins that its contents have.
  const isDisputed = (key: string): boolean =>
    disputed.has(key) || (isPreset && (isNestedSoundKey(key) || Object.hasOwn(noChains, key)))
  const set = setOpOf(
    mine,
    changed.filter((key) => !isDisputed(key)),
  )
  if (set) merge.updates.push(set)
  if (clashing.length === 0) return
  // Also what only the session changed of the sounds: without its kind, one never enters a Live.
  const theirSounds = Object.keys(isPreset ? now.props : {}).filter(
    (key) =>
      isNestedSoundKey(key) &&
      !changed.includes(key) &&
      !merge.same(now.props[key]!, props[key], key),
  )
  const keys = [...changed.filter(isDisputed), ...theirSounds]
  const version = (node: DocNode): DocOp[] => {
    const whole = isPreset ? { ...node, props: { ...noChains, ...node.props } } : node
    return [setOpOf(whole, [...keys, ...Object.keys(noChains)]) ?? []].flat()
  }
  merge.drafts.add({
    target: id,
    kind: 'value',
    keys,
    mine: version(mine),
    theirs: version(now),
    other: merge.writerName(id, clashing[0]!),
    where: merge.mine,
  })
}

/** What the person changed, and what of that somebody else changed in another way. */
function changesIn(
  merge: MergeState,
  { before, mine, now }: Sides,
  leftOut: readonly string[],
): { changed: string[]; clashing: string[] } {
  const { id, type, props } = mine
  const changed: string[] = []
  let clashing: string[] = []
  // Live works out how long a Session clip is.
  if (type === 'clip' && props.view === 'session') leftOut = [...leftOut, 'length']
  for (const key in props) {
    const value = props[key]!
    if (merge.same(value, now.props[key], key) || (key === 'points' && hasPoints(type))) continue
    if (leftOut.includes(key) || merge.isHeld(id, key)) continue
    const isMine = !before || !merge.same(value, before.props[key], key)
    if (!isMine || specFor(type, key)?.immutable) continue
    const isTheirs = !merge.same(now.props[key], before?.props[key], key) && !merge.own(id, key)
    if (isTheirs && (isDerived(key, before, mine) || isDerived(key, now, mine))) continue
    changed.push(key)
    if (isTheirs && !isDerived(key, before, now)) clashing.push(key)
  }
  const own = type === 'clip' && setOpOf(mine, changed)
  if (own && isCrossed({ ...now.props, ...own.props }))
    for (const keys of [changed, clashing])
      keys.push(...LOOP_ENDS.filter((key) => !keys.includes(key)))
  // What describes a changed file is disputed only when the file is.
  const following = type === 'device' ? changed.flatMap(fileCompanions) : []
  clashing = clashing.filter((key) => !following.includes(key))
  for (const keys of [changed, clashing]) keys.push(...companionsOf(mine, keys))
  return { changed, clashing }
}

/** The clashing keys, with those of which the two sides can't have one each. */
function disputedWith(type: NodeType, clashing: readonly string[]): Set<string> {
  const disputed = withWholeGroove(type, clashing)
  // With the typed name in the session, the shown one would no longer count as somebody's work.
  const isNamed = NAME_KEYS.some((key) => disputed.has(key))
  return isNamed ? disputed.union(new Set(NAME_KEYS)) : disputed
}

/** One side's start and the other's end, between which nothing lies. */
const isCrossed = ({ loopStart, loopEnd }: DocNode['props']): boolean =>
  typeof loopStart === 'number' && typeof loopEnd === 'number' && loopStart >= loopEnd

/**
 * A rack's contents come with the names of all their chains, also of those that both sides have now: the
 * session's may be gone before a record is decided. Gives what stands for each that a side lacks.
 */
function chainsOfNeither(mine: DocNode, now: DocNode): Props {
  const keys = Object.keys({ ...mine.props, ...now.props })
  const names = keys.filter((key) => key.endsWith(':name') && chainPlaceOf(key) !== undefined)
  return Object.fromEntries(names.map((key) => [key, NO_CHAIN]))
}

/**
 * A preset loads only with its own files, and a loop is cleared only with its signature. So what describes
 * a file follows it, also where both sides agree on that now: the session's may change before a record is
 * decided. Gives those that `keys` lacks.
 */
function companionsOf({ type, props }: DocNode, keys: readonly string[]): string[] {
  const companions = type === 'device' ? keys.flatMap(fileCompanions) : []
  return companions.filter((key) => props[key] !== undefined && !keys.includes(key))
}
