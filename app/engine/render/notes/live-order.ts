// The order in which Live's clip hands on notes that start together. It queues each pitch's next note
// when the one before it ends, so the order goes by the notes' history, not by their pitch alone.
import { EPS, countLeading, round6 } from '../base/numbers.ts'
import type { PlayedNote } from './types.ts'

interface Queued<N> {
  at: number
  on: boolean
  ofPitch: N[]
  index: number
}

export function liveOrder<N extends PlayedNote>(notes: readonly N[]): N[] {
  const byStart = (a: N, b: N): number => a.start - b.start
  // It holds one event for each pitch at most, so a sorted list is as fast as a heap.
  const queue: Queued<N>[] = []
  const enqueue = (beat: number, on: boolean, ofPitch: N[], index: number): void => {
    const at = round6(beat)
    const place = countLeading(queue, (event) => event.at <= at)
    queue.splice(place, 0, { at, on, ofPitch, index })
  }
  const pitches = [...Map.groupBy(notes.toSorted(byStart), ({ pitch }) => pitch)]
  for (const [, ofPitch] of pitches.sort(([a], [b]) => a - b)) {
    enqueue(ofPitch[0]!.start, true, ofPitch, 0)
  }

  const sequence: N[] = []
  for (let event = queue.shift(); event; event = queue.shift()) {
    const { at, on, ofPitch, index } = event
    const [note, next] = [ofPitch[index]!, ofPitch[index + 1]]
    if (on) {
      sequence.push(note)
      enqueue(note.start + note.duration, false, ofPitch, index)
    } else if (next) enqueue(Math.max(next.start, at), true, ofPitch, index + 1)
  }
  return sequence.sort(byStart)
}

/** Live's order starts anew with each round of a loop. */
export function inRoundsOrder<N extends PlayedNote>(
  notes: readonly N[],
  rounds: readonly { at: number; length: number }[],
): N[] {
  const byRound = Map.groupBy(notes, ({ start }) =>
    rounds.findIndex(({ at, length }) => start >= at - EPS && start < at + length - EPS),
  )
  return [...rounds.keys(), -1].flatMap((round) => liveOrder(byRound.get(round) ?? []))
}
