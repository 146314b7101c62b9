// When each delete reaches Live: never before what the session still wants has left the object, and never
// so that Live is without a track or a scene, or has an empty group.
import { SONG_ID } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { Findings, Removal } from './findings.ts'
import { planned } from './plan-result.ts'
import type { PlannerCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'
import { liveGroupOf, liveGroupsAround, tracksInside } from './track-tree.ts'

type Removals = Pick<Findings, 'smallDeletes' | 'structuralDeletes' | 'ungroups'>

export class Deletes {
  private readonly p: Planning
  private readonly found: Removals
  /** Live's last track and last scene, until another is made. */
  private readonly setAside: Removal[] = []
  /** The last tracks of groups, until another is dragged in. */
  private readonly afterLayout = new Set<Removal>()
  /** The Live ids of what must leave first. */
  private readonly movesOut = new Map<Removal, string[]>()
  /** The last tracks of groups that get no other, and those groups. */
  private readonly withGroup = new Map<Removal, string>()

  constructor(p: Planning, found: Removals) {
    this.p = p
    this.found = found
    for (const { ln } of [...found.smallDeletes, ...found.structuralDeletes]) p.deleting.add(ln.id)
  }

  /** Before all other commands. */
  emitFirst(): void {
    const { p, found } = this
    for (const removal of found.smallDeletes) this.emitSmall(removal)
    this.emitStructural()
    for (const { docId, ln } of found.ungroups) {
      p.emitUnless(p.removalsWait, planned(docId, { c: 'ungroup', id: ln.id }))
    }
  }

  /** After the creates. */
  emitReplaced(): void {
    for (const removal of this.setAside) {
      const { type } = removal.ln
      if (this.isSent((cmd) => cmd.c === 'create' && cmd.type === type && !('members' in cmd))) {
        this.emitUnlessLeaving(removal)
      } else this.p.result.lastWaits.add(removal.docId)
    }
  }

  /** After the moves and the track layout. */
  emitLast(): void {
    const { p } = this
    for (const removal of this.afterLayout) {
      const group = liveGroupOf(p.shadow, removal.ln.id)
      if (this.isSent((cmd) => cmd.c === 'reorder' && cmd.group === group)) this.emit(removal)
      else p.defer(removal.docId)
    }
    for (const [removal, leaving] of this.movesOut) {
      // What can't be moved goes with it, and is made again where the document has it.
      if (p.deps.pause && !leaving.every((id) => this.isMoved(id))) p.defer(removal.docId)
      else this.emit(removal)
    }
  }

  private emitSmall(removal: Removal): void {
    const { p } = this
    const { docId, ln } = removal
    if (p.underDeleted(ln)) return
    if (ln.type !== 'device' || !p.deps.pause) return this.emit(removal)
    p.result.pauseWaits.add(docId)
    if (ln.props._deleting === true || p.deps.silenced?.has(ln.id)) return
    p.emit(planned(docId, { c: 'hold', id: ln.id, on: true, why: 'delete' }))
  }

  private emitStructural(): void {
    const { p } = this
    const due: Removal[] = []
    for (const removal of this.found.structuralDeletes) {
      if (p.removalsWait && removal.ln.type !== 'scene') p.result.pauseWaits.add(removal.docId)
      else due.push(removal)
    }
    const around = ({ ln }: Removal): string[] => liveGroupsAround(p.shadow, ln.id)
    for (const type of ['track', 'scene']) {
      const ofType = due.filter(({ ln }) => ln.type === type)
      const last = ofType.at(-1)
      if (!last || ofType.length < (p.shadow.orders.get(`${type}s`)?.length ?? 0)) continue
      const outermost = around(last).findLast((group) => p.deleting.has(group))
      this.setAside.push(ofType.find(({ ln }) => ln.id === outermost) ?? last)
    }

    const rest = due
      .filter((removal) => !this.setAside.includes(removal))
      .sort((a, b) => around(a).length - around(b).length)
    this.findLastOfGroups(
      rest.filter((removal) => !around(removal).some((id) => p.deleting.has(id))),
    )
    for (const removal of rest) {
      if (this.afterLayout.has(removal)) continue
      if (this.setAside.some(({ ln }) => around(removal).includes(ln.id))) p.defer(removal.docId)
      else this.emitUnlessLeaving(removal)
    }
  }

  private findLastOfGroups(removals: readonly Removal[]): void {
    const { p } = this
    const tracks = p.shadow.orders.get('tracks') ?? []
    for (const [group, inGroup] of Map.groupBy(removals, ({ ln }) =>
      liveGroupOf(p.shadow, ln.id),
    )) {
      if (group === null) continue
      if (inGroup.length < tracks.filter((id) => liveGroupOf(p.shadow, id) === group).length)
        continue
      const last = inGroup.at(-1)!
      const docGroup = p.ids.toDoc(group)
      if (this.getsTrack(docGroup)) this.afterLayout.add(last)
      else if (p.doc.has(docGroup)) {
        this.withGroup.set(last, group)
        p.deleting.add(group)
      }
    }
  }

  /** Whether the document has a track in the group, at any depth: Live can't make an empty group. */
  private getsTrack(group: string): boolean {
    return this.p.tree.some(
      ([{ id, props }, around]) =>
        around === group && (props.kind !== 'group' || this.getsTrack(id)),
    )
  }

  private emitUnlessLeaving(removal: Removal): void {
    const leaving = this.leaving(removal)
    if (leaving.length > 0) this.movesOut.set(removal, leaving)
    else this.emit(removal)
  }

  /** What the document has put elsewhere, of all that would go with this delete. */
  private leaving(removal: Removal): string[] {
    const { p } = this
    const { ln } = removal
    if (ln.type === 'scene') return this.leavingScene(ln)
    const top = this.withGroup.get(removal) ?? ln.id
    const inside = p.shadow.prop(top, 'kind') === 'group' ? tracksInside(p.shadow, top) : []
    return [top, ...inside]
      .flatMap((track) => p.shadow.children(track))
      .filter(({ id, type, parent, props }) => {
        const moves = type === 'clip' && (props.view === 'session' || p.deps.clipTracks)
        const target = p.ids.toLive(p.docOf(id)?.parent ?? null)
        if (!moves && type !== 'device') return false
        return target !== null && target !== parent && !p.deleting.has(target)
      })
      .map(({ id }) => id)
  }

  private leavingScene(scene: LiveNode): string[] {
    const { p } = this
    return p.shadow
      .children(SONG_ID, 'track')
      .flatMap((track) => p.shadow.children(track.id, 'clip'))
      .filter(({ id, props }) => {
        const target = props.scene === scene.id ? textProp(p.docOf(id), 'scene') : undefined
        return target !== undefined && p.inLive(target) && !p.deleting.has(p.ids.toLive(target))
      })
      .map(({ id }) => id)
  }

  private isMoved(id: string): boolean {
    return this.isSent(
      (cmd) => (cmd.c === 'move' || (cmd.c === 'set' && 'scene' in cmd.props)) && cmd.id === id,
    )
  }

  private isSent(fits: (cmd: PlannerCommand) => boolean): boolean {
    return this.p.result.commands.some(({ cmd }) => fits(cmd))
  }

  private emit(removal: Removal): void {
    const { p } = this
    const group = this.withGroup.get(removal)
    if (group !== undefined) {
      p.emit(planned(p.ids.toDoc(group), { c: 'delete', id: group }))
      p.result.emptied.add(p.ids.toDoc(group))
    }
    p.emit(planned(removal.docId, { c: 'delete', id: removal.ln.id }))
  }
}
