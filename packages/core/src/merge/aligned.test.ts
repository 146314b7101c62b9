import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { laneId } from '../base/index.ts'
import { Doc } from '../document/index.ts'
import { aligned, withOps } from './aligned.ts'
import { arrangedClips } from './arranged-clips.ts'
import { merge3 } from './merger.ts'

/** What a clip plays, where, and from which of its beats on. */
type Clip = [plays: number, start: number, length: number, startMarker?: number, track?: string]

const [KEYS, BASS] = ['t001', 't002'] as const
/** What is played again after each four beats. */
const LOOP = 36

function song(clips: readonly Clip[], side: string): Doc {
  const doc = Doc.empty()
  for (const id of [KEYS, BASS]) {
    const props = { kind: 'midi', name: id }
    doc.apply({ op: 'create', id, type: 'track', parent: 'song', order: 'a0', props })
  }
  const known = new Set<number>()
  for (const [i, [plays, start, length, startMarker = 0, parent = KEYS]] of clips.entries()) {
    // The first part of a clip is the clip itself.
    const id = known.has(plays) ? `${side}${i}` : `c0${plays}`
    known.add(plays)
    const rounds = plays === LOOP ? { looping: true, loopStart: 0, loopEnd: 4 } : {}
    const props = { kind: 'midi', view: 'arrangement', start, startMarker, length, ...rounds }
    doc.apply({ op: 'create', id, type: 'clip', parent, props })
    const note = { pitch: plays, start: 1, duration: 1 }
    doc.apply({ op: 'create', id: `n${id}`, type: 'note', parent: id, props: note })
  }
  return doc
}

function merged(former: Clip[], mine: Clip[], session: Clip[]): [clips: Clip[], asked: string[]] {
  const work = { base: song(former, 'base'), mine: song(mine, 'mine') }
  const together = aligned(work, song(session, 'them'))
  const { ops, conflicts } = merge3(together.base, together.mine, together.session, {
    author: { name: 'Ann' },
  })
  const doc = withOps(together.session, ops)
  const clips = arrangedClips(doc).map(({ id, parent, props }): Clip => [
    Number(doc.children(id, 'note')[0]?.props.pitch),
    Number(props.start),
    Number(props.length),
    Number(props.startMarker),
    parent!,
  ])
  return [clips.sort((a, b) => a[1] - b[1]), conflicts.flatMap(({ keys }) => keys)]
}

const VERSE: Clip = [60, 16, 8]
const NEXT: Clip = [61, 24, 8]

