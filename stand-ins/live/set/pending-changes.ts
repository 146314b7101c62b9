// What changed in the Set since it was last reported, in the form in which the Remote Script reports
// it: new objects whole, known ones with what changed, lists of siblings as they stand now.
import type { Json } from '@vantoro/core'
import type { Change, LiveObject, Props } from './objects.ts'
import type { Tree } from './tree.ts'

export interface NodeChange {
  id: string
  type: string
  parent: string | null
  new?: true
  props: Props
}

export interface SetChanges {
  upserts: NodeChange[]
  deletes: string[]
  orders: Record<string, string[]>
}

/** Whether the script reports this property of this object now. */
export type PropertyFilter = (object: LiveObject, key: string) => boolean

interface Known {
  keys: Set<string>
  moved: boolean
  /** Parents and scenes it belonged to: the other side drops it with them when they go. */
  left: string[]
}

export class PendingChanges {
  private readonly fresh = new Set<string>()
  private readonly known = new Map<string, Known>()
  private readonly gone = new Map<string, LiveObject>()
  /** Gone from a place where the other side never saw them: what went there doesn't report them. */
  private readonly strays = new Set<string>()
  private readonly ended = new Set<string>()
  private readonly lists = new Set<string>()
  /** Keys that only apply to this batch, such as "_took". */
  private readonly extras = new Map<string, Props>()

  get empty(): boolean {
    return !this.fresh.size && !this.known.size && !this.gone.size && !this.lists.size
  }

  /** `moved`: another batch that isn't reported yet has moved the object. */
  note(change: Change, moved = false): void {
    switch (change.what) {
      case 'added':
        this.fresh.add(change.object.id)
        this.known.delete(change.object.id)
        return
      case 'removed':
        this.ended.add(change.object.id)
        // An object that came and went between two batches was never there for the other side.
        if (this.fresh.delete(change.object.id)) return
        if (this.drop(change.object.id) || moved) this.strays.add(change.object.id)
        this.gone.set(change.object.id, change.object)
        return
      case 'set':
        if (this.fresh.has(change.object.id)) return
        this.entry(change.object.id).keys.add(change.key)
        if (change.key === 'scene' && typeof change.before === 'string') {
          this.entry(change.object.id).left.push(change.before)
        }
        return
      case 'moved':
        if (this.fresh.has(change.object.id)) return
        this.entry(change.object.id).moved = true
        if (change.before !== null) this.entry(change.object.id).left.push(change.before)
        return
      case 'ordered':
        this.lists.add(change.key)
        return
      case 'inside':
      case 'lane':
    }
  }

  /** Whether an object went since the last batch, known to the other side or not. */
  hasEnded(id: string): boolean {
    return this.ended.has(id)
  }

  /** Reports these keys as they are, though they may not have changed. */
  include(id: string, keys: readonly string[]): void {
    const extra = this.extras.get(id)
    for (const key of keys) delete extra?.[key]
    if (this.fresh.has(id)) return
    const entry = this.entry(id)
    for (const key of keys) entry.keys.add(key)
  }

  /** Adds a key that isn't stored on the object. */
  addExtra(id: string, key: string, value: Json): void {
    this.include(id, [])
    const extra = this.extras.get(id)
    if (extra) extra[key] = value
    else this.extras.set(id, { [key]: value })
  }

  /** An object that somebody else took away: there is nothing left to report it. True if it had moved. */
  forget(id: string): boolean {
    this.fresh.delete(id)
    return this.drop(id)
  }

  /** Takes over the new objects of another batch, which then doesn't report them any more. */
  adopt(other: PendingChanges): void {
    for (const id of other.fresh) {
      this.fresh.add(id)
      this.known.delete(id)
    }
    if (other.fresh.size > 0) for (const key of other.lists) this.lists.add(key)
    other.fresh.clear()
  }

  take(tree: Tree, isReported: PropertyFilter): SetChanges {
    const upserts: NodeChange[] = []
    const done = new Set<string>()
    const put = (id: string): void => {
      if (done.has(id) || !(this.fresh.has(id) || this.known.has(id))) return
      done.add(id)
      const object = tree.get(id)
      if (!object) return
      if (object.parent !== null) put(object.parent)
      const news = this.describe(object, isReported)
      if (news) upserts.push(news)
    }
    for (const id of this.fresh) put(id)
    for (const id of this.known.keys()) put(id)

    const deletes: string[] = []
    for (const [id, { parent, props }] of this.gone) {
      const under = parent !== null && this.gone.has(parent)
      const inSlot = typeof props.scene === 'string' && this.gone.has(props.scene)
      if (this.strays.has(id) || (!under && !inSlot)) deletes.push(id)
    }

    const orders: Record<string, string[]> = {}
    for (const key of this.lists) {
      const owner = key.includes(':') ? key.slice(key.indexOf(':') + 1) : null
      if (owner === null || tree.has(owner)) orders[key] = [...tree.order(key)]
    }
    const { fresh, known, gone, strays, lists, extras, ended } = this
    for (const part of [fresh, known, gone, strays, lists, extras, ended]) part.clear()
    return { upserts, deletes, orders }
  }

  private describe(object: LiveObject, isReported: PropertyFilter): NodeChange | null {
    const { id, type, parent } = object
    const entry = this.known.get(id)
    // A client drops the object together with its old parent, so it needs all of it again.
    const whole = !entry || entry.left.some((place) => this.gone.has(place))
    const props: Props = {}
    if (whole) {
      for (const key in object.props) if (isReported(object, key)) props[key] = object.props[key]!
    } else {
      for (const key of entry.keys) {
        if (key in object.props && isReported(object, key)) props[key] = object.props[key]!
      }
    }
    Object.assign(props, this.extras.get(id))
    if (!entry) return { id, type, parent, new: true, props }
    if (!whole && !entry.moved && Object.keys(props).length === 0) return null
    return { id, type, parent, props }
  }

  private drop(id: string): boolean {
    const moved = (this.known.get(id)?.left.length ?? 0) > 0
    this.known.delete(id)
    return moved
  }

  private entry(id: string): Known {
    let entry = this.known.get(id)
    if (!entry) this.known.set(id, (entry = { keys: new Set(), moved: false, left: [] }))
    return entry
  }
}

/** One object as a snapshot holds it; without `isReported` everything is reported. */
export function describeWhole(object: LiveObject, isReported: PropertyFilter | null): NodeChange {
  if (!isReported)
    return { id: object.id, type: object.type, parent: object.parent, props: object.props }
  const props: Props = {}
  for (const key in object.props) if (isReported(object, key)) props[key] = object.props[key]!
  return { id: object.id, type: object.type, parent: object.parent, props }
}
