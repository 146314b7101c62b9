// The document's nodes with the indexes beside them. Every change of a node goes through the few
// primitives here, which keep the indexes and the checksum right.
//
// A clone shares its nodes with the document it was made from: whoever changes one first takes a
// copy. Hashes wait until someone asks for the checksum, since many documents are never asked.
import {
  ZERO_HASH,
  addHashes,
  applySplice,
  cloneValue,
  compareOrdered,
  hashHex,
  hashText,
  subtractHashes,
} from '../base/index.ts'
import type { Hash64, Json, Point, Splice } from '../base/index.ts'
import type { NodeType } from '../schema/index.ts'
import { hasPoints, hashPoints, nodeText, pointsOf } from './checksum.ts'
import { LongText } from './long-text.ts'
import type { DocNode } from './types.ts'

/** Marks what one store may change in place. */
type Owner = object

interface Held {
  owner: Owner
  node: DocNode
  /** The hashes of the node without its points and of its points, as far as they are known. */
  base: Hash64 | null
  points: Hash64 | null
  /** Kept for a node whose text is so long that a change should not write all of it anew. */
  long: LongText | null
}

interface Kids {
  owner: Owner
  ids: Set<string>
}

const slotKey = (trackId: string | null, sceneId: string): string => `${trackId}|${sceneId}`

const isSessionClip = (node: DocNode): boolean =>
  node.type === 'clip' && node.props['view'] === 'session'

/** The scene that a clip names. */
function sceneOf(node: DocNode): string | null {
  const scene = node.type === 'clip' ? node.props['scene'] : null
  return typeof scene === 'string' ? scene : null
}

export class NodeStore {
  private owner: Owner = {}
  /** In the order in which the nodes came. */
  private nodes = new Map<string, Held>()
  private kids = new Map<string, Kids>()
  /** "<track>|<scene>" to the session clip there. */
  private slots = new Map<string, string>()
  private noteCounts = new Map<string, number>()
  /** The sum of the hashes of all nodes but the `unsummed` ones. */
  private sum = ZERO_HASH
  private unsummed = new Set<string>()

  // ---- reading ----

  get size(): number {
    return this.nodes.size
  }

  get(id: string): DocNode | undefined {
    return this.nodes.get(id)?.node
  }

  has(id: string): boolean {
    return this.nodes.has(id)
  }

  all(): DocNode[] {
    return Array.from(this.nodes.values(), (held) => held.node)
  }

  children(parentId: string, type?: NodeType): DocNode[] {
    const children: DocNode[] = []
    for (const id of this.kids.get(parentId)?.ids ?? []) {
      const { node } = this.nodes.get(id)!
      if (type === undefined || node.type === type) children.push(node)
    }
    return children.sort(compareOrdered)
  }

  childCount(parentId: string): number {
    return this.kids.get(parentId)?.ids.size ?? 0
  }

  /** The session clip in the track's slot of the scene. */
  clipAt(trackId: string, sceneId: string): DocNode | undefined {
    const id = this.slots.get(slotKey(trackId, sceneId))
    return id === undefined ? undefined : this.get(id)
  }

  noteCount(clipId: string): number {
    return this.noteCounts.get(clipId) ?? 0
  }

  checksum(): string {
    for (const id of this.unsummed) this.sum = addHashes(this.sum, hashOf(this.nodes.get(id)!))
    this.unsummed.clear()
    return hashHex(this.sum)
  }

  // ---- changing ----

  insert(node: DocNode): void {
    const { id, type, parent } = node
    this.nodes.set(id, { owner: this.owner, node, base: null, points: null, long: null })
    this.unsummed.add(id)
    if (parent !== null) this.kidsOf(parent).add(id)
    const scene = sceneOf(node)
    if (scene !== null && isSessionClip(node)) this.slots.set(slotKey(parent, scene), id)
    if (type === 'note') this.countNote(parent, 1)
  }

  /** Takes out the node alone: its children must be gone. */
  remove(id: string): void {
    const held = this.nodes.get(id)
    if (!held) return
    this.leaveSum(held)
    this.unsummed.delete(id)
    this.nodes.delete(id)
    this.kids.delete(id)
    this.noteCounts.delete(id)
    const { node } = held
    if (node.parent !== null) this.kidsOf(node.parent).delete(id)
    this.freeSlot(node)
    if (node.type === 'note') this.countNote(node.parent, -1)
  }