const CASES: [what: string, one: Clip[], other: Clip[], both: Clip[]][] = [
  ['its beginning and its end are trimmed', [[60, 18, 6, 2]], [[60, 16, 5]], [[60, 18, 3, 2]]],
  [
    'it is cropped, and dragged to another track',
    [[60, 17, 4, 1]],
    [[60, 40, 8, 0, BASS]],
    [[60, 41, 4, 1, BASS]],
  ],
  ['both trim one end', [[60, 16, 6]], [[60, 16, 7]], [[60, 16, 6]]],
  [
    'both cut it, at different beats',
    [
      [60, 16, 3],
      [60, 19, 5, 3],
    ],
    [
      [60, 16, 5],
      [60, 21, 3, 5],
    ],
    [
      [60, 16, 3],
      [60, 19, 2, 3],
      [60, 21, 3, 5],
    ],
  ],
  [
    'one cuts its end off and drags that away, and the other cuts it there, too',
    [
      [60, 16, 4],
      [60, 40, 4, 4],
    ],
    [
      [60, 16, 4],
      [60, 20, 4, 4],
    ],
    [
      [60, 16, 4],
      [60, 40, 4, 4],
    ],
  ],
  [
    'one drags its end away, and the other cuts that',
    [
      [60, 16, 4],
      [60, 40, 4, 4],
    ],
    [
      [60, 16, 5],
      [60, 21, 3, 5],
    ],
    [
      [60, 16, 4],
      [60, 40, 1, 4],
      [60, 41, 3, 5],
    ],
  ],
  [
    'one cuts out its middle, and the other trims its end',
    [
      [60, 16, 2],
      [60, 20, 4, 4],
    ],
    [[60, 16, 6]],
    [
      [60, 16, 2],
      [60, 20, 2, 4],
    ],
  ],
  [
    'a copy of its end is made, and the other cuts that off',
    [
      [60, 16, 4],
      [60, 20, 4, 4],
      [60, 40, 4, 4],
    ],
    [
      [60, 16, 3],
      [60, 19, 5, 3],
    ],
    [
      [60, 16, 3],
      [60, 19, 1, 3],
      [60, 20, 4, 4],
      [60, 40, 4, 4],
    ],
  ],
  [
    'what it plays is slid, and the other cuts it',
    [[60, 16, 8, 2]],
    [
      [60, 16, 5],
      [60, 21, 3, 5],
    ],
    [
      [60, 16, 5, 2],
      [60, 21, 3, 7],
    ],
  ],
  ...(
    [
      ['past its end', 0, 6],
      ['in its beginning', 1, 4],
      ['before the cut', 3, 7],
    ] as const
  ).map(([where, first, second]): (typeof CASES)[number] => [
    `what it plays is cut and slid ${where}, and the other drags it`,
    [
      [60, 16, 4, first],
      [60, 20, 4, second],
    ],
    [[60, 40, 8]],
    [
      [60, 40, 4, first],
      [60, 44, 4, second],
    ],
  ]),
  [
    'one cuts it, and the other deletes it',
    [
      [60, 16, 4],
      [60, 20, 4, 4],
    ],
    [],
    [],
  ],
]

for (const [what, one, other, both] of CASES)
  test(`what two people do to a clip stands, whoever of them was away: ${what}`, () => {
    const expected = both.map(([plays, start, length, marker = 0, track = KEYS]) => [
      plays,
      start,
      length,
      marker,
      track,
    ])
    const next = [...NEXT, 0, KEYS]
    for (const [mine, session] of [
      [one, other],
      [other, one],
    ] as const) {
      const result = merged([VERSE, NEXT], [...mine, NEXT], [...session, NEXT])
      deepEqual(result, [[...expected, next].sort((a, b) => Number(a[1]) - Number(b[1])), []])
    }
  })

test('of a long loop one trims the first rounds, and the other the last', () => {
  const [clips] = merged([[LOOP, 0, 16]], [[LOOP, 4, 12]], [[LOOP, 0, 12]])
  deepEqual(clips, [[LOOP, 4, 8, 0, KEYS]])
})

test('of which clip each side has left another part, the person decides', () => {
  const [, asked] = merged([VERSE], [[60, 16, 2]], [[60, 20, 3, 4]])
  deepEqual(asked.length > 0, true)
  // One of them has dragged others over its beginning.
  const stretch = (start: number): Clip[] => [
    [62, start, 8],
    [63, start, 8, 0, BASS],
  ]
  const [, covered] = merged(
    [...stretch(4), VERSE],
    [...stretch(12), [60, 20, 4, 4]],
    [...stretch(4), [60, 16, 3]],
  )
  deepEqual(covered.length > 0, true)
})

test("what somebody has written in a clip isn't gone because they have drawn the same over its beginning", () => {
  const work = { base: song([VERSE], 'base'), mine: song([[60, 20, 4, 4]], 'mine') }
  const note = { pitch: 72, start: 0.25, duration: 1 }
  const drawn = { kind: 'midi', view: 'arrangement', start: 14, startMarker: 0, length: 6 }
  for (const op of [
    { op: 'create', id: 'written', type: 'note', parent: 'c060', props: note },
    { op: 'create', id: 'drawn', type: 'clip', parent: KEYS, props: drawn },
    {
      op: 'create',
      id: 'same',
      type: 'note',
      parent: 'drawn',
      props: { ...note, pitch: 60, start: 3 },
    },
  ] as const)
    work.mine.apply(op)
  const { mine } = aligned(work, song([[60, 40, 8]], 'them'))
  deepEqual(mine.get('written')?.parent, 'c060')
})

