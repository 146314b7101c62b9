/*
 * Runs chains of Live's MIDI effects over small rows of notes and compares what comes out, or the
 * reason for not following them. `through` puts the effects on a track of a fresh `Song`, asks
 * `midiEffectsWay` for their way and plays the notes through it; `check` and `field` build on it
 * and compare texts, pitches or velocities. Time is steady at 120 BPM, so a beat is 500 ms. The
 * last tests turn to `noteWay`, which reads the same effects from a route's words, and hold the
 * two against each other.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { dice32 } from '../base/dice.ts'
import { TOO_MUCH_WHY } from '../base/limits.ts'
import * as why from '../notes/reasons.ts'
import { EVERY_NOTE, clipScale } from '../notes/scales.ts'
import { steadyTime } from '../notes/stages.ts'
import type { PlayedNote, WayTime } from '../notes/types.ts'
import { Song, played, shown } from '../song.testing.ts'
import type { Effect, NoteRow } from '../song.testing.ts'
import { midiEffectsWay } from './effects-way.ts'
import { noteWay, routeSelects } from './route.ts'

/**
 * `ordered` becomes the way's last argument and is true by default; the other fields replace parts
 * of the steady time, such as its `origin` or `scale`.
 */
type Options = Partial<WayTime> & { ordered?: boolean }
/**
 * A string must match in full and a pattern in part. Both the notes' text and a reason are
 * compared this way, so a case can expect either.
 */
type Case = [effects: Effect[], notes: NoteRow[], expected: string | RegExp, options?: Options]

const IN_MAJOR = { scale: clipScale(true, 0, 0) }
const SCALED = { 'Use Current Scale': 1 }
/** In beats, at 120 BPM. */
const MS = 0.002

/**
 * Gives the notes, the first reason why they can't be told, or 'no way' when no device changes the
 * notes.
 */
function through(
  effects: Effect[],
  notes: NoteRow[],
  options: Options = {},
): PlayedNote[] | string {
  const song = new Song()
  const track = song.track()
  for (const effect of effects) song.effect(track, ...effect)
  // The place after the last effect counts as the instrument's, so all the effects lie before it.
  const way = midiEffectsWay(song.doc, song.doc.children(track, 'device'), effects.length)
  if (typeof way !== 'function') return way ?? 'no way'
  const untold: string[] = []
  const heard = way(
    played(notes),
    { ...steadyTime(120), ...options },
    untold,
    options.ordered ?? true,
  )
  // A way that reports a reason must return no notes beside it, or a caller could take a partial
  // result for the real one.
  if (untold.length > 0) assert.deepEqual(heard, [], 'no notes are guessed')
  return untold[0] ?? heard
}

function check(cases: Case[]): void {
  for (const [effects, notes, expected, options] of cases) {
    const heard = through(effects, notes, options)
    // An empty list is shown as an empty text, so an expected '' means that every note was
    // dropped.
    const text = typeof heard === 'string' ? heard : shown(heard)!
    if (typeof expected === 'string') assert.equal(text, expected, JSON.stringify(effects))
    else assert.match(text, expected)
  }
}

/**
 * Rounds to six decimals to hide floating-point noise. When `through` gives a reason instead of
 * notes, `map` isn't there to call and the test fails.
 */
const field = (name: 'pitch' | 'velocity', ...args: Parameters<typeof through>): number[] =>
  (through(...args) as PlayedNote[]).map((note) => Math.round(note[name] * 1e6) / 1e6)

const arp = (knobs: Record<string, number> = {}): Effect[] => [['MidiArpeggiator', knobs]]
/**
 * All the keys go down together at beat 0.
 */
const held = (beats: number, ...pitches: number[]): NoteRow[] => pitches.map((p) => [p, 0, beats])
/**
 * One note per beat, each ending where the next begins, so results keep the order of the input.
 */
const inTurn = (...pitches: number[]): NoteRow[] => pitches.map((pitch, n) => [pitch, n, 1])

