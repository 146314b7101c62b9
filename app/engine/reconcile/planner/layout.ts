// The fewest drags that give Live's tracks the document's groups and order.
import { outOfOrder } from './list-order.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'
import { TrackList } from './track-list.ts'
import { liveGroupsAround } from './track-tree.ts'

/** A track that Live has, and the group that it should be in; both by their Live ids. */
interface Wanted {
  id: string
  group: string | null
}

export const layoutCommands = (p: Planning): PlannedCommand[] => new Layout(p).plan()

class Layout {
  private readonly p: Planning
  private readonly list: TrackList
  /** In the wanted order, without those whose group Live hasn't got. */
  private readonly wanted: Wanted[] = []
  private readonly drags: PlannedCommand[] = []

  constructor(p: Planning) {
    this.p = p
    const stays = (id: string): boolean => !p.deleting.has(id) && !p.gone.has(id)
    this.list = new TrackList(
      (p.shadow.orders.get('tracks') ?? [])
        .filter(stays)
        .map((id) => [id, liveGroupsAround(p.shadow, id).find(stays) ?? null]),
    )
    for (const [track, docGroup] of p.tree) {
      const [id, group] = [p.ids.toLive(track.id), p.ids.toLive(docGroup)]
      const isSettled = this.list.has(id) && (group === null || this.list.has(group))
      if (isSettled && !p.hasFailed(track)) this.wanted.push({ id, group })
    }
  }

  plan(): PlannedCommand[] {
    if (this.regroup()) this.orderGroups()
    return this.drags
  }

  /**
   * Live deletes a group when its last track leaves, so that drag waits until the others have brought
   * the group its new tracks. False when a group had to go: the rest is planned on Live's answer.
   */
  private regroup(): boolean {
    const { list } = this
    let strays = this.wanted.filter(({ id, group }) => list.groupOf(id) !== group)
    for (let before = Infinity; strays.length < before;) {
      before = strays.length
      strays = strays.filter((track) => list.isAlone(track.id) || !this.join(track))
    }
    for (const track of strays) {
      const emptied = list.emptiedWithout(track.id)
      const waits = emptied.some((group) => this.expectsTrack(group))
      if (!waits && !this.join(track)) continue
      this.p.defer(this.p.ids.toDoc(track.id))
      if (waits) continue
      for (const group of emptied) this.remakeLater(this.p.ids.toDoc(group))
      return false
    }
    return true
  }

  /** Whether the document puts a track into the group that Live is yet to make. */
  private expectsTrack(group: string): boolean {
    const { p } = this
    const id = p.ids.toDoc(group)
    return p.tracks.some((dn) => dn.props.group === id && !p.inLive(dn.id) && !p.hasFailed(dn))
  }

  private remakeLater(group: string): void {
    const { p } = this
    if (!p.tracks.some(({ props }) => props.group === group)) return
    p.defer(group)
    for (const { id } of p.doc.children(group, 'device')) p.defer(id)
  }

  private join(track: Wanted): boolean {
    const { list, wanted } = this
    const { id, group } = track
    if (group !== null && list.isInside(group, id)) return false
    const next = wanted
      .slice(wanted.indexOf(track) + 1)
      .find((other) => other.group === group && list.groupOf(other.id) === group)
    return this.drag(id, next?.id ?? list.after(group), group)
  }

  private orderGroups(): void {
    const { list } = this
    const seated = this.wanted.filter(({ id, group }) => list.groupOf(id) === group)
    for (const [group, members] of Map.groupBy(seated, (track) => track.group)) {
      const ids = members.map(({ id }) => id)
      const movers = outOfOrder(list.flat, ids, (id) => list.blockOf(id).length)
      for (let rank = ids.length - 1; rank >= 0; rank--) {
        if (movers.has(ids[rank]!)) this.drag(ids[rank]!, ids[rank + 1] ?? list.after(group), group)
      }
    }
  }

  private drag(id: string, before: string | null, group: string | null): boolean {
    if (!this.list.drag(id, before, group)) return false
    this.drags.push(planned(this.p.ids.toDoc(id), { c: 'reorder', id, before, group }))
    return true
  }
}
