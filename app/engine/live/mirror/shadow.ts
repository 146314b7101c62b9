// The engine's mirror of Live's object tree, kept for one running session: filled from a snapshot and
// kept current from every batch of Live's changes.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { PiecewiseList, keepLatest, setOwn } from '@vantoro/core'
import type { Cancel, Json, Pieces, Props } from '@vantoro/core'
import type { LiveChanges, LiveNode, LiveSnapshot, OrderLists } from '../bridge/index.ts'
import { paramKeyIndex } from './param-keys.ts'

const REMOVED_KEPT = 20_000
const MOST_PARENTS = 64
/** Some 10 ms of work. */
const OBJECTS_AT_ONCE = 10_000
/** Lists of siblings that belong to a parent, by its id. */
const PARENT_LISTS = ['devices:', 'takes:']

const SONG_LISTS: ReadonlyMap<string, string> = new Map([
  ['track', 'tracks'],
  ['return', 'returns'],
  ['scene', 'scenes'],
])

export class Shadow {
  nodes = new Map<string, LiveNode>()
  /** Lists of siblings in Live's order; they may name objects that aren't mirrored. */
  orders = new Map<string, string[]>()
  /** Live is about to be read anew: what it tells until then needn't be followed. */
  isOutdated = false
  private kids = new Map<string, Set<string>>()
  /** What Live deleted and with which message, the oldest first. */
  private readonly removedAt = new Map<string, number>()
  private notNotes = new Map<string, LiveNode>()
  /** The objects as the last snapshot had them, and those that came or changed since. */
  private last: { nodes: PiecewiseList<LiveNode>; changed: Set<LiveNode> } | null = null
  private readonly listeners = new Set<() => void>()
  /** Called as objects come or go; notes don't count. */
  objectsChanged: (() => void) | undefined

  static from({ nodes, orders }: LiveSnapshot): Shadow {
    const shadow = new Shadow()
    shadow.reset({ nodes: nodes.map(copyOf), orders })
    return shadow
  }

  /** The key of the order list that holds objects of this type, or null. */
  static orderKey(type: string, parent: string | null): string | null {
    if (type === 'device' || type === 'take') return parent && `${type}s:${parent}`
    return SONG_LISTS.get(type) ?? null
  }

  /** The snapshot's objects become the mirror's own: copying all of a large Set's takes too long. */
  reset({ nodes, orders }: LiveSnapshot): void {
    this.nodes.clear()
    this.orders.clear()
    this.kids.clear()
    this.removedAt.clear()
    this.notNotes.clear()
    this.last = null
    this.isOutdated = false
    for (const [key, list] of Object.entries(orders)) this.orders.set(key, [...list])
    this.addAll(nodes)
  }

  /** The same, a part in each turn. Until all of it is there, the mirror is as it was. */
  async replace({ nodes, orders }: LiveSnapshot): Promise<void> {
    const next = new Shadow()
    for (let from = 0; from < nodes.length; from += OBJECTS_AT_ONCE) {
      if (from > 0) await nextTurn()
      next.addAll(nodes.slice(from, from + OBJECTS_AT_ONCE))
    }
    this.reset({ nodes: [], orders })
    this.nodes = next.nodes
    this.kids = next.kids
    this.notNotes = next.notNotes
  }

  private addAll(nodes: readonly LiveNode[]): void {
    for (const node of nodes) {
      if (this.nodes.has(node.id)) this.upsert(node)
      else this.add(node)
    }
  }

  /**
   * For reading only. It shares unchanged objects with the snapshot before it, and their props with
   * the mirror, which copies them before it changes any.
   */
  snapshot(): { nodes: Pieces<LiveNode>; orders: OrderLists } {
    const orders: OrderLists = {}
    for (const [key, list] of this.orders) setOwn(orders, key, [...list])
    this.putInPieces(Infinity)
    const { nodes, changed } = this.last!
    for (const node of changed) nodes.set(node.id, { ...node })
    changed.clear()
    return { nodes: nodes.pieces(), orders }
  }