test("the Arpeggiator's styles play their patterns", () => {
  const patterns =
    '1234 4321 123432 432123 12344321 43211234 1423 3241 142324 142434 14243424 121314 12131413'
  // The place of a pattern in the list is its Style, from 0 to 12. Pitches 1 to 4 make the joined
  // result read like the pattern. A step takes half a beat, so holding the keys for as many beats
  // as the pattern has steps plays it twice.
  for (const [Style, pattern] of patterns.split(' ').entries()) {
    assert.equal(
      field('pitch', arp({ Style }), held(pattern.length, 1, 2, 3, 4)).join(''),
      pattern.repeat(2),
    )
    // A single key sounds once per step in each of these styles, even where the pattern would turn
    // back.
    assert.deepEqual(field('pitch', arp({ Style }), held(1, 7)), [7, 7])
  }
  // All three end at beat 2.5, and none is down at beat 0, so the steps fall at 0.5, 1, 1.5 and 2.
  const pressed: NoteRow[] = [
    [3, 0.1, 2.4],
    [1, 0.2, 2.3],
    [2, 0.3, 2.2],
  ]
  // Style 13 goes by the order of pressing, not by pitch; Style 14 plays all held keys on each
  // step.
  assert.deepEqual(field('pitch', arp({ Style: 13 }), pressed), [3, 1, 2, 3])
  check([[arp({ Style: 14 }), held(1, 1, 2), '1@0+0.25 2@0+0.25 1@0.5+0.25 2@0.5+0.25']])
})

test("the Arpeggiator's random styles use the phrase's seed", () => {
  const keys = [60, 62, 64, 65].map((pitch): NoteRow => [pitch, 2, 8])
  // The seed's 2 and 60 match the beat where the keys start and the first of their pitches. Eight
  // beats make 16 steps, with one throw for each.
  const dice = dice32('arp0|2|60')
  const drawn = Array.from({ length: 16 }, () => keys[Math.floor(dice() * 4)]![0])
  assert.deepEqual(field('pitch', arp({ Style: 15 }), keys), drawn)
  const orders = (Style: number): Set<string> => {
    const pitches = field('pitch', arp({ Style }), keys)
    const rounds = [0, 4, 8, 12].map((at) => pitches.slice(at, at + 4))
    // A round of four steps uses each key once; a repeated pitch would make the set smaller.
    for (const round of rounds) assert.equal(new Set(round).size, 4)
    // Rounds become texts because a set compares arrays by identity, which would count equal
    // orders as different.
    return new Set(rounds.map(String))
  }
  // Style 16 draws a new order between rounds, while Style 17 repeats its first one.
  assert.ok(orders(16).size > 1)
  assert.equal(orders(17).size, 1)
})

