// What becomes of whole notes that meet on one key, where only one can sound at a time.
import { FX_EPS, round6 } from '../base/numbers.ts'
import type { PlayedNote } from './types.ts'

/** The release velocity of a note that has none, and of one that Live ends by itself. */
export const LIVE_RELEASE = 64

/** In beats: two roundings apart. */
const SAME_TIME = 2e-6

/** A note's channel and pitch. */
export const keyOf = ({ channel = 0, pitch }: PlayedNote): number => pitch * 16 + channel

/** The note with another duration and release; the note itself when they make no difference. */
export function endedNote<N extends PlayedNote>(note: N, duration: number, release?: number): N {
  const sameRelease = release === undefined || release === note.release
  if (duration > 0 && Math.abs(duration - note.duration) < FX_EPS && sameRelease) return note
  return sameRelease || note.release === undefined
    ? { ...note, duration }
    : { ...note, duration, release }
}

export interface Settled<N> {
  notes: N[]
  /** Some notes met. */
  met: boolean
  /** False when notes that differ begin together, so that the outcome is a guess. */
  told: boolean
  /** A note was cut short by a later one. */
  cut: boolean
}

/** As a clip settles them, or as Note Length does. `inOrder` keeps the order of notes that start together. */
export function settled<N extends PlayedNote>(
  notes: readonly N[],
  how: 'clip' | 'length',
  inOrder = false,
): Settled<N> {
  type Placed = { note: N; place: number }
  const outcome = { met: false, told: true, cut: false }
  const kept: Placed[] = []
  const end = ({ note, place }: Placed, at: number, release?: number): void => {
    const duration = round6(at - note.start)
    if (duration > 0) kept.push({ note: endedNote(note, duration, release), place })
  }

  const placed = notes.map((note, place) => ({ note, place }))
  for (const ofKey of Map.groupBy(placed, ({ note }) => keyOf(note)).values()) {
    if (ofKey.length === 1) {
      kept.push(ofKey[0]!)
      continue
    }
    const events = ofKey.flatMap((own) => [
      { own, on: 1, at: own.note.start },
      { own, on: 0, at: own.note.start + own.note.duration },
    ])
    events.sort((a, b) => (Math.abs(a.at - b.at) < SAME_TIME ? a.on - b.on : a.at - b.at))
    let sounding: Placed | undefined
    for (const { own, on, at } of events) {
      if (!on) {
        if (own !== sounding) continue
        end(own, at)
        sounding = undefined
      } else if (!sounding) sounding = own
      else if (Math.abs(at - sounding.note.start) < SAME_TIME) {
        outcome.met = true
        outcome.told &&= areAlike(own.note, sounding.note)
      } else {
        outcome.met = outcome.cut = true
        end(sounding, at, how === 'length' ? LIVE_RELEASE : undefined)
        sounding = own
      }
    }
  }

  if (!outcome.met) return { notes: [...notes], ...outcome }
  kept.sort(
    (a, b) =>
      a.note.start - b.note.start || (inOrder ? a.place - b.place : a.note.pitch - b.note.pitch),
  )
  return { notes: kept.map(({ note }) => note), ...outcome }
}

const areAlike = (a: PlayedNote, b: PlayedNote): boolean =>
  a.velocity === b.velocity && a.duration === b.duration && a.release === b.release