test('the end of a clip stays that others join with the next one and move away, while its beginning is dragged', () => {
  const [bass, moved]: Clip[] = [
    [62, 24, 8, 0, BASS],
    [62, 48, 8, 0, BASS],
  ]
  const base = song([VERSE, NEXT, bass!], 'base')
  const mine = song([[60, 40, 8], NEXT, bass!], 'mine')
  const session = song([[60, 16, 4], [61, 52, 4, 4], moved!], 'them')
  const note = { pitch: 60, duration: 1 }
  for (const doc of [base, mine, session])
    doc.apply({
      op: 'create',
      id: 'last',
      type: 'note',
      parent: 'c060',
      props: { ...note, start: 6 },
    })
  const joined = { kind: 'midi', view: 'arrangement', start: 44, startMarker: 0, length: 8 }
  for (const op of [
    { op: 'create', id: 'joined', type: 'clip', parent: KEYS, props: joined },
    { op: 'create', id: 'n001', type: 'note', parent: 'joined', props: { ...note, start: 2 } },
    {
      op: 'create',
      id: 'n002',
      type: 'note',
      parent: 'joined',
      props: { ...note, pitch: 61, start: 5 },
    },
  ] as const)
    session.apply(op)
  const ends = arrangedClips(aligned({ base, mine }, session).session).filter(
    ({ props }) => props.start === 44 && props.startMarker === 4,
  )
  deepEqual(ends.length, 1)
})

test('a joined clip stays that was slid since, though its even notes also fit the beats where they are now', () => {
  const [base, mine] = [song([VERSE], 'base'), song([[60, 40, 8]], 'mine')]
  const session = song([], 'them')
  const props = { kind: 'midi', view: 'arrangement', start: 16, startMarker: 3, length: 8 }
  session.apply({ op: 'create', id: 'joined', type: 'clip', parent: KEYS, props })
  for (const [doc, parent] of [
    [base, 'c060'],
    [mine, 'c060'],
    [session, 'joined'],
  ] as const)
    for (const start of [0, 1, 2, 3, 4, 5, 6, 7]) {
      const note = { pitch: 42, start, duration: 0.5 }
      doc.apply({ op: 'create', id: `${parent}${start}`, type: 'note', parent, props: note })
    }
  deepEqual(aligned({ base, mine }, session).session.children('joined', 'note').length, 8)
})

test('a clip that somebody has deleted stays so, though they have joined what they put there with the next ones', () => {
  const next: Clip[] = [
    [62, 32, 8],
    [63, 40, 8],
  ]
  const base = song([VERSE, NEXT, ...next], 'base')
  const session = song([], 'them')
  const props = { kind: 'midi', view: 'arrangement', start: 24, startMarker: 0, length: 24 }
  session.apply({ op: 'create', id: 'joined', type: 'clip', parent: KEYS, props })
  for (const [i, pitch] of [60, 62, 63].entries()) {
    const note = { pitch, start: 1 + 8 * i, duration: 1 }
    session.apply({ op: 'create', id: `n0${pitch}`, type: 'note', parent: 'joined', props: note })
  }
  // Whoever has dragged or trimmed one of the next ones is asked about that.
  for (const rearranged of [[62, 60, 8] as Clip, [62, 32, 4] as Clip]) {
    const mine = song([VERSE, NEXT, rearranged, [63, 40, 8]], 'mine')
    const together = aligned({ base, mine }, session)
    const author = { name: 'Ann' }
    const { conflicts } = merge3(together.base, together.mine, together.session, { author })
    deepEqual(
      arrangedClips(together.session).map(({ id }) => id),
      ['joined'],
    )
    deepEqual(conflicts.length, 1)
  }
})