test('the Arpeggiator keeps its grid and its place', () => {
  // Steps are 0.5 beats and the default gate sounds half of one. A key 3 ms late still plays at
  // once and ends on the grid, 0.006 + 0.244 = 0.25; one 10 ms late waits for beat 0.5. Without
  // sync the steps count from the key itself. At Gate 200 a note lasts 1 beat: the first 60 is cut
  // at 0.5 where the key sounds again, and the second runs to 1.5, past the release at 0.9.
  check([
    [arp(), held(2, 60, 64), '60@0+0.25 64@0.5+0.25 60@1+0.25 64@1.5+0.25'],
    [arp(), [[60, 3 * MS, 0.4]], '60@0.006+0.244'],
    [arp(), [[60, 10 * MS, 0.9]], '60@0.5+0.25'],
    [arp(), held(1, 60), '60@0.25+0.25 60@0.75+0.25', { origin: 0.25 }],
    [arp({ 'Sync On': 0, 'Free Rate': 0.5 }), [[60, 0.1, 0.4]], '60@0.1+0.1 60@0.3+0.1'],
    [arp({ Gate: 150 }), held(1, 60, 64), '60@0+0.75 64@0.5+0.5'],
    [arp({ Gate: 200 }), held(0.9, 60), '60@0+0.5 60@0.5+1'],
    [
      arp({ Style: 14 }),
      [
        [60, 0, 0.5],
        [64, 2 * MS, 0.4],
      ],
      '60@0+0.25 64@0.004+0.246',
    ],
    [arp({ Style: 14, Gate: 150 }), held(0.9, 60, 64), '60@0+0.5 64@0+0.5 60@0.5+0.75'],
  ])
  // One Repeat ends the phrase after four steps though the keys are held for eight. A key released
  // at 0.75 leaves the others in their places, so 67 follows 64. In Retrigger Mode 1 the 72
  // pressed at 0.75 restarts the pattern at beat 1. The last row would reach 120 + 14 = 134, above
  // the keyboard, and comes an octave lower, at 122.
  const pitches: [Record<string, number>, NoteRow[], number[]][] = [
    [{ Repeats: 1, 'Transp. Steps': 1 }, held(4, 60, 64), [60, 64, 72, 76]],
    [{ Offset: 1 }, held(1.5, 60, 64, 67), [64, 67, 60]],
    [
      {},
      [
        [60, 0, 2],
        [64, 0, 0.75],
        [67, 0, 2],
      ],
      [60, 64, 67, 60],
    ],
    [{ 'Retrigger Mode': 1 }, [...held(2, 60, 64, 67), [72, 0.75, 1.25]], [60, 64, 60, 64]],
    [{ 'Retrigger Mode': 2, 'Ret. Interval': 3 }, held(2, 60, 64, 67), [60, 64, 60, 64]],
    [{ 'Transp. Steps': 2, 'Transp. Dist.': 1, 'Tranpose Mode': 1 }, held(1.5, 62), [62, 64, 65]],
    [{ 'Transp. Steps': 1, 'Transp. Dist.': 14 }, held(1, 120), [120, 122]],
  ]
  for (const [knobs, keys, expected] of pitches)
    assert.deepEqual(field('pitch', arp(knobs), keys), expected)
  // Falling from 100 to 40 over the knob's full 60 s loses 1 per second, so 0.25 for each step of
  // 250 ms.
  const fading = arp({ 'Velocity On': 1, 'Velocity Decay': 1, 'Velocity Target': 40 })
  assert.deepEqual(field('velocity', fading, held(1.5, 60)), [100, 99.75, 99.5])
})

test('Velocity gates, maps and leaves alone', () => {
  // Pitch and velocity are the same number, so the pitches that remain tell which velocities got
  // through.
  const notes = [1, 40, 41, 80, 81].map((velocity, n): NoteRow => [velocity, n, 1, velocity])
  const gate: Effect = ['MidiVelocity', { Mode: 1, Lowest: 40, Range: 40 }]
  // The lower bound is left out and the upper one let in: 40 is dropped, while 40 + 40 = 80 stays.
  assert.deepEqual(field('pitch', [gate], notes), [41, 80])
  assert.deepEqual(field('velocity', [['MidiVelocity']], notes), [1.992126, 40, 41, 80, 81])
  const fixed = { Mode: 2, 'Out Hi': 9 }
  assert.deepEqual(field('velocity', [['MidiVelocity', fixed]], held(1, 60)), [9])
  assert.deepEqual(
    field('velocity', [['MidiVelocity', { ...fixed, Operation: 1 }]], held(1, 60)),
    [100],
  )
})

