// How the knobs of a chain's plug-ins move over one render of a clip: by the track's Arrangement
// automation, which the clip's own envelopes replace or modulate while it plays.
import {
  clamp,
  compareText,
  envelopeBaseTarget,
  isArrangementClip,
  isModulationTarget,
} from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { MAX_LAID_OUT, MAX_POINTS, TOO_MUCH_WHY } from '../base/limits.ts'
import { arrangementStart, envelopesOf, storedPoints, targetOf } from '../base/nodes.ts'
import { EPS, round6 } from '../base/numbers.ts'
import type { ChainPlugin } from '../chains/types.ts'
import { ownPasses, passesOf } from '../notes/passes.ts'
import type { ClipPlayback, Pass } from '../notes/types.ts'
import { knobValue, placedOf, placedValue } from './knob-places.ts'
import {
  curvePoints,
  pointsAround,
  pointsInside,
  shifted,
  unrollEnvelope,
  valueAt,
} from './points.ts'
import { ringBeatsAt } from './song-time.ts'
import type {
  ClipCurves,
  ControllerCurve,
  CurvePoint,
  InexactReason,
  InnerTargets,
  KnobCurve,
  KnobPlace,
  SongTime,
} from './types.ts'

/** A row of plug-ins on their track. */
export interface CurveSource {
  doc: Doc
  trackId: string
  /**
   * In chain order: the `at` of a `KnobPlace` and the `index` of an `InexactReason` are positions
   * in this array.
   */
  plugins: readonly ChainPlugin[]
  songTime: SongTime
  /** The render program can switch a plug-in on and off along a curve. */
  powerCurves: boolean
  /**
   * Asked first for each target. Only when it has no answer is the target looked up as a plug-in's
   * own parameter.
   */
  inner?: InnerTargets | undefined
}

/** The controllers after pitch bend and pressure; the next would be the program change. */
const LAST_MIDI_CTRL = 129
/** In beats: how closely a modulated curve is sampled. */
const PRODUCT_STEP = 1 / 16
/**
 * Ends a sentence that begins with "its automation of" or "an envelope of" and the plug-in's name.
 */
const UNPLACED = "names a knob the session can't place (its Configure isn't known)"

/** Adds its reasons to `inexact`, and the clip's MIDI Ctrl envelopes to `ctls` when that is given. */
export function knobCurves(
  source: CurveSource,
  clip: DocNode,
  playback: ClipPlayback,
  inexact: InexactReason[],
  ctls?: ControllerCurve[],
): ClipCurves {
  const { doc, trackId, songTime } = source
  const arrangement = isArrangementClip(clip)
  const startBeat = arrangementStart(clip) ?? 0
  const passes = passesOf(clip, playback)
  // A loop is rendered twice over, so a playback of 4 beats takes 8.
  const renderBeats = playback.length * (playback.mode === 'loop' ? 2 : 1)
  const ringBeats = ringBeatsAt(songTime.tempo)

  // Lanes must go in before envelopes, since an envelope looks up the lane's curve to replace or
  // scale it.
  const table = new CurveTable(source, renderBeats, inexact)
  // A session clip has no place in the Arrangement, so the track's lanes don't touch it.
  for (const lane of arrangement ? doc.children(trackId, 'lane') : []) {
    // The lane is followed past the clip's end for as long as the plug-ins ring out, because the
    // knob keeps moving the tail.
    table.addLane(lane, startBeat, startBeat + renderBeats + ringBeats)
  }
  for (const node of envelopesOf(doc, clip.id)) {
    // Without a loop of its own an envelope repeats with the clip. With one it gets separate
    // passes, or undefined when they can't be followed, which ends as a reason further on.
    const { loop } = node.props
    const envelope = {
      target: targetOf(node),
      points: curvePoints(node.props.points),
      passes: loop == null ? passes : ownPasses(loop, renderBeats),
    }
    // An envelope without usable points must not count as drawn: it would replace the lane's curve
    // with an empty stretch.
    if (envelope.points.length === 0) continue
    if (envelope.target.startsWith('midi:')) {
      // When no `ctls` is given, MIDI Ctrl envelopes are skipped without a reason.
      if (ctls) table.addController(envelope, ctls)
    } else table.addEnvelope(envelope)
  }
  return { arrangement, startBeat, params: table.sorted(), passes, renderBeats, ringBeats }
}

interface Envelope {
  target: string
  points: CurvePoint[]
  /** Undefined when it has a loop of its own that isn't followed. */
  passes: Pass[] | undefined
}

/** The curve of a knob, or why there can be none. Undefined leaves the knob as it is. */
type Outcome = Pick<KnobCurve, 'kind' | 'points'> | string | undefined

/**
 * Collects at most one curve for each knob. Beats count from the clip's start, so lane points
 * before it are negative, and values run from 0 to 1.
 */
class CurveTable {
  private readonly source: CurveSource
  private readonly renderBeats: number
  /**
   * The caller's own array, which is appended to.
   */
  private readonly inexact: InexactReason[]
  /**
   * By device id and the knob's id, where the on switch is `on`. It is written out as id 0, and
   * the separate key keeps it from colliding with a parameter whose own id is 0.
   */
  private readonly curves = new Map<string, KnobCurve>()
  /** The points of all envelopes so far. */
  private laidOut = 0

