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
  subtractHashes,
} from '../base/index.ts'
import type { Hash64, Json, Pieces, Point, Splice } from '../base/index.ts'
import type { NodeType } from '../schema/index.ts'
import { pointsOf } from './checksum.ts'
import { NodeTable } from './node-table.ts'
import type { Listed, Unlike } from './node-table.ts'
import { StoredNode } from './stored-node.ts'
import type { DocNode } from './types.ts'

interface Kids {
  owner: object
  ids: Set<string>
  /** By the type that someone asked for, until a child comes, goes or moves. */
  sorted?: Map<NodeType | undefined, Listed> | undefined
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
  private owner = {}
  private nodes = new NodeTable()
  private kids = new Map<string, Kids>()
  /** "<track>|<scene>" to the session clip there. */
  private slots = new Map<string, string>()
  private noteCounts = new Map<string, number>()
  /** The sum of the hashes of all nodes but those that changed since someone asked for it. */
  private sum = ZERO_HASH
  /** Those nodes; null until someone first asks, when it would hold every one. */
  private changed: Set<StoredNode> | null = null
  /** Of the nodes with children that someone asked about, until anything in their subtree changes. */
  private readonly subtrees = new Map<string, { hash: Hash64; text: string }>()

  // ---- reading ----

  get size(): number {
    return this.nodes.size
  }

  get(id: string): DocNode | undefined {
    return this.nodes.get(id)?.node
  }

  has(id: string): boolean {
    return this.nodes.get(id) !== undefined
  }

  all(): DocNode[] {
    return this.nodes.all()
  }

  unlike(other: NodeStore): Unlike[] {
    return this.nodes.unlike(other.nodes)
  }

  children(parentId: string, type?: NodeType): DocNode[] {
    const kids = this.kids.get(parentId)
    if (!kids) return []
    const sorted = kids.sorted?.get(type)
    const known = sorted && this.nodes.listed(sorted)
    if (known) return known
    const children: DocNode[] = []
    for (const id of kids.ids) {
      const { node } = this.nodes.get(id)!
      if (type === undefined || node.type === type) children.push(node)
    }
    kids.sorted ??= new Map()
    kids.sorted.set(type, this.nodes.list(children.sort(compareOrdered)))
    return children
  }

  hasChild(parentId: string, isWanted: (child: DocNode) => boolean): boolean {
    const ids = this.kids.get(parentId)?.ids.values()
    return ids?.some((id) => isWanted(this.nodes.get(id)!.node)) ?? false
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
    for (const stored of this.changed ?? this.nodes.values()) {
      this.sum = addHashes(this.sum, stored.hash())
    }
    this.changed ??= new Set()
    this.changed.clear()
    return hashHex(this.sum)
  }

  subtreeChecksum(id: string): string {
    const known = this.subtrees.get(id)
    if (known) return known.text
    // Gives every node its hash.
    if (this.changed?.size !== 0) this.checksum()
    return hashHex(this.subtreeHash(id))
  }

  private subtreeHash(id: string): Hash64 {
    let hash: Hash64 = this.nodes.get(id) ?? ZERO_HASH
    const kids = this.kids.get(id)
    if (!kids?.ids.size) return hash
    const known = this.subtrees.get(id)
    if (known) return known.hash
    for (const kid of kids.ids) hash = addHashes(hash, this.subtreeHash(kid))
    this.subtrees.set(id, { hash, text: hashHex(hash) })
    return hash
  }

  // ---- changing ----

  insert(node: DocNode): void {
    const { id, type, parent } = node
    const stored = new StoredNode(this.owner, node)
    this.nodes.set(id, stored)
    this.changed?.add(stored)
    this.forgetSubtrees(id)
    if (parent !== null) this.kidsOf(parent).add(id)
    const scene = sceneOf(node)
    if (scene !== null && isSessionClip(node)) this.slots.set(slotKey(parent, scene), id)
    if (type === 'note') this.countNote(parent, 1)
  }