test('a beat that somebody copies over the next one stays, though others replace the clip by one that plays the same', () => {
  const copy: Clip = [60, 17, 1]
  const base = song([VERSE], 'base')
  const mine = song([[60, 16, 1], copy, [60, 18, 6, 2]], 'mine')
  const session = song([], 'them')
  const props = {
    kind: 'midi',
    view: 'arrangement',
    start: 16,
    startMarker: 0,
    length: 8,
    muted: true,
  }
  session.apply({ op: 'create', id: 'joined', type: 'clip', parent: KEYS, props })
  for (const doc of [base, mine, session])
    for (const { id: parent } of arrangedClips(doc)) {
      doc.apply({ op: 'delete', id: `n${parent}` })
      for (const beat of [0, 1, 2, 3, 4, 5, 6, 7]) {
        const note = { pitch: 42, start: beat, duration: 0.5, velocity: 60 + beat }
        doc.apply({ op: 'create', id: `${parent}${beat}`, type: 'note', parent, props: note })
      }
    }
  const clips = arrangedClips(aligned({ base, mine }, session).mine)
  const markers = clips.map((clip) => [clip.props.start, clip.props.startMarker])
  deepEqual(
    new Set(markers),
    new Set([
      [16, 0],
      [17, 0],
      [18, 2],
    ]),
  )
})

test('a clip that somebody has cropped at home goes with the time that they moved there', () => {
  const songOf = (starts: readonly number[], cropped?: Clip): Clip[] =>
    [KEYS, BASS].flatMap((track, line) =>
      starts.map((start, part): Clip => {
        const clip: Clip = [60 + 10 * line + part, start, 4, 0, track]
        return cropped && line === 0 && part === 2 ? cropped : clip
      }),
    )
  // Four beats came in front and went behind it, while others dragged what lies before it as far.
  const [clips] = merged(
    songOf([0, 8, 16, 24]),
    songOf([4, 12, 20, 24], [62, 21, 2, 1, KEYS]),
    songOf([4, 12, 16, 24]),
  )
  deepEqual(
    clips.find(([plays]) => plays === 62),
    [62, 21, 2, 1, KEYS],
  )
})

test('the end of a clip is found in a joined one by its notes, also once time was deleted over its beginning', () => {
  const played = (doc: Doc, parent: string, notes: Record<number, number>): Doc => {
    for (const [start, pitch] of Object.entries(notes)) {
      const props = { pitch, start: Number(start), duration: 1 }
      doc.apply({ op: 'create', id: `${parent}${start}`, type: 'note', parent, props })
    }
    return doc
  }
  const bass: Clip = [62, 16, 8, 0, BASS]
  const outro: Clip[] = [
    [63, 32, 8],
    [64, 32, 8, 0, BASS],
  ]
  const base = played(song([VERSE, NEXT, bass, ...outro], 'base'), 'c060', { 5: 60 })
  const moved = outro.map(([plays, start, ...rest]): Clip => [plays, start - 4, ...rest])
  const mine = song([[61, 24, 4, 4], [62, 16, 4, 4, BASS], ...moved], 'mine')
  const props = { kind: 'midi', view: 'arrangement', start: 16, startMarker: 0, length: 8 }
  mine.apply({ op: 'create', id: 'joined', type: 'clip', parent: KEYS, props })
  played(mine, 'joined', { 1: 60, 5: 61 })
  const cropped: Clip = [60, 17, 4, 1]
  const session = played(song([cropped, NEXT, bass, ...outro], 'them'), 'c060', { 5: 60 })
  const { mine: apart } = aligned({ base, mine }, session)
  const pitches = apart.children('c060', 'note').map((note) => note.props.pitch)
  deepEqual([...new Set(pitches)], [60])
})