  constructor(source: CurveSource, renderBeats: number, inexact: InexactReason[]) {
    this.source = source
    this.renderBeats = renderBeats
    this.inexact = inexact
  }

  sorted(): KnobCurve[] {
    // Makes the result independent of the order in which lanes and envelopes stand in the
    // document.
    return [...this.curves.values()].sort(
      (a, b) => compareText(a.deviceId, b.deviceId) || a.id - b.id,
    )
  }

  addLane(lane: DocNode, from: number, to: number): void {
    const places = this.placesOf(targetOf(lane))
    if (places.length === 0) return
    // Cuts the lane down before its points are parsed. The nearest point on either side is kept,
    // as the value at the edges is interpolated from it.
    const stored = pointsAround(storedPoints(lane), ([beat = 0]) => beat, from, to)
    const points = shifted(curvePoints(stored), -from)
    // Happens when the lane holds only Live's default point, which `curvePoints` drops. The knob
    // then keeps its set value.
    if (points.length === 0) return
    this.write(places, (place, name) => {
      if (place.id === undefined) return `its automation of ${name} ${UNPLACED}`
      // Where the on switch can't be a curve, the chain's own reasons say so already.
      if (place.id === 'on') {
        return this.source.powerCurves ? { kind: 'o', points: switched(points) } : undefined
      }
      const { kind } = lane.props
      const isStepped = kind === 'enum' || place.stepped
      // The lane's own kind goes first: `bool` gives `b`. Otherwise a stepped knob or an `enum`
      // lane gives `e`, and the rest `f`.
      return { kind: kind === 'bool' ? 'b' : isStepped ? 'e' : 'f', points: placed(points, place) }
    })
  }

  addController({ target, points, passes }: Envelope, ctls: ControllerCurve[]): void {
    // The target `midi:0` becomes controller -2, and `midi:3` becomes controller 1. Values are
    // passed on as stored, not scaled to 0 to 1.
    const number = Number(/^midi:(\d+)$/.exec(target)?.[1])
    // Written as a negation so that NaN, from a target that doesn't match the pattern, is turned
    // away too.
    if (!(number <= LAST_MIDI_CTRL)) return
    if (!passes) {
      // Index 0, since the controllers enter at the front of the chain and so the first plug-in is
      // already affected.
      this.inexact.push({ index: 0, why: 'a MIDI Ctrl envelope of the clip has a loop of its own' })
    } else if (this.isTooLong(pointCount(points, passes)))
      this.inexact.push({ index: 0, why: TOO_MUCH_WHY })
    else ctls.push({ ch: 0, ctl: number - 2, points: unrollEnvelope(points, passes) })
  }

  addEnvelope(envelope: Envelope): void {
    const { target, points, passes } = envelope
    // The base target is the knob itself, so a modulation finds the same curve that a lane wrote.
    this.write(this.placesOf(envelopeBaseTarget(target)), (place, name, earlier) => {
      // Runs for each place, so a macro that moves three knobs spends the budget three times.
      if (passes && this.isTooLong(pointCount(points, passes))) return TOO_MUCH_WHY
      return isModulationTarget(target)
        ? (this.modulated(envelope, place, earlier) ?? `the clip modulates a knob of ${name}`)
        : this.replaced(envelope, place, name, earlier)
    })
  }

  /** Of one curve more. */
  private isTooLong(count: number): boolean {
    // A refused curve spends nothing, so a shorter one that comes later can still fit.
    if (count > MAX_LAID_OUT || this.laidOut + count > MAX_POINTS) return true
    this.laidOut += count
    return false
  }

  private placesOf(target: string): KnobPlace[] {
    const { doc, plugins, inner } = this.source
    return placedOf(doc, target, plugins, inner)
  }

  private write(
    places: readonly KnobPlace[],
    outcomeOf: (place: KnobPlace, name: string, earlier: KnobCurve | undefined) => Outcome,
  ): void {
    for (const place of places) {
      const { deviceId, name } = this.source.plugins[place.at]!
      const key = `${deviceId}:${place.id}`
      // A place that comes with its own `why` never gets a curve.
      const outcome = place.why ?? outcomeOf(place, name, this.curves.get(key))
      const id = typeof place.id === 'number' ? place.id : 0
      // A reason leaves an earlier curve in place: the lane's movement is still rendered, only
      // marked as inexact.
      if (typeof outcome === 'string') this.inexact.push({ index: place.at, why: outcome })
      else if (outcome) this.curves.set(key, { deviceId, id, ...outcome })
    }
  }

