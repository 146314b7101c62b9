// While Live records into the Arrangement, it writes there what the launched clips play. When launches and Record
// are shared, every Live does: only that of the person who pressed Record then shares it.
import { clipSpan, isPlainObject, listOf, nearlyEqual, spansOverlap } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import type { LiveFocus, LiveNode, Shadow } from '../../live/index.ts'
import { playheadAfter } from '../presence/launch-order.ts'
import { hasPressed, recordPress } from '../presence/record-press.ts'
import type { RecordPress } from '../presence/record-press.ts'
import type { CaptureScope } from '../scope.ts'

/** Live writes the last clips once the recording has ended. */
const AFTER_END_MS = 5000
/** How far the song goes until a busy Live tells that it records. */
const TOLD_LATE_BEATS = 16

interface Cut {
  up: LiveNode
  before?: Props | undefined
  recordedOver?: boolean
}

interface Deleted {
  live: LiveNode | undefined
  stays: boolean
}

export function isCopy(shadow: Shadow, clip: LiveNode, original: LiveNode): boolean {
  const pitchesIn = ({ id }: LiveNode): Set<unknown> =>
    new Set(shadow.children(id, 'note').map(({ props }) => props.pitch))
  return (
    ['kind', 'name', '_path'].every((key) => clip.props[key] === original.props[key]) &&
    pitchesIn(clip).isSubsetOf(pitchesIn(original))
  )
}

export class LaunchedCopies {
  private readonly scope: CaptureScope
  /** Live's count of the person's own presses, as last heard. */
  private presses: unknown
  private isRecording = false
  /** A collaborator pressed Record. */
  private isFollowed = false
  private endedAt = -Infinity
  /** The playhead as Live last told of it, and between which beats it had been since the recording began. */
  private song: { playhead: Props; passed: readonly number[] } | undefined
  /** The client ids of those who share the copies before this person would. */
  private sharers: string[] = []
  /** By client id: the press of Record that began this recording. */
  private readonly pressers = new Map<string, RecordPress>()

  constructor(scope: CaptureScope) {
    this.scope = scope
  }

  /** How Live stands when it is read: nobody is told that this person pressed Record before. */
  begin({ rec }: LiveFocus): void {
    this.presses = isPlainObject(rec) ? rec.n : undefined
  }

  heardFocus({ recording = false, rec, playhead }: LiveFocus): void {
    const press = isPlainObject(rec) ? rec : undefined
    if (recording && !this.isRecording) {
      this.song = undefined
      this.isFollowed = !press?.on || press.n === this.presses
      this.pressers.clear()
    }
    if (!recording && this.isRecording) this.endedAt = this.scope.ctx.clock.monotonic()
    this.isRecording = recording
    this.presses = press?.n
    if (!recording) return
    this.noteSharers()
    if (isPlainObject(playhead)) this.notePlace(playhead)
  }

  private notePlace(playhead: Props): void {
    const beats = [...this.passed(), playhead.at, ...listOf(playhead.loop)].map(Number)
    this.song = { playhead, passed: [Math.min(...beats), Math.max(...beats)] }
  }

  private passed(): readonly number[] {
    if (!this.song) return []
    const { at, bpm, t } = this.song.playhead
    // The song may have become faster since.
    const ms = 2 * (this.scope.ctx.clock.now() - Number(t))
    return [...this.song.passed, playheadAfter(Number(at), ms, Number(bpm))]
  }

  /** Where the song hasn't been, a new clip is the person's own. */
  private isElsewhere({ props }: LiveNode): boolean {
    if (!this.song) return false
    const beats = this.passed()
    const isBefore = Number(props.start) < Math.min(...beats) - TOLD_LATE_BEATS
    return isBefore || Number(props.start) > Math.max(...beats) + TOLD_LATE_BEATS
  }

  /** Whoever pressed Record and, once they have left, the first of those who still record. */
  private noteSharers(): void {
    const { clientId: own = '', peers } = this.scope.ctx.client
    this.sharers = []
    for (const peer of peers) {
      const { clientId, role, focus } = peer
      if (role === 'viewer' || !focus?.recording) continue
      if (focus.rec?.on && this.pressers.get(clientId)?.n !== focus.rec.n)
        this.pressers.set(clientId, recordPress(focus.rec.n, peer, peers))
      if (focus.rec?.on || clientId < own) this.sharers.push(clientId)
    }
  }

  /** A Live that was started again has neither counted that press nor kept the copies. */
  private hasSharer(): boolean {
    return this.scope.ctx.client.peers.some(
      (peer) =>
        // Whoever doesn't even tell that their song rests has no Live any more, and so none of the copies.
        (this.sharers.includes(peer.clientId) && peer.focus?.playing !== undefined) ||
        this.pressers
          .values()
          .some((press) => hasPressed(press, peer) && (peer.focus?.rec?.n ?? 0) >= press.n),
    )
  }

  /** What such copies have covered or cut off in this Live isn't this person's doing. `made`: the new clips. */
  keepCovered(made: readonly LiveNode[], cut: Iterable<Cut>, deleted: Iterable<Deleted>): void {
    const copies = made.filter((clip) => this.comesFromOthers(clip))
    if (copies.length === 0) return
    const isUnder = ({ type, parent, props }: LiveNode, copy: LiveNode): boolean =>
      type === 'clip' &&
      props.view === 'arrangement' &&
      parent === copy.parent &&
      spansOverlap(clipSpan({ props }), clipSpan(copy))
    const isCovered = (clip: LiveNode): boolean => copies.some((copy) => isUnder(clip, copy))
    for (const one of deleted) one.stays ||= one.live !== undefined && isCovered(one.live)
    for (const one of cut)
      if (one.before && 'length' in one.up.props)
        one.recordedOver ||= isCovered({ ...one.up, props: one.before })
    // Live keeps what lies behind a copy as a clip of its own.
    for (const { id, parent, props } of made) {
      const isCutOff = copies.some(
        (copy) => copy.parent === parent && nearlyEqual(Number(props.start), clipSpan(copy)[1]),
      )
      if (isCutOff && props._recording !== true) this.scope.ctx.unpaired.add(id)
    }
  }

  /** Takes a new clip out of Live that comes from whoever pressed Record, and mends what it has covered. */
  makesWay(clip: LiveNode): boolean {
    if (!this.comesFromOthers(clip)) return false
    const { doc, ctx } = this.scope
    this.scope.giveBack(this.scope.docIdOf(clip))
    for (const { id, props } of doc.children(ctx.ids.toDoc(clip.parent!), 'clip'))
      if (props.view === 'arrangement') this.scope.giveBack(id)
    return true
  }

  private comesFromOthers(clip: LiveNode): boolean {
    const { ctx } = this.scope
    const isTime = this.isRecording || ctx.clock.monotonic() - this.endedAt < AFTER_END_MS
    if (!this.isFollowed || !isTime || !ctx.switches.launches() || !this.hasSharer()) return false
    const { type, parent, props } = clip
    if (type !== 'clip' || props.view !== 'arrangement' || props._recording === true) return false
    if (this.isElsewhere(clip)) return false
    return ctx.shadow
      .children(parent!, 'clip')
      .some((other) => other.props.view === 'session' && isCopy(ctx.shadow, clip, other))
  }
}
