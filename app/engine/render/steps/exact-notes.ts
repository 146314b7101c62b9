// The notes that an instrument hears over a whole render, with their release velocities and, for an MPE
// instrument, their channels and expression.
import { clamp, isPlainObject } from '@vantoro/core'
import type { DocNode, Json } from '@vantoro/core'
import { MAX_POINTS, TOO_MUCH_WHY } from '../base/limits.ts'
import { EPS, clampVelocity, numberOr } from '../base/numbers.ts'
import { curvePoints, shifted } from '../curves/points.ts'
import type { ControllerCurve } from '../curves/types.ts'
import { inRoundsOrder, liveOrder } from '../notes/live-order.ts'
import { audibleNotes, byStartAndPitch, layOutNotes } from '../notes/playback.ts'
import { NO_LENGTH_WHY, OVER_WHY, SAME_START_WHY } from '../notes/reasons.ts'
import { LIVE_RELEASE, settled } from '../notes/settle.ts'
import type { ExactNote, NoteWay, Pass, PlayedNote, WayTime } from '../notes/types.ts'

/** The MIDI effects carry the expression along. */
type ExpressiveNote = PlayedNote & { expr?: Json | undefined }

export interface NoteSource {
  nodes: readonly DocNode[]
  passes: readonly Pass[]
  /** A Session loop. */
  loop: boolean
  arrangement: boolean
  /** The instrument's device, when it takes MPE. */
  mpe: DocNode | undefined
  way: NoteWay | undefined
  time: WayTime
  /** The render program can play notes that last no time. */
  noLengthNotes: boolean
}

const MPE_BEND_MAX = 8191
const MPE_DEFAULT_SLIDE = 0

/** Pitch bend, slide and pressure, each with its limits and its value for a note without events. */
const MPE_CONTROLLERS = [
  { ctl: -2, low: -MPE_BEND_MAX - 1, high: MPE_BEND_MAX, rest: 0 },
  { ctl: 74, low: -Infinity, high: Infinity, rest: MPE_DEFAULT_SLIDE },
  { ctl: -1, low: -Infinity, high: Infinity, rest: 0 },
]

/** Adds the MPE curves to `ctls`, and to `reasons` why the notes may not be Live's. */
export function exactNotes(
  source: NoteSource,
  ctls: ControllerCurve[],
  reasons: string[],
): ExactNote[] {
  const { nodes, passes, loop, mpe, way } = source
  const laidOut: ExpressiveNote[] = []
  const isWhole = layOutNotes(audibleNotes(nodes), passes, loop, (note, { props }) => {
    const release = clamp(numberOr(props.relVel, LIVE_RELEASE), 0, 127)
    laidOut.push({ ...note, velocity: clampVelocity(note.velocity), release, expr: props.expr })
    return 'more'
  })
  if (!isWhole) {
    reasons.push(TOO_MUCH_WHY)
    return []
  }
  const { notes: inClip, told, cut } = settled(laidOut.sort(byStartAndPitch), 'clip')
  if (!told) reasons.push(SAME_START_WHY)
  else if (cut) reasons.push(OVER_WHY)

  const notes = way ? throughWay(inClip, way, source, reasons) : inClip
  const channels = mpe ? channelsOf(notes, memberChannels(mpe)) : []
  const events = mpe ? notes.reduce((sum, { expr }) => sum + eventCount(expr), 0) : 0
  // The notes are still worth hearing without it.
  if (events > MAX_POINTS) reasons.push(TOO_MUCH_WHY)
  else if (mpe) ctls.push(...expressionCurves(notes, channels))
  return notes.map(({ pitch, start, duration, velocity, release = LIVE_RELEASE }, index) => ({
    pitch,
    start,
    duration,
    velocity,
    release,
    channel: channels[index] ?? 0,
  }))
}

function throughWay(
  notes: ExpressiveNote[],
  way: NoteWay,
  { passes, loop, arrangement, mpe, time, noLengthNotes }: NoteSource,
  reasons: string[],
): ExpressiveNote[] {
  if (mpe) reasons.push("it is an MPE plug-in behind a MIDI effect, which isn't followed here")
  const rounds = passes.map(({ from, to, at }) => ({ at, length: to - from }))
  let ordered: ExpressiveNote[] | undefined
  if (arrangement && passes.length === 1) ordered = liveOrder(notes)
  else if (loop) ordered = inRoundsOrder(notes, rounds)
  // A way that reports a reason gives no notes.
  const arriving = way(ordered ?? notes, time, reasons, ordered !== undefined)
  if (!noLengthNotes && arriving.some(({ duration }) => duration <= 0)) reasons.push(NO_LENGTH_WHY)
  return arriving.sort(byStartAndPitch)
}

function memberChannels({ props }: DocNode): number[] {
  const isUpperZone = props['x:mpe_zone'] === 1
  const first = numberOr(props['x:mpe_first_channel'], isUpperZone ? 0 : 1)
  const last = numberOr(props['x:mpe_last_channel'], isUpperZone ? 14 : 15)
  const members = [...Array(16).keys()].filter((channel) => channel >= first && channel <= last)
  return members.length > 0 ? members : [1]
}

/** A channel never used comes first, then the free one used longest ago, then the one that frees first. */
function channelsOf(notes: readonly PlayedNote[], members: readonly number[]): number[] {
  const uses = members.map((channel, place) => ({ channel, start: -1e9 + place, end: -Infinity }))
  return notes.map(({ start, duration }) => {
    const score = (use: (typeof uses)[number]): number =>
      use.end <= start + EPS ? use.start : 1e12 + use.end
    const best = uses.reduce((a, b) => (score(b) < score(a) ? b : a))
    best.start = start
    best.end = start + duration
    return best.channel
  })
}

function eventCount(expr: Json | undefined): number {
  const lists = MPE_CONTROLLERS.map(({ ctl }) => isPlainObject(expr) && expr[ctl])
  return lists.reduce((sum: number, list) => sum + (Array.isArray(list) ? list.length : 0), 0)
}

function expressionCurves(notes: ExpressiveNote[], channels: number[]): ControllerCurve[] {
  const curves = new Map<string, ControllerCurve>()
  for (const [index, { start, duration, expr }] of notes.entries()) {
    const ch = channels[index]!
    for (const { ctl, low, high, rest } of MPE_CONTROLLERS) {
      const curve = curves.get(`${ch}|${ctl}`) ?? { ch, ctl, points: [] }
      curves.set(`${ch}|${ctl}`, curve)
      const events = shifted(curvePoints(isPlainObject(expr) && expr[ctl]), start)
        .filter(({ beat }) => beat <= start + duration + EPS)
        .map((point) => ({ ...point, value: clamp(point.value, low, high) }))
      // The channel keeps the last note's value up to here, and then jumps.
      const last = curve.points.at(-1)
      if (last) curve.points.push({ beat: start, value: last.value })
      curve.points.push({ beat: start, value: events[0]?.value ?? rest })
      for (const event of events) if (event.beat > start) curve.points.push(event)
    }
  }
  return [...curves.values()]
}