  private replaced(
    { points, passes }: Envelope,
    place: KnobPlace,
    name: string,
    earlier: KnobCurve | undefined,
  ): Outcome {
    if (!passes) return `an envelope of ${name} in the clip has a loop of its own`
    if (place.id === undefined) return `an envelope of ${name} ${UNPLACED}`
    if (place.id === 'on') {
      if (!this.source.powerCurves) return `the clip automates ${name}'s Device On`
      // Held between points, because a switch has no values in between to cross the threshold
      // with.
      const own = switched(unrollEnvelope(points, passes, true))
      return { kind: 'o', points: this.within(earlier, own) }
    }
    const own = placed(unrollEnvelope(points, passes, place.stepped), place)
    // Ends the lane's ramp at the value it has just before the clip. The envelope's first point
    // follows on the same beat, which makes a jump instead of a slope.
    if (earlier) own.unshift({ beat: 0, value: valueAt(earlier.points, 0, false, true) })
    return { kind: place.stepped ? 'e' : 'f', points: this.within(earlier, own) }
  }

  /** Undefined when the modulation can't be followed. */
  private modulated(
    { target, points, passes }: Envelope,
    place: KnobPlace,
    earlier: KnobCurve | undefined,
  ): Outcome {
    // Only a continuous parameter that is reached directly can be scaled. A macro's knob (`from`),
    // a stepped one and the on switch are left to the caller's reason.
    if (!passes || typeof place.id !== 'number' || place.from || place.stepped) return undefined
    const { renderBeats } = this
    const modulation = unrollEnvelope(points, passes)
    if (earlier) {
      // The samples are charged on top of the envelope's points: 8 beats cost 8 / (1/16) = 128.
      if (this.isTooLong(renderBeats / PRODUCT_STEP)) return TOO_MUCH_WHY
      const own = product(earlier.points, modulation, renderBeats)
      return { kind: earlier.kind, points: this.within(earlier, own) }
    }
    // No lane moves the knob, so the modulation scales the value it is set to. Without a known
    // value there is nothing to scale.
    const value = knobValue(this.source.doc, envelopeBaseTarget(target), place)
    if (value === undefined) return undefined
    const own = modulation.map((point) => ({ ...point, value: value * factorOf(point.value) }))
    // The extra point puts the knob back where it rests when the clip ends: a knob at 0.8 under
    // modulation 0 reads 4:0.4, then 4:0.8.
    return { kind: 'f', points: [...own, { beat: renderBeats, value }] }
  }

  /** Before and after the clip, the knob's earlier curve stays. */
  private within(earlier: KnobCurve | undefined, own: CurvePoint[]): CurvePoint[] {
    const points = earlier?.points ?? []
    const before = points.filter(({ beat }) => beat < 0)
    // Both comparisons are strict: lane points exactly on the clip's start or end give way to the
    // clip's own. The result stays in beat order, as `own` lies between the two.
    return [...before, ...own, ...points.filter(({ beat }) => beat > this.renderBeats)]
  }
}

const placed = (points: CurvePoint[], place: KnobPlace): CurvePoint[] =>
  points.map((point) => ({ ...point, value: placedValue(place, point.value) }))

const switched = (points: CurvePoint[]): CurvePoint[] =>
  points.map(({ beat, value }) => ({ beat, value: value >= 0.5 ? 1 : 0 }))

/**
 * Modulation runs from -1 to 1 and the factor from 0 to 1, so -1 silences the knob, 0 halves it
 * and 1 leaves it as it is.
 */
const factorOf = (modulation: number): number => (1 + clamp(modulation, -1, 1)) / 2

/** Stops counting where no curve may be longer. */
function pointCount(points: CurvePoint[], passes: Pass[]): number {
  let count = 0
  // `some` ends the loop at the first pass that goes over the limit, so a huge number of passes
  // isn't walked. The two end points of each pass aren't counted.
  passes.some((pass) => (count += pointsInside(points, pass).length) > MAX_LAID_OUT)
  return count
}

/** A curve times a modulation is no longer straight between its points, so it is sampled. */
function product(curve: CurvePoint[], modulation: CurvePoint[], end: number): CurvePoint[] {
  const pointAt = (beat: number, left = false): CurvePoint => ({
    beat: round6(beat),
    value: valueAt(curve, beat, false, left) * factorOf(valueAt(modulation, beat, false, left)),
  })
  const beats = [...curve, ...modulation].map(({ beat }) => beat)
  // Every corner of either curve inside the clip is a mark, along with both ends. The set merges
  // shared beats, and jumps are recovered below.
  const marks = [...new Set([0, end, ...beats.filter((beat) => beat >= 0 && beat <= end)])]
  marks.sort((a, b) => a - b)
  const points: CurvePoint[] = []
  for (const [index, mark] of marks.entries()) {
    const [left, at] = [pointAt(mark, true), pointAt(mark)]
    // Where the values before and on the beat differ, both are written, the left one first, to
    // keep the jump. Beat 0 has no left side within the clip.
    if (index > 0 && left.value !== at.value) points.push(left)
    points.push(at)
    const next = marks[index + 1] ?? mark
    // Fills the gap up to the next mark. `EPS` keeps a sample from landing on that mark: from 0 to
    // 0.125 only 0.0625 is added. After the last mark `next` is the mark itself, so nothing is.
    for (let n = 1; mark + n * PRODUCT_STEP < next - EPS; n++) {
      points.push(pointAt(mark + n * PRODUCT_STEP))
    }
  }
  return points
}