test('Pitch, Scale, Chord and Random move pitches', () => {
  // With a range of 12 above 60, both 60 and 72 belong to it. Folding takes 65 + 12 = 77 back to
  // 64, since the range holds 13 keys.
  const octave = { Pitch: 12, Lowest: 60, Range: 12 }
  // In a Chord, two equal shifts sound once, and 125 + 7 is off the keyboard, so only 125 itself
  // remains. In the clip's scale 63 first goes to 62, and two degrees above that is 65; where each
  // semitone is in the scale, two degrees are two semitones. Random in Mode 1 takes its choices in
  // turn, so its results need no seed.
  const cases: [Effect, number[], number[], Options?][] = [
    [['MidiPitcher', octave], [59, 72], [84]],
    [['MidiPitcher', { ...octave, Mode: 1 }], [65], [64]],
    [
      ['MidiPitcher', { ...octave, Mode: 2 }],
      [65, 40],
      [72, 60],
    ],
    [['MidiPitcher', { ...SCALED, 'Pitch Scale Degrees': 2 }], [60, 62], [64, 65], IN_MAJOR],
    [['MidiScale', { 'Map 1': -1, 'Map 11': 0, Fold: 1 }], [61, 71], [72]],
    [['MidiScale', { 'Map 11': 0 }], [71], [60]],
    [
      ['MidiScale', { InternalScale: 11, Base: 2, Lowest: 60 }],
      [64, 52],
      [65, 52],
    ],
    [['MidiScale', { ...SCALED, Transpose: 1 }], [64, 127], [65], IN_MAJOR],
    [
      ['MidiChord', { Shift1: 7, Shift2: 7 }],
      [60, 125],
      [60, 67, 125],
    ],
    [['MidiChord', { ...SCALED, 'Shift1 Scale Degrees': 2 }], [63], [62, 65], IN_MAJOR],
    [
      ['MidiChord', { ...SCALED, 'Shift1 Scale Degrees': 2 }],
      [63],
      [63, 65],
      { scale: EVERY_NOTE },
    ],
    [['MidiChord', { Shift1: 7, Chance1: 0 }], [60], [60]],
    [
      ['MidiRandom', { Mode: 1, Choices: 3, Interval: 2, Chance: 1 }],
      [60, 60, 60, 60],
      [60, 62, 64, 60],
    ],
    [
      ['MidiRandom', { Mode: 1, Choices: 2, Sign: 2, Chance: 1 }],
      [60, 60, 60, 60],
      [60, 61, 60, 59],
    ],
    [['MidiRandom', SCALED], [61, 66], [60, 65], IN_MAJOR],
  ]
  for (const [effect, pitches, expected, options] of cases) {
    assert.deepEqual(
      field('pitch', [effect], inTurn(...pitches), options),
      expected,
      JSON.stringify(effect),
    )
  }
})

test("a stage's number is its random seed: a device may count twice, or not at all", () => {
  const strummed: Effect = ['MidiChord', { ...SCALED, 'Shift1 Scale Degrees': 2, Chance1: 0 }]
  const effects: Effect[] = [['MidiChord'], strummed, ['MidiRandom', { Chance: 1, Choices: 24 }]]
  // The 2 is the stage's number, counted from 0, followed by the note's pitch and start. Adding or
  // removing a stage earlier in the chain therefore changes what the Random draws.
  const dice = dice32('fx2|60|0|1')
  // One throw is spent before the one that picks among the 24 choices.
  dice()
  assert.deepEqual(field('pitch', effects, held(1, 60), IN_MAJOR), [61 + Math.floor(dice() * 24)])
})

test('strums and Note Length move notes in time', () => {
  // A Strum of 10 sets the voices 100 ms apart, and each still ends with the played note. In a
  // note of 0.2 beats the second voice has no length left and the third is dropped.
  const strum = (Strum: number): Effect[] => [['MidiChord', { Shift1: 4, Shift2: 7, Strum }]]
  check([
    [strum(10), held(1, 60), '60@0+1 64@0.2+0.8 67@0.4+0.6'],
    [strum(-10), held(1, 60), '67@0+1 64@0.2+0.8 60@0.4+0.6'],
    [strum(10), held(0.2, 60), '60@0+0.2 64@0.2+0'],
    [[['MidiNoteLength', { 'Trigger Source': 1 }]], held(1, 60), '60@1+0.2'],
    [[['MidiNoteLength', { 'Sync On': 1, 'Synced Length': 0 }]], held(1, 60), ''],
    [
      [['MidiNoteLength', { 'Sync On': 1, 'Synced Length': 9, Gate: 200 }]],
      inTurn(60, 60),
      '60@0+1 60@1+2',
    ],
    [[['MidiNoteLength', { Gate: 1 }]], held(1, 60), '60@0+0.005'],
    // The 79 that the Scale leaves alone is a second note on the key, not the end of the first.
    [
      [['MidiScale', { Lowest: 48, Range: 24, Transpose: 12 }], ...arp()],
      [
        [67, 0, 2],
        [79, 1, 2],
      ],
      why.MEET_ARP_WHY,
    ],
  ])
})

