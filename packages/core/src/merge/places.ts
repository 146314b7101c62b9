// Where a node is: its parent and its order among the siblings, for a session clip its scene, for an
// arrangement clip or a note its start.
import { SONG_ID } from '../base/index.ts'
import { MOVE_KEY } from '../document/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import type { Clash } from './conflict-drafts.ts'
import { targetRef } from './references.ts'
import { moveOpOf, nodesOf, parentOf, setOpOf } from './recreate.ts'
import type { Versions } from './versions.ts'

const PLACE_KEYS = ['scene', 'start']

export const hasMoved = (from: DocNode, to: DocNode): boolean =>
  from.parent !== to.parent || from.order !== to.order

/** The scene that a session clip is in. */
export function sceneOf({ type, props }: Pick<DocNode, 'type' | 'props'>): string | null {
  return type === 'clip' && props.view === 'session' && typeof props.scene === 'string'
    ? props.scene
    : null
}

/** Those of the place's keys in which `node` is elsewhere than `there`. */
const otherPlaceKeys = ({ same }: Versions, node: DocNode, there: DocNode): string[] =>
  PLACE_KEYS.filter(
    (key) => node.props[key] !== undefined && !same(node.props[key], there.props[key], key),
  )

/** Nobody in the session moved the node. */
export function samePlace({ base, current, same }: Versions, id: string): boolean {
  const before = base.get(id)
  const now = current.get(id)
  return (
    before !== undefined &&
    now !== undefined &&
    !hasMoved(before, now) &&
    PLACE_KEYS.every((key) => same(before.props[key], now.props[key], key))
  )
}

/** Puts the node of `there` where the person has it. */
export function placeAsMine(
  versions: Versions,
  id: string,
  there: Doc = versions.current,
): DocOp[] {
  const node = versions.mine.get(id)
  const now = there.get(id)
  if (!node || !now || node.parent === null) return []
  const place = setOpOf(node, otherPlaceKeys(versions, node, now))
  return [...(hasMoved(now, node) ? [moveOpOf(node, node.parent)] : []), ...(place ? [place] : [])]
}

/** Puts the session's node where the person moved it, if they did; `keys` are what that sets. */
export function placeOps(versions: Versions, node: DocNode): { ops: DocOp[]; keys: string[] } {
  const before = versions.base.get(node.id)
  const now = versions.current.get(node.id)
  const isMoved =
    before !== undefined &&
    (node.parent !== before.parent || otherPlaceKeys(versions, node, before).length > 0)
  if (!now || node.parent === null || !isMoved) return { ops: [], keys: [] }
  const keys = otherPlaceKeys(versions, node, now)
  const place = setOpOf(node, keys)
  const move = node.parent === now.parent ? [] : [moveOpOf(node, node.parent)]
  return { ops: [...move, ...(place ? [place] : [])], keys }
}

/** Whether a group track went with its tracks. Otherwise it was dissolved, and whichever went of them did so alone. */
export const wentWhole = (base: Doc, now: Doc, group: string): boolean =>
  base.children(SONG_ID, 'track').every(({ id, props }) => props.group !== group || !now.has(id))

/** Those of the nodes that name the rest: a group track stands for its tracks. */
export function outermost(doc: Doc, ids: ReadonlySet<string>): string[] {
  const all = nodesOf(doc, ids)
  const found = all.filter(({ props }) => !ids.has(props.group as string))
  // Two people may have put two group tracks into each other.
  return (found.length > 0 ? found : all).map(({ id }) => id)
}

/** Whether the person has the node inside something that others deleted. */
export function placedInGone({ base, mine, current }: Versions, node: DocNode): boolean {
  const isGone = (id: string | null): boolean => id !== null && base.has(id) && !current.has(id)
  for (let at: DocNode | undefined = node; at; at = parentOf(mine, at)) {
    if (isGone(at.parent) || isGone(sceneOf(at))) return true
  }
  return false
}

/** What others deleted so that the person's node is missing from the session. */
export function causeOf({ base, mine, current }: Versions, node: DocNode): string {
  let top = node
  for (
    let up = parentOf(mine, top);
    up && !current.has(up.id) && base.has(up.id);
    up = parentOf(mine, up)
  ) {
    top = up
  }
  const needed = sceneOf(top) ?? automatedBeside(mine, top)
  const isCause = needed !== null && !current.has(needed) && mine.has(needed) && base.has(needed)
  return isCause ? needed : top.id
}

/** What the node automates and goes with: a return, or a device of its own track. */
function automatedBeside(doc: Doc, node: DocNode): string | null {
  const id = automatedBy(node)
  const automated = id === null ? undefined : doc.get(id)
  const track = node.type === 'lane' ? node.parent : parentOf(doc, node)?.parent
  const isBeside = automated?.type === 'device' && automated.parent === track
  return isBeside || automated?.type === 'return' ? id : null
}

/** The device or the return that a lane or an envelope automates. */
export const automatedBy = ({ type, props }: Pick<DocNode, 'type' | 'props'>): string | null =>
  type === 'lane' || type === 'envelope' ? targetRef(props.target) : null

/** Both sides moved the node, to places that can't both be. */
export function placeClash(versions: Versions, mine: DocNode, now: DocNode): Clash {
  return {
    target: mine.id,
    kind: 'value',
    keys: [MOVE_KEY],
    mine: [moveOpOf(mine, mine.parent!)],
    theirs: now.parent === null ? [] : [moveOpOf(now, now.parent)],
    other: versions.writerName(mine.id, MOVE_KEY),
    where: versions.mine,
  }
}
