// What was arranged in the last second: somebody may not have heard of it yet, and move time without it.
import { isArrangementClip } from '@vantoro/core'
import type { BatchRecord, Clock, DocChange } from '@vantoro/core'
import { SAME_BEAT, asDrag, changedTime, draggedClips, tracksIn } from '../../context/index.ts'
import type { ChangedTime, DraggedClip, SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import type { SongPlaces } from './song-places.ts'

/** Until everybody's app has a new clip. */
const ARRIVES_MS = 1000
/** What comes so soon after another one is sent with it. */
const TOGETHER_MS = 15

type Context = Pick<SyncContext, 'client' | 'ids' | 'shadow'>

export class JustArranged {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly places: SongPlaces
  /** New clips, with who made them. */
  private readonly made = new Map<string, { author: string; at: number }>()
  private readonly dragged = new Set<string>()
  /** How others have moved time. */
  private readonly times = new Set<ChangedTime>()

  constructor(ctx: Context, clock: Clock, places: SongPlaces) {
    this.ctx = ctx
    this.clock = clock
    this.places = places
  }

  noteMade(changes: readonly DocChange[], author = ''): void {
    const made = changes.flatMap((change) =>
      change.kind === 'create' && isArrangementClip(change.node) ? change.node.id : [],
    )
    if (made.length === 0) return
    const at = this.clock.monotonic()
    for (const id of made) this.made.set(id, { author, at })
    this.clock.after(ARRIVES_MS, () => made.forEach((id) => this.made.delete(id)))
  }

  /** Gives the clips and locators that were dragged. */
  noteDragged(changes: readonly DocChange[]): string[] {
    const locators = changes.flatMap((change) =>
      change.kind === 'set' && change.key === 'time' ? change.id : [],
    )
    const clips = draggedClips(changes, this.ctx.client.doc)
    const dragged = [...locators, ...clips.map(({ id }) => id)]
    for (const id of dragged) this.dragged.add(id)
    if (dragged.length > 0)
      this.clock.after(ARRIVES_MS, () => dragged.forEach((id) => this.dragged.delete(id)))
    return dragged
  }

  /** Gives how others have moved time, or dragged clips. What they hadn't heard of may have stayed behind. */
  noteTimeMoved(committed: readonly DocChange[], batch: BatchRecord): ChangedTime | null {
    const { confirmedDoc } = this.ctx.client
    const unheard = [...this.madeUnheardBy(batch), ...this.draggedApart()]
    const moved = changedTime(committed, confirmedDoc, unheard)
    if (moved) {
      this.times.add(moved)
      this.clock.after(ARRIVES_MS, () => this.times.delete(moved))
      return moved
    }
    const times = [...this.times, this.places.latest]
    // Some clips only follow time that had crossed them.
    const follows = ({ from, by }: DraggedClip): boolean =>
      times.some((time) => Math.abs((time?.placeOf(from) ?? NaN) - from - by) < SAME_BEAT)
    return asDrag(draggedClips(committed, confirmedDoc).filter((one) => !follows(one)))
  }

  /** Whoever changes a new clip of somebody else's has seen what came with it or before. */
  private madeUnheardBy({ from, ops }: BatchRecord): string[] {
    const changed = new Set(ops.map(({ id }) => id))
    const theirs = [...this.made].filter(([, { author }]) => author !== from)
    const seen = theirs.findLast(([id]) => changed.has(id))?.[1].at ?? -Infinity
    return theirs.flatMap(([id, { at }]) => (at > seen + TOGETHER_MS ? id : []))
  }

  /** Not with time that the person has moved. */
  private draggedApart(): string[] {
    const { latest } = this.places
    const moved = new Set(latest?.drags ? [] : latest?.ids)
    return [...this.dragged].filter((id) => !moved.has(id))
  }

  /** What the person may not have seen as they moved time. */
  unseen(): string[] {
    const hidden = [...this.made.keys()].filter((id) => !liveOf(this.ctx, id))
    return [...hidden, ...this.draggedApart()]
  }

  /** The tracks on which time moved, and those with new clips that are yet to follow it, such as a copied one. */
  tracksBehind(time: ChangedTime): Set<string | null> {
    const { doc } = this.ctx.client
    const made = [...this.made.keys()].flatMap((id) => doc.get(id)?.parent ?? [])
    return tracksIn(time, doc).union(new Set(made))
  }
}
