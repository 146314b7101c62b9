// When the Arpeggiator steps: the held keys fall into phrases, and each phrase has its grid.
import { MAX_LAID_OUT, TOO_MUCH_WHY } from '../../base/limits.ts'
import { FX_EPS, countLeading } from '../../base/numbers.ts'
import { ARP_LATE_WHY } from '../../notes/reasons.ts'
import type { PlayedNote, WayTime } from '../../notes/types.ts'
import type { ArpSettings } from './settings.ts'
import { STYLE } from './styles.ts'

/** A key pressed up to so long after a step plays at once; near that bound, it can't be told. */
const LATE_MS = 5
const LATE_DOUBT_MS = 0.03

export interface Key {
  pitch: number
  from: number
  to: number
  note: PlayedNote
  index: number
}

/** A stretch in which some key is always held. */
export interface Phrase {
  /** In the order in which they are pressed. */
  keys: Key[]
  from: number
  to: number
}

export interface Step {
  at: number
  /** The step's place on the grid: before `at` when it waited for a late key. */
  grid: number
  /** A late key joins the chord of the step before. */
  extra: boolean
}

export function phrasesOf(notes: readonly PlayedNote[]): Phrase[] {
  const keys = notes.map((note, index): Key => {
    const { pitch, start, duration } = note
    return { pitch, from: start, to: start + duration, note, index }
  })
  const phrases: Phrase[] = []
  for (const key of keys.sort((a, b) => a.from - b.from || a.pitch - b.pitch)) {
    const phrase = phrases.at(-1)
    if (phrase && key.from < phrase.to - FX_EPS) {
      phrase.keys.push(key)
      phrase.to = Math.max(phrase.to, key.to)
    } else phrases.push({ keys: [key], from: key.from, to: key.to })
  }
  return phrases
}

/** The first beat of the song's grid at or after a beat of the render. */
export const nextOnGrid = (beat: number, length: number, { origin = 0 }: WayTime): number =>
  Math.ceil((beat + origin - FX_EPS) / length) * length - origin

function lateness(step: number, pressed: number, time: WayTime): 'joins' | 'doubtful' | 'waits' {
  const ms = time.seconds(step, pressed) * 1000
  if (ms > LATE_MS + LATE_DOUBT_MS) return 'waits'
  return ms >= LATE_MS - LATE_DOUBT_MS ? 'doubtful' : 'joins'
}

/** `heldUntil` is when the keys before this phrase were let go. */
export function stepsOf(
  phrase: Phrase,
  heldUntil: number,
  { syncedStep, freeSeconds, style }: ArpSettings,
  time: WayTime,
): Step[] | string {
  const { from, to } = phrase
  let start = syncedStep ? nextOnGrid(from, syncedStep, time) : from
  let startsLate = false
  if (syncedStep && start > from + FX_EPS) {
    const before = start - syncedStep
    const late = lateness(before, from, time)
    startsLate = late !== 'waits'
    if (startsLate && (late === 'doubtful' || heldUntil > before + FX_EPS)) return ARP_LATE_WHY
    if (startsLate) start = before
  }
  const count = syncedStep ? (to - start) / syncedStep : time.seconds(from, to) / freeSeconds
  if (!(count <= MAX_LAID_OUT)) return TOO_MUCH_WHY

  const gridAt = (n: number): number => {
    if (syncedStep) return start + n * syncedStep
    return n === 0 ? from : time.after(from, n * freeSeconds)
  }
  const steps: Step[] = []
  for (let n = 0; ; n++) {
    const grid = gridAt(n)
    const isLate = startsLate && n === 0
    const at = isLate ? from : grid
    if (!(at < to - FX_EPS)) return steps
    steps.push({ at, grid, extra: false })
    if (style !== STYLE.chord) continue
    const joining = latePresses(phrase, grid, time)
    if (!joining || (joining.length > 0 && (!syncedStep || isLate))) return ARP_LATE_WHY
    for (const at of joining) if (at < to - FX_EPS) steps.push({ at, grid, extra: true })
  }
}

/** When keys are pressed soon enough after a step to join its chord; undefined when in doubt. */
function latePresses({ keys, from }: Phrase, step: number, time: WayTime): number[] | undefined {
  const presses = new Set<number>()
  const after = Math.max(step, from) + FX_EPS
  for (let i = countLeading(keys, (key) => key.from <= after); i < keys.length; i++) {
    const late = lateness(step, keys[i]!.from, time)
    if (late === 'doubtful') return undefined
    if (late === 'waits') break
    presses.add(keys[i]!.from)
  }
  return [...presses]
}
