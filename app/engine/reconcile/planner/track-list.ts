// Live's flat list of tracks while drags are planned: each drag sees what those before it did.
import { groupsAround } from './track-tree.ts'

export class TrackList {
  flat: readonly string[]
  private readonly groups: Map<string, string | null>

  /** In Live's order, each with its group. */
  constructor(tracks: Iterable<[id: string, group: string | null]>) {
    this.groups = new Map(tracks)
    this.flat = [...this.groups.keys()]
  }

  has(id: string): boolean {
    return this.groups.has(id)
  }

  readonly groupOf = (id: string): string | null => this.groups.get(id) ?? null

  isInside(id: string, group: string): boolean {
    return groupsAround(id, this.groupOf).includes(group)
  }

  /** The track is the only one directly in its group. */
  isAlone(id: string): boolean {
    const group = this.groupOf(id)
    return (
      group !== null && !this.flat.some((other) => other !== id && this.groupOf(other) === group)
    )
  }

  /** The groups that hold nothing else than this track. */
  emptiedWithout(id: string): string[] {
    const groups = groupsAround(id, this.groupOf)
    const shared = [id, ...groups].findIndex((inner) => !this.isAlone(inner))
    return groups.slice(0, shared)
  }

  /** The track and all that it holds. */
  blockOf(id: string): string[] {
    const start = this.flat.indexOf(id)
    let end = start + 1
    while (end < this.flat.length && this.isInside(this.flat[end]!, id)) end++
    return this.flat.slice(start, end)
  }

  /** The first track after the group's block; null at the end of the list. */
  after(group: string | null): string | null {
    if (group === null) return null
    return this.flat[this.flat.indexOf(group) + this.blockOf(group).length] ?? null
  }

  /** Moves the track's block; false, and nothing changes, when the result would be no proper nesting. */
  drag(id: string, before: string | null, group: string | null): boolean {
    if ((before !== null && !this.has(before)) || (group !== null && !this.has(group))) return false
    const block = this.blockOf(id)
    const at = before === null ? this.flat.length : this.flat.indexOf(before)
    const stays = (other: string): boolean => !block.includes(other)
    const flat = [
      ...this.flat.slice(0, at).filter(stays),
      ...block,
      ...this.flat.slice(at).filter(stays),
    ]
    if (!layoutValid(flat, (other) => (other === id ? group : this.groupOf(other)))) return false
    this.flat = flat
    this.groups.set(id, group)
    return true
  }
}

/** Whether every track stands in the run that follows its group. */
function layoutValid(flat: readonly string[], groupOf: (id: string) => string | null): boolean {
  const open: string[] = []
  for (const id of flat) {
    const group = groupOf(id)
    while (open.length > 0 && open.at(-1) !== group) open.pop()
    if (group !== null && open.length === 0) return false
    open.push(id)
  }
  return true
}