  /** Looks at so many objects ahead of the first `snapshot`, which must look at all; true when none are left. */
  putInPieces(most: number): boolean {
    const nodes = this.nodes.values().map((node): [string, LiveNode] => [node.id, { ...node }])
    this.last ??= { nodes: new PiecewiseList(nodes), changed: new Set() }
    return this.last.nodes.take(most)
  }

  /** Nearly all objects of a large Set are notes, and most searches aren't for them. */
  exceptNotes(): MapIterator<LiveNode> {
    return this.notNotes.values()
  }

  get(id: string): LiveNode | undefined {
    return this.nodes.get(id)
  }

  has(id: string): boolean {
    return this.nodes.has(id)
  }

  prop(id: string, key: string): Json | undefined {
    return this.nodes.get(id)?.props[key]
  }

  /** The listener is called while the mirror is still as it was before a batch of changes. */
  beforeChange(listener: () => void): Cancel {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  willChange(): void {
    for (const listener of this.listeners) listener()
  }

  /** The parent's children in the order in which they came. */
  children(parent: string, type?: string): LiveNode[] {
    const children: LiveNode[] = []
    for (const id of this.kids.get(parent) ?? []) {
      const node = this.nodes.get(id)
      if (node && (type === undefined || node.type === type)) children.push(node)
    }
    return children
  }

  /** Returns the ids of all that the batch touched. */
  apply({ deletes, upserts, orders, seq }: LiveChanges): Set<string> {
    const touched = new Set<string>()
    if (upserts.length + deletes.length + Object.keys(orders).length > 0) this.willChange()
    const isNew = ({ id, type }: LiveNode): boolean => type !== 'note' && !this.nodes.has(id)
    if (deletes.some((id) => this.notNotes.has(id)) || upserts.some(isNew)) this.objectsChanged?.()
    // What left a track or a scene before that went keeps its contents: Live doesn't report them again.
    if (deletes.length > 0) for (const node of upserts) if (this.moves(node)) this.upsert(node)
    for (const id of deletes) this.remove(id, touched, seq)
    for (const node of upserts) {
      this.upsert(node)
      touched.add(node.id)
    }
    for (const [key, list] of Object.entries(orders)) {
      this.orders.set(key, list)
      for (const id of list) touched.add(id)
    }
    return touched
  }

  /** Adds the object, or the props that it names to those already known. */
  upsert(node: LiveNode): void {
    const { id, parent, props } = node
    const known = this.nodes.get(id)
    if (!known) return this.add(copyOf(node))
    const own = this.ownProps(known)
    for (const [key, value] of Object.entries(props)) setOwn(own, key, value)
    if (Array.isArray(props.params)) forgetPastList(own, props.params.length)
    if (parent === known.parent) return
    if (known.parent !== null) this.kids.get(known.parent)?.delete(id)
    known.parent = parent
    if (parent !== null) this.link(parent, id)
  }

  /** Live no longer says what the value is. */
  forgetProp(id: string, key: string): void {
    const node = this.nodes.get(id)
    if (node && key in node.props) delete this.ownProps(node)[key]
  }

  link(parent: string, id: string): void {
    const kids = this.kids.get(parent)
    if (kids) kids.add(id)
    else this.kids.set(parent, new Set([id]))
  }

  /** Removes the object with its descendants and dependents. */
  remove(id: string, touched: Set<string>, seq?: number): void {
    // Also of an object that was never mirrored: the answer that brings it may still be on its way.
    this.noteRemoved(id, seq)
    const node = this.nodes.get(id)
    if (!node) return
    this.nodes.delete(id)
    this.notNotes.delete(id)
    this.last?.nodes.delete(id)
    this.last?.changed.delete(node)
    for (const kid of this.kids.get(id) ?? []) this.remove(kid, touched, seq)
    this.kids.delete(id)
    if (node.parent !== null) this.kids.get(node.parent)?.delete(id)
    touched.add(id)
    for (const prefix of PARENT_LISTS) this.orders.delete(prefix + id)
    if (node.type === 'return') this.forgetSends(node)
    if (node.type === 'scene') this.emptySlots(node, touched, seq)
  }

  /**
   * The batch without what Live deleted since. An answer may tell of objects that were deleted while
   * it was on its way, and it may be handled later than changes that came behind it.
   */
  withoutOvertaken(changes: LiveChanges): LiveChanges {
    const { seq } = changes
    const isStale = (id: string): boolean =>
      seq !== undefined && (this.removedAt.get(id) ?? -1) > seq && !this.nodes.has(id)
    const collected = new Map(
      changes.upserts.filter(({ id }) => !isStale(id)).map((node) => [node.id, node]),
    )
    const deleted = new Set(changes.deletes)
    const known = new Map<string, boolean>()
    const isPresent = (id: string, depth = 0): boolean => {
      if (depth > MOST_PARENTS) return true
      const answer = known.get(id)
      if (answer !== undefined) return answer
      const node = collected.get(id) ?? (deleted.has(id) ? undefined : this.nodes.get(id))
      const present =
        node !== undefined && (node.parent === null || isPresent(node.parent, depth + 1))
      known.set(id, present)
      return present
    }

    const upserts = changes.upserts.filter(({ id }) => collected.has(id) && isPresent(id))
    let dropped = upserts.length < changes.upserts.length
    const orders: OrderLists = {}
    for (const [key, list] of Object.entries(changes.orders)) {
      const colon = key.indexOf(':')
      if (colon >= 0 && !isPresent(key.slice(colon + 1))) {
        dropped = true
        continue
      }
      const kept = list.filter((id) => !isStale(id))
      dropped ||= kept.length < list.length
      setOwn(orders, key, kept)
    }
    return dropped ? { ...changes, upserts, orders } : changes
  }

  private add(node: LiveNode): void {
    const { id, type, parent } = node
    this.nodes.set(id, node)
    if (type !== 'note') this.notNotes.set(id, node)
    this.last?.changed.add(node)
    if (parent !== null) this.link(parent, id)
  }

  private moves({ id, parent, props: { scene } }: LiveNode): boolean {
    const known = this.nodes.get(id)
    if (!known) return false
    return parent !== known.parent || (scene !== undefined && scene !== known.props.scene)
  }

  private ownProps(node: LiveNode): Props {
    if (!this.last || this.last.changed.has(node)) return node.props
    this.last.changed.add(node)
    return (node.props = { ...node.props })
  }

  private noteRemoved(id: string, seq: number | undefined): void {
    if (seq !== undefined) keepLatest(this.removedAt, id, seq, REMOVED_KEPT)
  }

  /** Tracks and returns are the return's siblings, under the song. */
  private forgetSends({ id, parent }: LiveNode): void {
    for (const strip of this.children(parent ?? '')) {
      if (strip.type !== 'track' && strip.type !== 'return') continue
      for (const prefix of ['send:', 'sendOn:', 'ov:send:']) this.forgetProp(strip.id, prefix + id)
    }
  }

  private emptySlots({ id, parent }: LiveNode, touched: Set<string>, seq?: number): void {
    for (const track of this.children(parent ?? '', 'track')) {
      for (const clip of this.children(track.id, 'clip')) {
        if (clip.props.scene === id) this.remove(clip.id, touched, seq)
      }
    }
  }
}

const copyOf = ({ id, type, parent, props }: LiveNode): LiveNode => ({
  id,
  type,
  parent,
  props: { ...props },
})

/** A shorter list of parameters takes the values of those that it ends before. */
function forgetPastList(props: Props, length: number): void {
  for (const key of Object.keys(props)) if ((paramKeyIndex(key) ?? -1) >= length) delete props[key]
}