test('what both have written in a clip is in each of its parts, where one inserts time and the other drags it there', () => {
  const outro = (start: number): Clip[] => [
    [63, start, 8],
    [64, start, 8, 0, BASS],
  ]
  const dragged = song([[60, 26, 8, 0, BASS], NEXT, ...outro(40)], 'any')
  const inserted = song([VERSE, [61, 24, 4], [61, 36, 4, 4], ...outro(48)], 'any')
  for (const [doc, id, start] of [
    [dragged, 'mine', 5],
    [inserted, 'theirs', 6],
  ] as const) {
    const props = { pitch: 60, start, duration: 1 }
    doc.apply({ op: 'create', id, type: 'note', parent: 'c060', props })
  }
  for (const [mine, current] of [
    [dragged, inserted],
    [inserted, dragged],
  ] as const) {
    const { session, ...work } = aligned(
      { base: song([VERSE, NEXT, ...outro(40)], 'any'), mine },
      current,
    )
    const { ops } = merge3(work.base, work.mine, session, { author: { name: 'Ann' } })
    const doc = withOps(session, ops)
    const end = arrangedClips(doc).find(
      ({ props }) => props.start === 36 && props.startMarker === 2,
    )
    const notes = doc.children(end!.id, 'note').map(({ props }) => Number(props.start))
    deepEqual(new Set(notes), new Set([1, 5, 6]))
  }
})

test('both cut a long recording into thirty pieces, at different beats', () => {
  const beats = Array.from({ length: 60 }, (_, i) => 2 * i)
  const cutAt = (cuts: number[]): Clip[] =>
    cuts.map((beat, i) => [60, beat, (cuts[i + 1] ?? 120) - beat, beat, KEYS])
  const mine = cutAt(beats.filter((beat) => beat % 4 === 0))
  const theirs = cutAt(beats.filter((beat) => beat % 4 === 2 || beat === 0))
  deepEqual(merged([[60, 0, 120]], mine, theirs), [cutAt(beats), []])
})

test('what somebody has cut at home is made anew in the take lane into which others have put it', () => {
  const cut: Clip[] = [
    [60, 16, 4],
    [60, 20, 4, 4],
  ]
  const work = { base: song([VERSE], 'base'), mine: song(cut, 'mine') }
  const session = song([], 'them')
  const props = { kind: 'midi', view: 'arrangement', start: 16, startMarker: 0, length: 8 }
  const note = { pitch: 60, start: 1, duration: 1 }
  for (const op of [
    { op: 'create', id: 'lane', type: 'take', parent: KEYS, order: 'a0', props: {} },
    { op: 'create', id: 'taken', type: 'clip', parent: KEYS, props: { ...props, take: 'lane' } },
    { op: 'create', id: 'note', type: 'note', parent: 'taken', props: note },
  ] as const)
    session.apply(op)
  const clips = arrangedClips(aligned(work, session).session)
  deepEqual(
    clips.map(({ id, props }) => [props.take, work.mine.has(id)]),
    [
      ['lane', false],
      ['lane', false],
    ],
  )
})

for (const [what, left, both] of [
  ['stays where it was, if it was left there', [[17, 0.1]], [[17, 0.1]]],
  ['goes along, if it was taken along', [[41, 0.1]], [[41, 0.1]]],
] as const)
  test(`what one has drawn on a clip that the other drags goes with it, and what was there before ${what}`, () => {
    const drawn = (clip: Clip, points: readonly (readonly number[])[]): Doc => {
      const target = 'mixer:volume'
      const props = { target, kind: 'float', points: points.map((point) => [...point]) }
      return withOps(song([clip, NEXT], 'any'), [
        { op: 'create', id: laneId(KEYS, target), type: 'lane', parent: KEYS, props },
      ])
    }
    const before = [17, 0.1]
    const dragged = drawn([60, 40, 8], left)
    const marked = drawn(VERSE, [before, [18, 0.2]])
    for (const [mine, current] of [
      [dragged, marked],
      [marked, dragged],
    ] as const) {
      const together = aligned({ base: drawn(VERSE, [before]), mine }, current)
      const { base, mine: own, session } = together
      const { ops, conflicts } = merge3(base, own, session, { author: { name: 'Ann' } })
      const lane = withOps(session, ops).children(KEYS, 'lane')[0]
      deepEqual([lane?.props.points, conflicts], [[...both, [42, 0.2]], []])
    }
  })
