/*
 * These tests drive `parseFocus` through the package's index and pin down its three kinds of
 * result: a checked record, null for no presence, and a string that names the first bad field. The
 * first test sends a record that must come back equal, the second sends values that are valid but
 * partly dropped, and the third sends values that must be refused. Both tables call the parser
 * once per row, so a new rule needs just one more row. The strict `deepEqual` tells a missing key
 * from one that holds undefined, so leftover keys fail too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseFocus } from './index.ts'

const file = { sha256: 'a'.repeat(64), name: 'copy.json', size: 3 }
/**
 * The last number, 7, sets all three watch flags at once: 1 + 2 + 4.
 */
const look = ['d001', '0123abcd', '0123abcd', '0123abcd', 0, 7]

test('a whole record stays as it is', () => {
  // Several values sit right on their limits: bpm 999, a cursor at 1e7 beats and a switch count of
  // 1e9. The range runs backwards, from 8 to 4, which is allowed.
  const focus = {
    trackId: 't001',
    playing: false,
    playhead: { at: -4, bpm: 999, t: 1, loop: [0, 8] },
    view: 'session',
    cursor: 1e7,
    range: { start: 8, end: 4, trackIds: ['t001'] },
    sync: { solo: { on: true, n: 1e9, by: 'Ann' } },
    jump: { at: 0, n: 1 },
    go: { on: true, at: 0, n: 1, t: 5 },
    launch: [
      { what: 'clip', id: 'c001', at: 0, n: 1 },
      { what: 'stopAll', at: 4, n: 2, t: 5 },
    ],
    render: { need: ['d001'], soon: ['d002'] },
    watch: { since: 0, can: true, d: [look] },
    resync: { ask: { from: 'p001', n: 1 }, give: [{ to: 'p002', n: 1, m: file }] },
    content: {
      s: [
        ['d001', 'same'],
        ['d002', 'missing', 'smdu'],
      ],
    },
    lend: { on: true, can: ['d001'], use: [['d001', 'p001']] },
  }
  // The parser gets a clone, so if it changed its input, the expected record would not change
  // along with it.
  assert.deepEqual(parseFocus(structuredClone(focus)), focus)
})

test('empty fields are left out', () => {
  // A playhead loses a zero time and a loop without length but is itself kept. `sync` and `watch`
  // stay even when nothing is in them, while `render`, `resync`, `content` and `lend` vanish.
  const cases: [given: object, kept: object][] = [
    [{ trackId: null, other: 1 }, {}],
    [{ playhead: { at: 0, bpm: 1, t: 0, loop: [4, 4] } }, { playhead: { at: 0, bpm: 1 } }],
    [{ sync: { later: 1 } }, { sync: {} }],
    [
      { sync: { play: { on: false, n: 0, by: '\u0001' } } },
      { sync: { play: { on: false, n: 0 } } },
    ],
    [{ render: { need: [] } }, {}],
    [{ render: { need: ['d001', 'd001'] } }, { render: { need: ['d001'] } }],
    [{ watch: { since: 1, d: [] } }, { watch: { since: 1, d: [] } }],
    [{ resync: { give: [] }, content: { s: [] }, lend: { on: false, can: [], use: [] } }, {}],
    [
      {
        content: {
          s: [
            ['d001', 'same'],
            ['d001', 'missing'],
          ],
        },
      },
      { content: { s: [['d001', 'same']] } },
    ],
  ]
  for (const [given, kept] of cases) assert.deepEqual(parseFocus(given), kept)
  assert.equal(parseFocus(null), null)
  assert.equal(parseFocus(undefined), null)
})

test('one bad value refuses the record and is named', () => {
  // Without `m` or `fail` this is no answer, so it is refused alone as well as with both added.
  const give = { to: 'p001', n: 1 }
  // Many rows go one step past a limit: bpm 1000, 65 tracks, 257 content entries, flags of 256.
  // `look.with` returns a changed copy, so the shared look stays good for the next row.
  const cases: [focus: unknown, error: string][] = [
    [[], 'focus must be an object'],
    [{ clipId: 'c', playing: 1 }, 'focus.clipId invalid'],
    [{ recording: null }, 'focus.recording invalid'],
    [{ playhead: { at: 0, bpm: 1000 } }, 'focus.playhead invalid'],
    [{ view: 'mixer' }, 'focus.view invalid'],
    [{ cursor: 10_000_001 }, 'focus.cursor invalid'],
    [{ range: { start: 0 } }, 'focus.range invalid'],
    [
      { drag: { start: 0, end: 1, trackIds: Array(65).fill('t001') } },
      'focus.drag.trackIds invalid',
    ],
    [{ sync: { play: { on: true, n: 1_000_000_001 } } }, 'focus.sync.play invalid'],
    [{ jump: { at: 0, n: 1, t: null } }, 'focus.jump invalid'],
    [{ go: null }, 'focus.go invalid'],
    [{ rec: { at: 0, n: 1 } }, 'focus.rec invalid'],
    [{ launch: [{ what: 'stopAll', id: 't001', at: 0, n: 1 }] }, 'focus.launch invalid'],
    [{ launch: [{ what: 'clip', at: 0, n: 1 }] }, 'focus.launch invalid'],
    [{ render: { can: 'd001' } }, 'focus.render.can invalid'],
    [{ watch: { since: 0, d: [look.with(1, '0123abc')] } }, 'focus.watch invalid'],
    [{ watch: { since: 0, d: [look.with(5, 256)] } }, 'focus.watch invalid'],
    [{ resync: { give: [{ ...give, m: file, fail: 'gone' }] } }, 'focus.resync invalid'],
    [{ resync: { give: [give] } }, 'focus.resync invalid'],
    [{ content: { s: Array(257).fill(['d001', 'same']) } }, 'focus.content invalid'],
    [{ content: { s: [['d001', 'same', 'x']] } }, 'focus.content invalid'],
    [{ lend: { use: [['d001']] } }, 'focus.lend invalid'],
  ]
  for (const [focus, error] of cases) assert.equal(parseFocus(focus), error)
})
