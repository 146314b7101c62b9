// What somebody does to clips and automation in time is one gesture, such as inserted time: when somebody else's edit
// crosses it, all of it is refused. Until their Live shows that, what they do builds on it: automation that moves with
// the clips, a cut in one that is about to go. So what follows on the same tracks is refused too.
import type { Doc, DocOp } from '@vantoro/core'
import { CONTENTS, IN_LIVE_MS, PLACE, POINTS, SETTINGS } from './edit-leases.ts'
import type { EditLeases, Editor, GestureHolder } from './edit-leases.ts'
import { isNewClip, sets, tracksOf } from './gesture.ts'
import type { Gesture } from './gesture.ts'
import {
  bringsNewNotes,
  clipsDrawnApart,
  newSounds,
  notesBeside,
  recordsLaunched,
} from './new-music.ts'

/** Automation that moves with clips is sent a moment after them, and so is the rest of what is too much for one batch. */
const FOLLOWS_MS = 250

export const nobody: GestureHolder = () => null

/** The first automation of a track, or of a clip that doesn't come with the gesture. */
const isFirstDrawn = (op: DocOp, doc: Doc): boolean =>
  op.op === 'create' && (op.type === 'lane' || (op.type === 'envelope' && doc.has(op.parent)))

interface Refusal {
  /** Who kept them from it. */
  holder: string
  at: number
  tracks: ReadonlySet<string>
  /** The clips that are as long as before: whoever deletes one of them now means a piece of it. */
  uncut: ReadonlySet<string>
  /** Inserted and deleted time moves several clips, on any track. */
  movesTime: boolean
  /** It was refused as the rest of another one. */
  isRest: boolean
}

export class RefusedGestures {
  private readonly leases: EditLeases
  /** By client id: the latest. */
  private readonly refusals = new Map<string, Refusal>()

  constructor(leases: EditLeases) {
    this.leases = leases
  }

  /** Music that exists nowhere else is taken in any case. */
  holderOf(peer: Editor, gesture: Gesture, now: number): GestureHolder {
    const { leases } = this
    const { ops, doc, moved, movesTime } = gesture
    const last = this.lastOf(peer, now)
    const parts = ops.filter(
      (op) =>
        gesture.includes(op) ||
        (op.op === 'delete' && (last?.uncut.has(op.id) || leases.hasCovered(peer, op, now))),
    )
    const earlier = last && this.continuedBy(last, parts, gesture)
    // What somebody draws keeps nobody from moving clips: the automation there follows a moment later.
    const crossed = moved.length > 0 ? parts.filter(({ op }) => op !== 'splice') : parts
    const holder = earlier ?? this.crossedBy(peer, crossed, gesture, now)
    if (holder === null || bringsNewNotes(gesture, (clip) => leases.formerContents(clip)))
      return (op) => {
        // Where its clips are taken though others have moved them, its automation lies under those.
        if (op.op === 'splice' && moved.length > 0)
          return holder === null ? leases.holderOf(peer, op, POINTS, now) : null
        if (movesTime) return null
        // What a new clip covers may lie elsewhere by now: its person's app cuts what is there.
        const cut = holder === null ? undefined : gesture.roomFor(op)
        return cut ? (earlier ?? leases.holderOf(peer, cut, PLACE, now)) : null
      }
    const sounds = newSounds(gesture)
    const drawn = clipsDrawnApart(
      gesture,
      last?.tracks ?? new Set(),
      leases.changedByOthers(peer),
      (clip) => leases.isRenamed(peer, clip, now),
    )
    const written = notesBeside(gesture)
    const isTaken = (op: DocOp): boolean =>
      sounds.has(op.id) || isFirstDrawn(op, doc) || drawn.has(op) || written.has(op)
    const holderOf: GestureHolder = (op) => (isTaken(op) ? null : holder)
    // The automation of moved time and of copies is still to come. Whoever only goes on editing isn't refused again and again.
    const hasMore = movesTime || gesture.copies
    if (earlier !== null && (!hasMore || last?.isRest)) return holderOf
    // A later gesture must not count as the rest of one that was taken whole.
    if (ops.every(isTaken)) return holderOf

    const refused = ops.filter((op) => !drawn.has(op))
    this.refusals.set(peer.clientId, {
      holder,
      at: now,
      tracks: tracksOf(refused, doc),
      uncut: new Set(refused.filter((op) => sets(op, 'length')).map(({ id }) => id)),
      movesTime,
      isRest: earlier !== null,
    })
    return holderOf
  }

  /** Null once their Live shows that it was refused. */
  private lastOf({ clientId, roundTripMs }: Editor, now: number): Refusal | null {
    const refusal = this.refusals.get(clientId)
    const shownMs = Math.max(FOLLOWS_MS, roundTripMs + IN_LIVE_MS)
    if (refusal && refusal.at + shownMs > now) return refusal
    this.refusals.delete(clientId)
    return null
  }

  /** Who refused the gesture that this one continues. */
  private continuedBy(refusal: Refusal, parts: readonly DocOp[], { doc }: Gesture): string | null {
    const continues = (op: DocOp): boolean => {
      // Only what somebody draws elsewhere meanwhile has nothing to do with it.
      if (refusal.movesTime && !isNewClip(op)) return true
      const tracks = tracksOf([op], doc)
      return tracks.size === 0 || !tracks.isDisjointFrom(refusal.tracks)
    }
    return parts.some(continues) ? refusal.holder : null
  }

  /** Whose edit crossed the gesture on one of its clips or lanes. */
  private crossedBy(
    peer: Editor,
    parts: readonly DocOp[],
    gesture: Gesture,
    now: number,
  ): string | null {
    const { leases } = this
    let isJam: boolean | undefined
    for (const op of parts) {
      const keys = [op.op === 'splice' ? POINTS : sets(op, 'tempo') ? 'tempo' : PLACE]
      if (gesture.losesNotes(op) || gesture.cutsForNothing(op)) keys.push(CONTENTS)
      if (gesture.replaces(op)) keys.push(SETTINGS)
      for (const key of keys) {
        const holder = leases.holderOf(peer, op, key, now)
        if (holder === null) continue
        if (key !== CONTENTS || !sets(op, 'length') || !gesture.doc.has(op.id)) return holder
        // A jam may cut a clip in which only notes have changed: that lies where its person saw it, and keeps them.
        isJam ??= recordsLaunched(gesture, (clip) => leases.formerContents(clip))
        if (!isJam) return holder
      }
    }
    return null
  }
}
