/*
 * Checks that inserted or deleted time is recognized from nothing but where clips lie in two
 * documents, and that mere drags aren't taken for it. Most tests build both documents from lists
 * of starts, derive the moved time and ask it for the new places of beats. The last ones go on to
 * bring a side's new clip into the session's time.
 */
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '../document/index.ts'
import { timeMovedSince } from './followed-time.ts'
import { movesOf } from './both-times.ts'
import { inOneTime } from './one-time.ts'

/** Clips of four beats, by their starts. */
function arranged(starts: readonly (number | null)[]): Doc {
  // The index in the list makes the id, so equal positions in two lists are the same clip, and
  // null leaves that one out.
  const doc = Doc.empty()
  const track = { kind: 'midi', name: 'Keys' }
  doc.apply({ op: 'create', id: 't001', type: 'track', parent: 'song', order: 'a0', props: track })
  for (const [i, start] of starts.entries()) {
    if (start === null) continue
    const props = { kind: 'midi', view: 'arrangement', start, startMarker: 0, length: 4 }
    doc.apply({ op: 'create', id: `c00${i}`, type: 'clip', parent: 't001', props })
  }
  return doc
}

/**
 * From a beat before to its place afterwards, null where its time was deleted.
 */
type Beats = Record<number, number | null>

/**
 * In the third case the gap from 12 to 40 loses 4 beats, nobody knows where: 30 just follows the
 * insertion to 34, while 39 is held at the gap's new end, 40.
 */
const CASES: [what: string, before: number[], now: (number | null)[], beats: Beats][] = [
  ['inserted', [0, 4, 8], [0, 12, 16], { 3: 3, 4: 12, 20: 28 }],
  ['deleted', [0, 8, 12], [0, 4, 8], { 3: 3, 5: null, 8: 4 }],
  [
    'inserted, and deleted further behind',
    [0, 4, 8, 40],
    [0, 8, 12, 40],
    { 5: 9, 11: 15, 30: 34, 39: 40, 41: 41 },
  ],
  ['deleted with a clip beside a gap', [0, 8, 12, 16], [0, null, 8, 12], { 5: 5, 9: null, 13: 9 }],
  ['inserted while a clip was dragged', [0, 4, 8, 12], [50, 8, 12, 16], { 5: 9, 13: 17 }],
  [
    'deleted while a clip was dragged back to where it lay',
    [0, 8, 12, 16, 20, 24, 28],
    [0, 4, 8, 16, 16, 20, 24],
    { 9: 5, 17: 13, 25: 21 },
  ],
]

for (const [what, before, now, beats] of CASES)
  test(`where beats are once time was ${what}`, () => {
    // Should no time be found, each beat gives undefined, which strict equality tells from the
    // null of deleted time.
    const time = timeMovedSince(arranged(before), arranged(now))
    const found = Object.keys(beats).map((beat) => [beat, time?.placeOf(Number(beat))])
    deepEqual(Object.fromEntries(found), beats)
  })

test('which rounds of a loop deleted time has taken, the other clips tell', () => {
  const [before, now] = [arranged([0, 4, 8, 12]), arranged([0, null, 4, 8])]
  const loop = (doc: Doc, id: string, start: number, startMarker: number, length: number): void => {
    const rounds = { looping: true, loopStart: 0, loopEnd: 4 }
    const props = { kind: 'midi', view: 'arrangement', start, startMarker, length, ...rounds }
    doc.apply({ op: 'create', id, type: 'clip', parent: 't001', props })
  }
  // The loop repeats every 4 beats, so its rest could be from several rounds. The clips that went
  // from 8 to 4 and from 12 to 8 show that beats 4 to 8 are gone.
  loop(before, 'loop', 0, 0, 16)
  loop(now, 'loop', 0, 0, 4)
  loop(now, 'rest', 4, 8, 8)
  const time = timeMovedSince(before, now)
  deepEqual([time?.placeOf(5), time?.placeOf(9)], [null, 5])
})

test('clips that were dragged move no time', () => {
  // One clip alone, two that went past a still one, and two pairs that changed places.
  for (const now of [
    [0, 4, 20, 12],
    [0, 20, 24, 12],
    [8, 12, 0, 4],
  ])
    deepEqual(timeMovedSince(arranged([0, 4, 8, 12]), arranged(now)), null)
})

test('clips that begin elsewhere in what they play move no time', () => {
  const [before, now] = [arranged([0, 8, 12]), arranged([0, 8, 12])]
  // The starts stay at 8 and 12, only the markers change.
  for (const id of ['c001', 'c002']) now.apply({ op: 'set', id, props: { startMarker: 2 } })
  deepEqual(timeMovedSince(before, now), null)
})

// In the first case 16 beats of the gap from 4 to 32 are gone, but not which, so the clip stays at
// 20. Behind the gap it is certain: 50 becomes 34.
for (const [what, base, made, moved, start] of [
  [
    'in a gap that others made smaller stays where it is',
    [0, 32, 40],
    [0, 32, 40, 20],
    [0, 16, 24],
    20,
  ],
  ['behind a gap that others made smaller follows', [0, 32, 40], [0, 32, 40, 50], [0, 16, 24], 34],
  [
    'that was made of another one follows the time that moved that',
    [0, 8, 16],
    [0, null, 16, 8],
    [0, 12, 20],
    12,
  ],
] as const)
  test(`a new clip ${what}`, () => {
    // `c003` is only in `mine`, so its start can't come from the session.
    const [sides, session] = [{ base: arranged(base), mine: arranged(made) }, arranged(moved)]
    const { mine } = inOneTime(sides, session, movesOf(sides, session))
    deepEqual(mine.get('c003')?.props.start, start)
  })
