// Automation belongs to the clip under which it is drawn. While Live is yet to move clips as others have, that goes to where
// the session has the clip.
import { clipSpan, isArrangementClip, laneOf, zeroOf } from '@vantoro/core'
import type { Clock, DocNode } from '@vantoro/core'
import type { OwnTime, SyncContext } from '../../context/index.ts'
import type { LiveSight } from './live-sight.ts'

const LOOK_MS = 50
/** Some clips follow only once another one has left their place. */
const FOLLOWS_MS = 5000
/** Until Live has told of what was drawn. */
const TOLD_MS = 2000

interface Behind {
  track: string
  ids: readonly string[]
  /** The track's clips, as Live last had them before all had followed. */
  clips: readonly DocNode[]
  readAt: number
  followedAt: number
}

export class ShownClips {
  private readonly ctx: Pick<SyncContext, 'client' | 'ids' | 'shadow'>
  private readonly clock: Clock
  private readonly sight: Pick<LiveSight, 'isBehind'>
  /** The earliest first. */
  private readonly behind = new Set<Behind>()

  constructor(
    ctx: Pick<SyncContext, 'client' | 'ids' | 'shadow'>,
    clock: Clock,
    sight: Pick<LiveSight, 'isBehind'>,
  ) {
    this.ctx = ctx
    this.clock = clock
    this.sight = sight
  }

  /** Others have moved these clips of the track. */
  noteMoved(track: string, ids: readonly string[]): void {
    const { clock, behind } = this
    const one: Behind = { track, ids, clips: [], readAt: 0, followedAt: Infinity }
    behind.add(one)
    const until = clock.monotonic() + FOLLOWS_MS
    const look = (): void => {
      if (clock.monotonic() < until) this.noteFollowed(one, clock.monotonic())
      else one.followedAt = Math.min(one.followedAt, until)
      if (one.followedAt < Infinity) return void clock.after(TOLD_MS, () => behind.delete(one))
      one.clips = this.clipsOn(track)
      one.readAt = clock.monotonic()
      clock.after(LOOK_MS, look)
    }
    look()
  }

  /** Live has just answered what it got at that time. */
  noteShown(beganAt: number): void {
    for (const one of this.behind) this.noteFollowed(one, beganAt)
  }

  private noteFollowed(one: Behind, at: number): void {
    if (one.followedAt === Infinity && !one.ids.some((id) => this.sight.isBehind(id)))
      one.followedAt = at
  }

  /** Where the session has what lay at that beat under a clip in Live then, if others have just moved clips there. */
  placeOf(
    track: string | null,
    beat: number,
    at: number,
    since: OwnTime | null,
  ): number | undefined {
    const { client, ids } = this.ctx
    const behind = [...this.behind].filter((one) => one.track === track)
    if (track === null || behind.length === 0) return undefined
    const isUnder = (clip: DocNode, place: number): boolean => {
      const [start, end] = clipSpan(clip)
      return laneOf(clip) === '' && start <= place && place < end
    }
    // Until all have followed, the person may have moved others as well.
    const then = behind.find(({ followedAt }) => at <= followedAt && followedAt < Infinity)
    const clips = then?.clips ?? this.clipsOn(track)
    const haveMoved = since !== null && (!then || then.readAt >= since.at)
    const there = haveMoved ? since.live.placeOf(beat) : beat
    if (there === null) return undefined
    const clip = clips.find((one) => isUnder(one, there))
    const now = client.doc.get(ids.toDoc(clip?.id ?? ''))
    // What the person has just cut may be refused.
    if (!clip || now?.parent !== track || !client.confirmedDoc.has(now.id)) return undefined
    // Whoever slides what a clip plays leaves the automation.
    const by = now.props.start === clip.props.start ? 0 : zeroOf(now) - zeroOf(clip)
    const place = there + by
    if (!isUnder(now, place)) return undefined
    return since ? since.sessionBack.nearestTo(place) : place
  }

  private clipsOn(track: string): DocNode[] {
    const { ids, shadow } = this.ctx
    return shadow.children(ids.toLive(track), 'clip').flatMap((live) => {
      const clip = { ...live, props: { ...live.props } } as DocNode
      return isArrangementClip(clip) ? clip : []
    })
  }
}
