// The objects of the open Set with their links and the order of siblings. Every change passes through
// here and is reported, so that the reporter and the undo history miss none.
import type { Json } from '@vantoro/core'
import type { Change, Inside, Lane, LiveObject, ObjectType } from './objects.ts'

const NONE: readonly string[] = []

export class Tree {
  private readonly objects = new Map<string, LiveObject>()
  private readonly kids = new Map<string, Set<string>>()
  private readonly lists = new Map<string, string[]>()
  private readonly lanes = new Map<string, Map<string, Lane>>()
  private readonly report: (change: Change) => void

  constructor(report: (change: Change) => void) {
    this.report = report
  }

  get(id: string): LiveObject | undefined {
    return this.objects.get(id)
  }

  has(id: string): boolean {
    return this.objects.has(id)
  }

  get size(): number {
    return this.objects.size
  }

  all(): IterableIterator<LiveObject> {
    return this.objects.values()
  }

  children(parent: string, type?: ObjectType): LiveObject[] {
    const found: LiveObject[] = []
    for (const id of this.kids.get(parent) ?? NONE) {
      const child = this.objects.get(id)!
      if (type === undefined || child.type === type) found.push(child)
    }
    return found
  }

  /** The ids of "tracks", "returns", "scenes", "devices:<parent>" or "takes:<track>" as Live shows them. */
  order(key: string): readonly string[] {
    return this.lists.get(key) ?? NONE
  }

  orders(): Record<string, string[]> {
    return Object.fromEntries(this.lists)
  }

  add(object: LiveObject): LiveObject {
    if (this.objects.has(object.id)) throw new Error(`${object.id} is in the Set already`)
    this.objects.set(object.id, object)
    if (object.parent !== null) this.link(object.parent, object.id)
    this.report({ what: 'added', object })
    return object
  }

  /**
   * Takes an object out with everything under it. What names the objects goes before them, so that
   * the same steps backwards find them in place again.
   */
  remove(id: string): void {
    const object = this.objects.get(id)
    if (!object) return
    for (const key of [`devices:${id}`, `takes:${id}`])
      if (this.lists.has(key)) this.arrange(key, null)
    for (const lane of this.lanesOf(id)) this.dropLane(lane)
    const children = Array.from(this.kids.get(id) ?? NONE)
    // Clips name the take lane that they lie in, and their envelopes the track's devices: an Undo brings those first.
    for (const child of children) if (this.objects.get(child)?.type === 'clip') this.remove(child)
    for (const child of children) this.remove(child)
    this.kids.delete(id)
    if (object.parent !== null) this.kids.get(object.parent)?.delete(id)
    this.objects.delete(id)
    this.report({ what: 'removed', object })
  }

  /** An absent value takes the property away. */
  set(object: LiveObject, key: string, value: Json | undefined): void {
    const before = object.props[key]
    if (value === undefined) {
      if (!(key in object.props)) return
      delete object.props[key]
    } else object.props[key] = value
    this.report({ what: 'set', object, key, before, after: value })
  }

  move(object: LiveObject, parent: string | null): void {
    const before = object.parent
    if (before === parent) return
    if (before !== null) this.kids.get(before)?.delete(object.id)
    object.parent = parent
    if (parent !== null) this.link(parent, object.id)
    this.report({ what: 'moved', object, before, after: parent })
  }

  /** Null takes the list away. */
  arrange(key: string, list: readonly string[] | null): void {
    const before = this.lists.get(key) ?? []
    const after = list === null ? [] : [...list]
    if (list === null) this.lists.delete(key)
    else this.lists.set(key, after)
    if (before.length === after.length && before.every((id, i) => id === after[i])) return
    this.report({ what: 'ordered', key, before, after })
  }

  fill(object: LiveObject, inside: Inside | undefined): void {
    const before = object.inside
    if (inside === undefined) delete object.inside
    else object.inside = inside
    this.report({ what: 'inside', object, before, after: inside })
  }

  lane(parent: string, target: string): Lane | undefined {
    return this.lanes.get(parent)?.get(target)
  }

  lanesOf(parent: string): Lane[] {
    return Array.from(this.lanes.get(parent)?.values() ?? [])
  }

  allLanes(): Lane[] {
    return Array.from(this.lanes.values(), (lanes) => Array.from(lanes.values())).flat()
  }

  putLane(lane: Lane): void {
    let lanes = this.lanes.get(lane.parent)
    if (!lanes) this.lanes.set(lane.parent, (lanes = new Map()))
    const before = lanes.get(lane.target) ?? null
    lanes.set(lane.target, lane)
    this.report({ what: 'lane', before, after: lane })
  }

  dropLane(lane: Lane): void {
    const lanes = this.lanes.get(lane.parent)
    if (!lanes?.delete(lane.target)) return
    if (lanes.size === 0) this.lanes.delete(lane.parent)
    this.report({ what: 'lane', before: lane, after: null })
  }

  private link(parent: string, id: string): void {
    const set = this.kids.get(parent)
    if (set) set.add(id)
    else this.kids.set(parent, new Set([id]))
  }
}
