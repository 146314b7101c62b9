// Somebody draws or records a clip over others that somebody else has just changed. The session takes the new clip and
// refuses its cuts, which were meant for what lay there before: it cuts what lies there now. Music that has only come there
// since isn't cut unheard: those are two clips at one place.
import {
  clipSpan,
  copyOps,
  cutOps,
  deriveId,
  isArrangementClip,
  laneOf,
  partsBeside,
  spansOverlap,
  zeroOf,
} from '@vantoro/core'
import type { Clock, DocChange, DocNode, DocOp, SetOp, SyncChange } from '@vantoro/core'
import { SAME_BEAT, isPlayedOn } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { liveOf } from '../lookups.ts'
import type { CrossedTime } from './crossed-time.ts'
import type { CutEdits } from './cut-edits.ts'

const LOOK_MS = 50
const ANSWERED_MS = 1000

const setsLength = (op: DocOp): op is SetOp => op.op === 'set' && 'length' in op.props

/** Where the new clip began in what the other one plays, or null if it covered all of that. */
function coveredFrom(op: DocOp, { props }: DocNode, length: number): number | null {
  if (op.op !== 'set') return null
  const marker = Number(op.props.startMarker ?? props.startMarker)
  return 'start' in op.props ? marker - length : marker + Number(op.props.length)
}

/** Whether the new clip lies on nothing else of it. */
function isKnown(clip: DocNode, from: number | null, over: DocNode): boolean {
  if (from === null) return true
  const [[start, end], [first, last]] = [clipSpan(clip), clipSpan(over)]
  const zero = zeroOf(clip)
  return (
    Math.max(start, first) - zero > from - SAME_BEAT &&
    Math.min(end, last) - zero < from + last - first + SAME_BEAT
  )
}

export class RefusedCuts {
  private readonly ctx: Pick<SyncContext, 'client' | 'ids' | 'shadow'>
  private readonly clock: Clock
  private readonly edits: Pick<CutEdits, 'isCut' | 'cuts' | 'piecesOf' | 'submitFor'>
  private readonly time: Pick<CrossedTime, 'isFollowing'>
  /** By new clip or take: those that it was to cut, with where it began in each. */
  private readonly under = new Map<string, Map<string, number | null>>()
  /** By new clip: what Live has cut off behind it, which the session may have taken. Undo knows that piece. */
  private readonly behind = new Map<string, string>()

  constructor(
    ctx: RefusedCuts['ctx'],
    clock: Clock,
    edits: RefusedCuts['edits'],
    time: RefusedCuts['time'],
  ) {
    this.ctx = ctx
    this.clock = clock
    this.edits = edits
    this.time = time
  }

  /** Gives those of the refused operations that the session will take a moment later. */
  noteRefused(refused: readonly DocOp[], ops: readonly DocOp[]): ReadonlySet<DocOp> {
    const { doc } = this.ctx.client
    const cut = refused.filter(
      (op) => (op.op === 'delete' || setsLength(op)) && isArrangementClip(doc.get(op.id)),
    )
    const later = new Set<DocOp>()
    // New clips, and takes that have ended.
    const taken = cut.length > 0 ? new Set(ops).difference(new Set(refused)) : []
    for (const op of taken) {
      if (op.op !== 'create' && !setsLength(op)) continue
      const over = doc.get(op.id)
      if (!isArrangementClip(over)) continue
      const { id, parent } = over
      const onTrack = cut.filter((one) => doc.get(one.id)?.parent === parent)
      if (onTrack.length === 0) continue
      const [, end] = clipSpan(over)
      const behind = ops.find(
        (op) => op.op === 'create' && op.parent === parent && op.props.start === end,
      )
      if (behind) this.behind.set(id, behind.id)
      const under = this.under.get(id) ?? new Map<string, number | null>()
      this.under.set(id, under)
      for (const one of onTrack) {
        const from = coveredFrom(one, doc.get(one.id)!, Number(op.props.length))
        for (const part of [one.id, ...this.edits.piecesOf(one.id)]) under.set(part, from)
      }
      this.cutSoon(id)
      for (const one of refused) if (one.op === 'create' || onTrack.includes(one)) later.add(one)
    }
    return later
  }