test("what can't be followed gives its reason", () => {
  // A fifth above the 60 is another 67, still sounding when the played 67 starts at beat 1, so the
  // same key is pressed twice.
  const meeting: NoteRow[] = [
    [60, 0, 2],
    [67, 1, 2],
  ]
  const fifth: Effect = ['MidiChord', { Shift1: 7 }]
  // With the played note itself, six different shifts make seven voices.
  const shifts = { Shift1: 1, Shift2: 2, Shift3: 3, Shift4: 4, Shift5: 5, Shift6: 6 }
  const sevenVoices: Effect = ['MidiChord', shifts]
  const unordered = { ordered: false }
  // Two keys are released at the same moment, so where the pattern goes on depends on their order,
  // which `unordered` withholds.
  const releases: NoteRow[] = [
    [60, 0, 0.75],
    [64, 0, 0.75],
    [67, 0, 2],
    [72, 0, 2],
  ]
  // Where the row has no notes, the reason comes from the knobs or the time alone. A key 5 ms late
  // lies between the 3 ms that play at once and the 10 ms that wait, so it isn't guessed. The
  // limit counts the whole chain: 1200 beats are too much once seven voices multiply the steps. An
  // unknown device that is off is skipped, hence 'no way'.
  check([
    [arp({ 'Hold On': 1, Gate: 100 }), [], /^its Arpeggiator holds its keys/],
    [arp({ Gate: 100 }), [], why.ARP_GATE_WHY],
    [arp({ Gate: 200 }), held(1, 60, 64), why.ARP_GATE_WHY],
    [arp({ Groove: 1 }), [], /plays with a groove/],
    [arp({ 'Retrigger Mode': 2, 'Sync On': 0 }), [], /Retrigger Beat/],
    [arp({ 'Velocity On': 1, 'Velocity Target': 0 }), [], /fall to nothing/],
    [arp({ 'Tranpose Mode': 40 }), [], "its Arpeggiator goes by a scale this app doesn't know"],
    [[['MidiArpeggiator', {}, { 'x:groove_compatibility': 1 }]], [], /an older Live's/],
    [arp(), [[60, 5 * MS, 1]], why.ARP_LATE_WHY],
    [
      arp(),
      [
        [60, 0, 0.5 + MS],
        [62, 0.5 + 2 * MS, 1],
      ],
      why.ARP_LATE_WHY,
    ],
    [arp(), releases, why.ARP_TURN_WHY, unordered],
    [arp(), held(1_000_000, 60), TOO_MUCH_WHY],
    [[...arp({ 'Synced Rate': 0 }), sevenVoices], held(1200, 60), TOO_MUCH_WHY],
    [[fifth, ...arp()], meeting, why.MEET_ARP_WHY],
    [[fifth, ['MidiNoteLength', { 'Trigger Source': 1 }]], meeting, why.MEET_WHY],
    [[fifth], held(1, ...Array(61).keys()), why.HELD_WHY],
    [[['MidiRandom', { Mode: 1, Chance: 1 }]], held(1, 60, 64), why.TURN_WHY, unordered],
    [[['MidiRandom', SCALED]], [], why.SCALE_WHY],
    [
      [['MidiScale', { InternalScale: 36 }]],
      [],
      "its Scale is set to a scale this app doesn't know",
    ],
    [[['MidiNoteLength', { Latch: 1 }]], [], /\(Latch\)/],
    [[['MidiPitcher', SCALED]], [], "the session doesn't say its Pitch's knobs yet"],
    [[['MidiChord', {}, { params: [] }]], [], "the session doesn't say its Chord's knobs yet"],
    [[['MidiCc']], [], 'a MIDI effect (MidiCc) comes before it and changes the notes it plays'],
    [[['MidiCc', { 'Device On': 0 }]], [], 'no way'],
  ])
})

test("a route's words do what the same devices do on a track", () => {
  const notes: NoteRow[] = [
    [60, 0, 2, 90],
    [63, 0.5, 1, 30],
    [71, 2, 1.5],
  ]
  // A word lists its numbers in the order of the knob table: `x-12,0,127,0` is shift, lowest,
  // range and mode. An `s` after the letter takes the clip's scale. The plain `p` in the last
  // route matters although it moves nothing, because it counts as a stage and so sets the Random's
  // seed.
  const cases: [string, Effect[]][] = [
    ['x-12,0,127,0', [['MidiPitcher', { Pitch: -12 }]]],
    [
      'xs2,60,12,1',
      [['MidiPitcher', { ...SCALED, 'Pitch Scale Degrees': 2, Lowest: 60, Range: 12, Mode: 1 }]],
    ],
    ['ys-1,0,65', [['MidiScale', { ...SCALED, Transpose: -1, Range: 65 }]]],
    [
      'yf0,0,1,0,128,0,1,2,-1,4,5,6,7,8,9,10,0',
      [['MidiScale', { Transpose: 1, 'Map 3': -1, 'Map 11': 0, Fold: 1 }]],
    ],
    ['c7,0.5;-12,1', [['MidiChord', { Shift1: 7, Velocity1: 0.5, Shift2: -12 }]]],
    [
      'k0,-5,50,2e1;7,.5,0.9',
      [
        [
          'MidiChord',
          {
            Strum: -5,
            'Strum Tension': 50,
            'Strum Crescendo': 20,
            Shift1: 7,
            Velocity1: 0.5,
            Chance1: 0.9,
          },
        ],
      ],
    ],
    [
      'v0.5,0,9,0,2,99,5,127,1',
      [['MidiVelocity', { Drive: 0.5, Random: 9, 'Out Hi': 99, 'Out Low': 5 }]],
    ],
    [
      'n1,0,1,7,0,80,10,0.9,0',
      [
        [
          'MidiNoteLength',
          {
            'Trigger Source': 1,
            'Sync On': 1,
            'Synced Length': 7,
            Gate: 80,
            'Release Velocity': 10,
            'Decay Time': 0.9,
          },
        ],
      ],
    ],
    [
      'a2,0,0,1,6,0,70,0,8,0,0,1,2,0,0,0.5,64,1',
      arp({
        Style: 2,
        'Synced Rate': 6,
        Gate: 70,
        'Transp. Steps': 1,
        'Transp. Dist.': 2,
        ...SCALED,
      }),
    ],
    [
      'p/r0.9,7,2,2,0,0',
      [['MidiPitcher'], ['MidiRandom', { Chance: 0.9, Choices: 7, Interval: 2, Sign: 2 }]],
    ],
  ]
  for (const [route, effects] of cases) {
    // A route that can't be read gives undefined here, which fails the comparison below.
    const heard = noteWay(route)?.(
      played(notes),
      undefined,
      [],
      { ...steadyTime(120), ...IN_MAJOR },
      true,
    )
    assert.deepEqual(heard, through(effects, notes, IN_MAJOR), route)
  }
})

test("zones, pads and the Chain Selector pick a route's notes", () => {
  const chokes: number[] = []
  const drums = played([
    [36, 0, 2],
    [38, 1, 1],
    [36, 3, 1],
    [42, 4, 1],
    [50, 0, 1],
  ])
  // The zone drops the 50, the pad turns 36 into 60, and 38 and 42 choke it: the first note is cut
  // from 2 beats to 1. The starts of the choking notes are collected in `chokes`.
  assert.equal(
    shown(noteWay('z36-48:1-127/d36>60!38,42')!(drums, undefined, chokes)),
    '60@0+1 60@3+1',
  )
  assert.deepEqual(chokes, [1, 4])
  // 59 lies in the fade between 58 and 61 and arrives at half its velocity of 100; 71 is above the
  // zone.
  assert.deepEqual(
    noteWay('z58,61-70,70:1,1-127,127')!(played(inTurn(59, 71))),
    played([[59, 0, 1, 50]]),
  )

  const selecting = noteWay('p@s0,10-20,30')!
  // Within 10 to 20 the notes pass, and beyond 30 there is silence. In the fade, or without a
  // usable value, the answer is undefined, which is not the same as no notes.
  const picked = [10.5, 9.5, 5, 31, NaN].map((value) =>
    shown(selecting(played(held(1, 60)), () => value)),
  )
  assert.deepEqual(picked, ['60@0+1', undefined, undefined, '', undefined])
  assert.equal(selecting(drums), undefined)
  assert.deepEqual(['p@s0,0-127,127/p', 'p/p'].map(routeSelects), [true, false])
  const odd = [
    '',
    'p/p@s0,10-20,30',
    '@s0,0-127,127',
    'p@s9,1-2,3',
    'p/q',
    'r1e999,1,1,0,0,0',
    'n0,1,0,0,0,0,0,0,0',
  ]
  for (const route of odd) assert.equal(noteWay(route), undefined, route)
})