  /** Takes out the node alone: its children must be gone. */
  remove(id: string): void {
    const stored = this.nodes.get(id)
    if (!stored) return
    if (this.changed && !this.changed.delete(stored)) this.sum = subtractHashes(this.sum, stored)
    this.forgetSubtrees(id)
    this.nodes.delete(id, this.owner)
    this.kids.delete(id)
    this.noteCounts.delete(id)
    const { node } = stored
    if (node.parent !== null) this.kidsOf(node.parent).delete(id)
    this.freeSlot(node)
    if (node.type === 'note') this.countNote(node.parent, -1)
  }

  /** Without a value the key goes. Returns the node as it is now. */
  setProp(id: string, key: string, value: Json | undefined): DocNode {
    const stored = this.change(id)
    const { node } = stored
    stored.willSet(key, value)
    const isScene = key === 'scene' && node.type === 'clip'
    if (isScene) this.freeSlot(node)
    if (value === undefined) delete node.props[key]
    else node.props[key] = cloneValue(value)
    if (isScene && typeof value === 'string') this.slots.set(slotKey(node.parent, value), id)
    return node
  }

  /** With `scene`, a session clip changes its scene on the way. */
  reparent(id: string, parent: string, order: string | null, scene?: string): void {
    const stored = this.change(id)
    const { node } = stored
    stored.willMove()
    this.freeSlot(node)
    if (node.type === 'note') {
      this.countNote(node.parent, -1)
      this.countNote(parent, 1)
    }
    if (node.parent !== null) this.kidsOf(node.parent).delete(id)
    node.parent = parent
    node.order = order
    this.forgetSubtrees(parent)
    if (scene !== undefined) {
      stored.willSet('scene', scene)
      node.props['scene'] = scene
    }
    this.kidsOf(parent).add(id)
    const now = sceneOf(node)
    if (now !== null && isSessionClip(node)) this.slots.set(slotKey(parent, now), id)
  }

  /** Replaces the points that the splice covers and returns them. */
  splicePoints(id: string, splice: Splice): Point[] {
    const stored = this.change(id)
    const points = pointsOf(stored.node)
    stored.node.props['points'] = points
    const removed = applySplice(points, { ...splice, points: cloneValue(splice.points) })
    stored.spliced(removed, splice.points)
    return removed
  }

  clone(): NodeStore {
    this.share()
    const copy = new NodeStore()
    copy.nodes = this.nodes.copy()
    copy.kids = new Map(this.kids)
    copy.slots = new Map(this.slots)
    copy.noteCounts = new Map(this.noteCounts)
    copy.sum = this.sum
    copy.changed = this.changed && new Set()
    return copy
  }

  /** Every node as it is now. They stay so: from here on a node is copied before it changes. */
  freeze(): DocNode[] {
    this.share()
    return this.all()
  }

  /** The same, where a piece is the same array for as long as nothing in it changes. */
  freezeInPieces(): Pieces<DocNode> {
    this.share()
    return this.nodes.pieces()
  }

  /** Prepares the nodes for sharing: none is changed in place any more, and none of the sum's lacks its hash. */
  private share(): void {
    if (this.changed) this.checksum()
    this.owner = {}
  }

  /** A node that is about to change: this store's own, and out of the sum. */
  private change(id: string): StoredNode {
    this.forgetSubtrees(id)
    let stored = this.nodes.get(id)!
    if (stored.owner !== this.owner) {
      stored = stored.copyFor(this.owner)
      this.nodes.set(id, stored)
    }
    if (stored.isHashed && this.changed) {
      this.sum = subtractHashes(this.sum, stored)
      this.changed.add(stored)
    }
    stored.isHashed = false
    return stored
  }

  /** Of the node and of all above it. */
  private forgetSubtrees(id: string): void {
    if (this.subtrees.size === 0) return
    for (let at: string | null | undefined = id; at; at = this.get(at)?.parent) {
      this.subtrees.delete(at)
    }
  }

  /** The ids of the parent's children, about to be changed. */
  private kidsOf(parentId: string): Set<string> {
    const kids = this.kids.get(parentId)
    if (kids?.owner === this.owner) {
      kids.sorted = undefined
      return kids.ids
    }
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