  /** Others have changed what it was to cut. Gives whether it cuts what lies there now. */
  noteRejected(ops: readonly DocOp[]): boolean {
    const cut = [...this.under].filter(([, under]) => ops.some(({ id }) => under.has(id)))
    for (const [id] of cut) this.cutSoon(id)
    return cut.length > 0
  }

  onDocChange(event: SyncChange): void {
    const { changes } = event
    if (event.origin === 'local' && event.kind === 'edit') this.noteDrawn(changes)
    if (this.under.size === 0) return
    if (event.origin === 'remote') this.keepGrowing(event.committed)
    for (const change of changes)
      if (change.kind === 'set' && change.key === 'length' && this.under.has(change.id))
        this.cutSoon(change.id)
  }

  /** Whoever goes on playing a part while this person records over it has another take at the same place. */
  private keepGrowing(committed: readonly DocChange[]): void {
    const { confirmedDoc } = this.ctx.client
    for (const change of committed) {
      if (change.kind !== 'set' || change.key !== 'length') continue
      const was = { ...confirmedDoc.get(change.id)?.props, length: change.prev ?? null }
      if (!isPlayedOn(confirmedDoc, change.id, was)) continue
      for (const [id, under] of this.under) if (this.isRecording(id)) under.delete(change.id)
    }
  }

  private isRecording(id: string): boolean {
    return liveOf(this.ctx, id)?.props._recording === true
  }

  /** Live cut what it showed: pieces that it is yet to get lie under the new clip uncut. */
  private noteDrawn(changes: readonly DocChange[]): void {
    const cuts = this.edits.cuts()
    if (cuts.length === 0) return
    for (const change of changes) {
      const live = change.kind === 'create' && liveOf(this.ctx, change.node.id)
      if (!live || !isArrangementClip(change.node)) continue
      const { id } = change.node
      const under = cuts.map(({ clip, piece }): [string, number] => {
        const shown = liveOf(this.ctx, piece.id) ?? liveOf(this.ctx, clip.id)
        // What is gone from Live may have lain elsewhere there than in the session, as the new clip does.
        const { props } = shown ? live : change.node
        return [piece.id, Number(props.start) - zeroOf(shown ?? clip)]
      })
      this.under.set(id, new Map(under))
      this.cutSoon(id)
    }
  }

  private cutSoon(id: string, ms = LOOK_MS): void {
    this.clock.after(ms, () => this.cut(id))
  }

  private cut(id: string): void {
    const { client } = this.ctx
    // A take covers more until it ends.
    if (this.isRecording(id)) return
    // The new clip itself may have to follow time that others have moved. Offline, the merge sees to all of it.
    const isOnline = client.status === 'synced'
    // Or the session may still refuse it, and what it has covered would be gone all the same.
    const isSent = client.doc.has(id) && !client.confirmedDoc.has(id)
    if (isOnline && (isSent || this.time.isFollowing(id))) return this.cutSoon(id)
    const ops = [...(this.under.get(id) ?? [])].flatMap(([other, from]): DocOp[] => {
      const [clip, over] = [client.doc.get(other), client.doc.get(id)]
      if (!isArrangementClip(clip) || !isArrangementClip(over)) return []
      const isUnder =
        clip.parent === over.parent &&
        laneOf(clip) === laneOf(over) &&
        spansOverlap(clipSpan(clip), clipSpan(over))
      const piece = this.behind.get(id) ?? deriveId(other, 'behind', id)
      if (!isUnder) return []
      // Its place is taken then, and what the new one leaves free of it goes on playing.
      if (!isKnown(clip, from, over))
        return partsBeside(clip, [over]).flatMap((part) => {
          const copy = deriveId(other, 'beside', `${id} ${Number(part.start)}`)
          return client.doc.has(copy) ? [] : copyOps(client.doc, clip, copy, part)
        })
      const ops = cutOps(client.doc, clip, over, piece)
      // One that is covered whole isn't deleted unseen. But of a clip that others have cut, all was in sight.
      return ops.length === 0 && this.edits.isCut(other) ? [{ op: 'delete', id: other }] : ops
    })
    this.edits.submitFor(id, ops)
    // The session refuses it if somebody has changed the clips in that instant.
    if (isOnline && ops.length > 0) this.cutSoon(id, ANSWERED_MS)
    else {
      this.under.delete(id)
      this.behind.delete(id)
    }
  }
}