  /** Without a value the key goes. Returns the node as it is now. */
  setProp(id: string, key: string, value: Json | undefined): DocNode {
    const held = this.change(id)
    const { node } = held
    const isScene = key === 'scene' && node.type === 'clip'
    if (isScene) this.freeSlot(node)
    if (value !== undefined && Object.hasOwn(node.props, key)) held.long?.changeValue(key)
    else held.long?.forget()
    if (value === undefined) delete node.props[key]
    else node.props[key] = cloneValue(value)
    if (isScene && typeof value === 'string') this.slots.set(slotKey(node.parent, value), id)
    if (key === 'points' && hasPoints(node.type)) held.points = null
    else held.base = null
    return node
  }

  /** With `scene`, a session clip changes its scene on the way. */
  reparent(id: string, parent: string, order: string | null, scene?: string): void {
    const held = this.change(id)
    const { node } = held
    this.freeSlot(node)
    if (node.type === 'note') {
      this.countNote(node.parent, -1)
      this.countNote(parent, 1)
    }
    if (node.parent !== null) this.kidsOf(node.parent).delete(id)
    node.parent = parent
    node.order = order
    if (scene !== undefined) node.props['scene'] = scene
    this.kidsOf(parent).add(id)
    const now = sceneOf(node)
    if (now !== null && isSessionClip(node)) this.slots.set(slotKey(parent, now), id)
    held.base = null
    held.long?.forget()
  }

  /** Replaces the points that the splice covers and returns them. */
  splicePoints(id: string, splice: Splice): Point[] {
    const held = this.change(id)
    const points = pointsOf(held.node)
    held.node.props['points'] = points
    const removed = applySplice(points, { ...splice, points: cloneValue(splice.points) })
    // Only what goes and comes is hashed: ranks start anew at both ends of a splice.
    if (held.points) {
      held.points = subtractHashes(held.points, hashPoints(removed))
      held.points = addHashes(held.points, hashPoints(splice.points))
    }
    return removed
  }

  clone(): NodeStore {
    const copy = new NodeStore()
    const visit = (held: Held): void => {
      const { id, parent } = held.node
      if (copy.nodes.has(id)) return
      // Parents come first, as in a document that is loaded from a snapshot.
      if (parent !== null && !copy.nodes.has(parent)) visit(this.nodes.get(parent)!)
      copy.nodes.set(id, held)
    }
    for (const held of this.nodes.values()) visit(held)
    copy.kids = new Map(this.kids)
    copy.slots = new Map(this.slots)
    copy.noteCounts = new Map(this.noteCounts)
    copy.sum = this.sum
    copy.unsummed = new Set(this.unsummed)
    // From here on neither may change in place what both hold.
    this.owner = {}
    return copy
  }

  /** Every node as it is now. They stay so: from here on a node is copied before it changes. */
  freeze(): DocNode[] {
    this.owner = {}
    return this.all()
  }

  /** The record of a node that is about to change: this store's own, and out of the sum. */
  private change(id: string): Held {
    let held = this.nodes.get(id)!
    this.leaveSum(held)
    if (held.owner !== this.owner) {
      const props = { ...held.node.props }
      // The only value that changes in place.
      if (Array.isArray(props['points'])) props['points'] = props['points'].slice()
      const long = held.long && new LongText()
      held = { ...held, owner: this.owner, node: { ...held.node, props }, long }
      this.nodes.set(id, held)
    }
    return held
  }

  private leaveSum(held: Held): void {
    if (this.unsummed.has(held.node.id)) return
    this.sum = subtractHashes(this.sum, hashOf(held))
    this.unsummed.add(held.node.id)
  }

  private kidsOf(parentId: string): Set<string> {
    const kids = this.kids.get(parentId)
    if (kids?.owner === this.owner) return kids.ids
    const ids = new Set(kids?.ids)
    this.kids.set(parentId, { owner: this.owner, ids })
    return ids
  }

  private freeSlot(node: DocNode): void {
    const scene = sceneOf(node)
    if (scene === null) return
    const key = slotKey(node.parent, scene)
    if (this.slots.get(key) === node.id) this.slots.delete(key)
  }

  private countNote(clipId: string | null, change: 1 | -1): void {
    if (clipId === null) return
    const count = this.noteCount(clipId) + change
    if (count > 0) this.noteCounts.set(clipId, count)
    else this.noteCounts.delete(clipId)
  }
}

function hashOf(held: Held): Hash64 {
  held.base ??= hashTextOf(held)
  if (!hasPoints(held.node.type)) return held.base
  held.points ??= hashPoints(pointsOf(held.node))
  return addHashes(held.base, held.points)
}

const LONG = 4096

function hashTextOf(held: Held): Hash64 {
  if (held.long) return held.long.hash(held.node)
  const text = nodeText(held.node)
  if (text.length > LONG) held.long = new LongText()
  return hashText(text)
}
