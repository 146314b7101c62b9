// What a recorder may hear that isn't the session's: what somebody plays into an armed track, and a guide,
// an older sound or nothing where a stand-in lacks a clip's current sound.
import { BUS_LOOKBACK_BEATS, arrangementStart, busFeedTracks, stepOf } from '../../render/index.ts'
import type { LiveClipRenders } from '../../render/index.ts'
import { isMuted, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { passagesOf, runsOfPassages, storedPassages } from '../sound/passages.ts'
import type { Passage } from '../sound/passages.ts'
import type { TapRun } from '../taps/tap-runs.ts'
import { tapKey } from './scope.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'
import type { Selection } from './selection.ts'

export type ForeignSource = 'armed' | 'standIn'

/** In beats of the song. */
interface Stretch {
  clipId: string
  from: number
  to: number
}

type Piece = Pick<Passage, 'k' | 'at' | 'len'>

/** A clip that isn't cut in passages is one piece. */
const piecesOf = ({ clip, playback }: LiveClipRenders): Piece[] => {
  const passages = passagesOf(clip, playback)
  return passages.length > 0 ? passages : [{ k: 0, at: 0, len: playback.length }]
}

function stretchOf({ clip }: LiveClipRenders, { at, len }: Piece): Stretch {
  const from = (arrangementStart(clip) ?? 0) + at
  return { clipId: clip.id, from, to: from + len }
}

export class ForeignSound {
  private readonly scope: CaptureScope
  private readonly selection: Pick<Selection, 'lackedBefore'>
  /** By tap, of those behind a lacking plug-in: since when each piece of a clip has been right. */
  private rightSince = new Map<string, Map<string, number>>()
  /** By track, of those that were armed; `Infinity` while they are. */
  private readonly disarmedAt = new Map<string, number>()

  constructor(scope: CaptureScope, selection: ForeignSound['selection']) {
    this.scope = scope
    this.selection = selection
  }

  look(taps: readonly CaptureTap[]): void {
    const { ctx, timings } = this.scope
    const before = this.rightSince
    this.rightSince = new Map()
    for (const tap of taps) {
      this.lookAtArming(tap)
      const steps = tap.dry ? stepsAt(this.scope, tap.trackId, tap.deviceId) : []
      const wrong = steps[0] && this.wrongBefore(tap.trackId, steps[0])
      if (!wrong) continue
      const key = tapKey(tap)
      const right = new Map<string, number>()
      this.rightSince.set(key, right)
      for (const { one } of steps) {
        const wrongHere = one.along ? wrong : wrong.filter(({ clipId }) => clipId === one.clip.id)
        for (const piece of piecesOf(one)) {
          const { clipId, from, to } = stretchOf(one, piece)
          // What was wrong just before may still ring.
          const isWrong = wrongHere.some(
            (other) => other.to > from - BUS_LOOKBACK_BEATS && other.from < to,
          )
          const id = `${clipId}|${piece.k}`
          // A Player reads its new score a moment later.
          const since = before.get(key)?.get(id) ?? ctx.clock.now() + timings.steadyMs
          if (!isWrong) right.set(id, since)
        }
      }
    }
  }

  /** What else may be in a recording of a clip, or of its passage `k`, that began at `wall`. */
  heardBy(
    tap: CaptureTap,
    { one }: ClipStep,
    { mode }: Pick<TapRun, 'mode'>,
    wall: number,
    k = 0,
  ): ForeignSource | undefined {
    // Live's freeze plays the clips alone.
    if (mode === 'realtime' && wall < (this.disarmedAt.get(tap.trackId) ?? -Infinity))
      return 'armed'
    const right = this.rightSince.get(tapKey(tap))
    const isRight = !right || (right.get(`${one.clip.id}|${k}`) ?? Infinity) <= wall
    return isRight ? undefined : 'standIn'
  }

  private lookAtArming({ trackId }: CaptureTap): void {
    const { shadow, ids, clock } = this.scope.ctx
    const isArmed = shadow.get(ids.toLive(trackId))?.props._armed === true
    if (isArmed) this.disarmedAt.set(trackId, Infinity)
    else if (this.disarmedAt.get(trackId) === Infinity) this.disarmedAt.set(trackId, clock.now())
  }

  /** Where a stand-in before the step plays something else; undefined when nothing is lacking there. */
  private wrongBefore(trackId: string, { step, one }: ClipStep): Stretch[] | undefined {
    const { doc } = this.scope.ctx.client
    const feeds = one.along ? busFeedTracks(doc, trackId) : []
    const lacked = [
      ...this.selection.lackedBefore(trackId, step.index).map((id) => [trackId, id] as const),
      ...feeds.flatMap((feed) =>
        this.selection.lackedBefore(feed.id).map((id) => [feed.id, id] as const),
      ),
    ]
    return lacked.length > 0 ? lacked.flatMap((place) => this.wrongAt(...place)) : undefined
  }

  private wrongAt(trackId: string, deviceId: string): Stretch[] {
    const { ctx, model, hooks } = this.scope
    const { doc } = ctx.client
    const played = hooks.playedFor(deviceId)
    const pool = model.sessionCaptures(doc)
    const renders = new Map(model.rendersOf(doc, trackId).clips.map((one) => [one.clip.id, one]))
    return model.liveRendersOf(doc, trackId).clips.flatMap((one) => {
      if (isMuted(one.clip)) return []
      const step = stepOf(one, deviceId)
      const { steps = [], inexactFrom = 0 } = renders.get(one.clip.id) ?? {}
      const exact = steps.slice(0, inexactFrom).find((other) => other.deviceId === deviceId)
      const whole = [exact?.current, step && (step.current ?? pool.get(step.sig))]
      if (whole.some((ref) => ref && played.has(ref.sha256))) return []
      const passages = step && storedPassages(one, step)
      const pieces = piecesOf(one).filter(({ k }) => !played.has(passages?.get(k)?.sha256 ?? ''))
      // In as few as may be: each piece of the track is compared with them.
      return runsOfPassages(new Map(pieces.map((piece) => [piece.k, piece]))).map((run) => {
        const [first, last] = [run[0]!.value, run.at(-1)!.value]
        return stretchOf(one, { ...first, len: last.at + last.len - first.at })
      })
    })
  }
}
