/*
 * Runs `sameCuts` on small arrangements in which two sides cut, trim or drag a clip of their base,
 * and checks the planned operations or the clips that these leave. An id shared with the base
 * means the same clip, and one that the base lacks a new clip. No clip has notes, envelopes or a
 * file, so all contents are alike and only beats and places tell pieces apart.
 */
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '../document/index.ts'
import { sameCuts } from './same-cuts.ts'

type Part = [id: string, start: number, length: number, startMarker: number]

const FIRST: Part = ['c000', 0, 4, 0]

/** Each of the tracks has them, under ids of its own. */
function arranged(parts: readonly Part[], tracks = ['']): Doc {
  const doc = Doc.empty()
  for (const own of tracks) {
    const parent = `t001${own}`
    const track = { kind: 'midi', name: 'Keys' }
    doc.apply({
      op: 'create',
      id: parent,
      type: 'track',
      parent: 'song',
      order: 'a0',
      props: track,
    })
    for (const [id, start, length, startMarker] of [FIRST, ...parts]) {
      const props = { kind: 'midi', view: 'arrangement', start, length, startMarker }
      doc.apply({ op: 'create', id: `${id}${own}`, type: 'clip', parent, props })
    }
  }
  return doc
}

test('a clip leaves when one side has covered its beginning and the other side the rest', () => {
  const base = arranged([['c001', 8, 6, 0]])
  const mine = arranged([
    ['c001', 8, 2, 0],
    ['c002', 12, 2, 4],
  ])
  const session = arranged([
    ['c001', 10, 1, 2],
    ['c003', 11, 3, 3],
  ])
  // Mine plays beats 0 to 2 of `c001` and the session 2 to 3, so they share none. Ending the
  // session's at 2 would leave length 0; the delete replaces that.
  const { inMerge, inSession } = sameCuts(base, mine, session)
  deepEqual(
    [inMerge, inSession].map((ops) => ops.filter(({ id }) => id === 'c001')),
    [[{ op: 'delete', id: 'c001' }], [{ op: 'delete', id: 'c001' }]],
  )
})

test('of two ends alike the nearer one was cut off the clip, and the other is a copy', () => {
  const base = arranged([['c001', 8, 8, 0]])
  const mine = arranged([
    ['c001', 8, 4, 0],
    ['c002', 12, 4, 4],
    ['c003', 20, 4, 4],
  ])
  // The session's end plays 3 to 8 and mine is cut at 4, so length 1 remains. With both `c002` and
  // `c003` as ends, the clip would be passed over.
  const session = arranged([
    ['c001', 8, 3, 0],
    ['c004', 11, 5, 3],
  ])
  deepEqual(sameCuts(base, mine, session).inSession, [
    { op: 'set', id: 'c004', props: { length: 1 } },
  ])
})

test('an end that one side drags away stays there, and takes along what the other side cuts off it', () => {
  const base = arranged([['c001', 8, 8, 0]])
  const dragged = arranged([
    ['c001', 8, 4, 0],
    ['c002', 40, 4, 4],
  ])
  const cases: [cut: number, ends: [start: number, length: number][]][] = [
    [4, [[40, 4]]],
    [
      5,
      [
        [40, 1],
        [41, 3],
      ],
    ],
    [
      3,
      [
        [11, 1],
        [40, 4],
      ],
    ],
  ]
  // Cut at 5, the dragged end stops after one beat and the split's end follows to 40 + (5 - 4) =
  // 41. Cut at 3, beats 3 to 4 stay at 11.
  for (const [cut, ends] of cases) {
    const split = arranged([
      ['c001', 8, cut, 0],
      ['c003', 8 + cut, 8 - cut, cut],
    ])
    for (const sides of [
      [dragged, split],
      [split, dragged],
    ] as const) {
      // Applying operations changes a document, and `dragged` serves every case, so each run gets
      // clones.
      const [mine, session] = sides.map((doc) => doc.clone()) as [Doc, Doc]
      const { inMerge, inSession } = sameCuts(base, mine, session)
      for (const op of inMerge) mine.apply(op)
      for (const op of inSession) session.apply(op)
      const made = [mine, session].flatMap((doc) =>
        doc.children('t001', 'clip').filter(({ id }) => !base.has(id)),
      )
      deepEqual(
        made
          .map(({ props }) => [props.start, props.length])
          .sort(([a], [b]) => Number(a) - Number(b)),
        ends,
      )
    }
  }
})

test('an end that both sides cut off is one, also if one side inserts time before and behind it', () => {
  const clips = (end: Part[], next: number): Doc =>
    arranged([['c001', 8, end.length > 0 ? 4 : 8, 0], ...end, ['c002', next, 8, 0]], ['a', 'b'])
  // Mine has 4 beats more before the end and 8 more behind it. Two tracks are needed, since
  // `isDragged` accepts moved time only if it spans more than one.
  const { inSession, inMerge } = sameCuts(
    clips([], 16),
    clips([['c003', 16, 4, 4]], 28),
    clips([['c004', 12, 4, 4]], 16),
  )
  deepEqual(
    [inSession, inMerge],
    [
      ['a', 'b'].map((own) => ({ op: 'delete', id: `c004${own}` })),
      ['a', 'b'].map((own) => ({ op: 'set', id: `c003${own}`, props: { start: 16 } })),
    ],
  )
})

test('what lies behind a take over the middle of a clip ends where the other side has trimmed that', () => {
  const base = arranged([['c001', 8, 8, 0]])
  const mine = arranged([
    ['c001', 8, 2, 0],
    ['c002', 10, 2, 0],
    ['c003', 12, 4, 4],
  ])
  const session = arranged([['c001', 8, 6, 0]])
  // The session's trim at 6 leaves `c003`, which begins at 4, a length of 2.
  deepEqual(sameCuts(base, mine, session), {
    inSession: [{ op: 'set', id: 'c001', props: { length: 2 } }],
    inMine: [],
    inMerge: [{ op: 'set', id: 'c003', props: { length: 2 } }],
  })
})

test('a copy of what both have cut off is no cut of its own', () => {
  const next: Part = ['c004', 16, 8, 0]
  const cut: Part[] = [
    ['c001', 8, 4, 0],
    ['c002', 12, 4, 4],
  ]
  // `c002` is in both sides under one id, yet must still count as the nearer end when copies are
  // dropped, or `c003` would pass for a new cut.
  const mine = arranged([...cut, ['c003', 16, 4, 4], ['c004', 20, 8, 0]], ['', 'b'])
  const { inMerge } = sameCuts(
    arranged([['c001', 8, 8, 0], next], ['', 'b']),
    mine,
    arranged([...cut, next], ['', 'b']),
  )
  deepEqual(inMerge, [])
})

test('of a clip that one side has cut twice, the part goes that the other side has cut out', () => {
  const cut = (...parts: Part[]): Doc => arranged([['c001', 8, 2, 0], ...parts])
  const mine = cut(['c002', 10, 4, 2], ['c003', 14, 2, 6])
  // The session lacks beats 2 to 6, just what `c002` plays. The matching ends at 6 are paired
  // afterwards, so that delete comes first.
  const { inMerge } = sameCuts(arranged([['c001', 8, 8, 0]]), mine, cut(['c004', 14, 2, 6]))
  deepEqual(inMerge[0], { op: 'delete', id: 'c002' })
})
