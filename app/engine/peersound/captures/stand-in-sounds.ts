// What is recorded behind a lacking plug-in is right only while its stand-in plays what the session has
// there: the clip's current sound, and not a guide, an older sound or nothing.
import { BUS_LOOKBACK_BEATS, arrangementStart, busFeedTracks, stepOf } from '../../render/index.ts'
import type { LiveClipRenders } from '../../render/index.ts'
import { isMuted, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { passagesOf, storedPassages } from '../sound/passages.ts'
import type { Passage } from '../sound/passages.ts'
import { tapKey } from './scope.ts'
import type { CaptureScope, CaptureTap } from './scope.ts'
import type { Selection } from './selection.ts'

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

export class StandInSounds {
  private readonly scope: CaptureScope
  private readonly selection: Pick<Selection, 'lackedBefore'>
  /** By tap, of those behind a lacking plug-in: since when each piece of a clip has been right. */
  private rightSince = new Map<string, Map<string, number>>()

  constructor(scope: CaptureScope, selection: StandInSounds['selection']) {
    this.scope = scope
    this.selection = selection
  }

  look(taps: readonly CaptureTap[]): void {
    const { ctx, timings } = this.scope
    const before = this.rightSince
    this.rightSince = new Map()
    for (const tap of taps) {
      const steps = tap.dry ? stepsAt(this.scope, tap.trackId, tap.deviceId) : []
      const wrong = steps[0] && this.wrongBefore(tap.trackId, steps[0])
      if (!wrong) continue
      const key = tapKey(tap)
      const right = new Map<string, number>()
      this.rightSince.set(key, right)
      for (const { one } of steps) {
        for (const piece of piecesOf(one)) {
          const { clipId, from, to } = stretchOf(one, piece)
          // What was wrong just before may still ring.
          const isWrong = wrong.some(
            (other) =>
              (one.along !== undefined || other.clipId === clipId) &&
              other.to > from - BUS_LOOKBACK_BEATS &&
              other.from < to,
          )
          const id = `${clipId}|${piece.k}`
          // A Player reads its new score a moment later.
          const since = before.get(key)?.get(id) ?? ctx.clock.now() + timings.steadyMs
          if (!isWrong) right.set(id, since)
        }
      }
    }
  }

  /** Whether all that comes before a recorder has been right since then. */
  wereRight(tap: CaptureTap, { one }: ClipStep, wall: number, k = 0): boolean {
    const right = this.rightSince.get(tapKey(tap))
    return !right || (right.get(`${one.clip.id}|${k}`) ?? Infinity) <= wall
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
      return piecesOf(one)
        .filter(({ k }) => !played.has(passages?.get(k)?.sha256 ?? ''))
        .map((piece) => stretchOf(one, piece))
    })
  }
}
