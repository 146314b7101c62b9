/*
 * Checks how automation lanes and clip envelopes turn into the curves, controller curves and
 * inexactness reasons of a render. Most tests build a one-track song with `small`, draw on it,
 * render it with a `RenderModel` and compare the result as compact text from `curvesOf`. The point
 * arithmetic and the song's time maps are checked directly, without a render. Two tests call
 * `effectExactOf` themselves, because they need a hand-made playback or a stand-alone macro
 * lookup.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MASTER_ID, SONG_ID } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { TOO_MUCH_WHY } from '../base/limits.ts'
import { pluginOf } from '../chains/render-chain.ts'
import { RenderModel } from '../model/render-model.ts'
import { SESSION_LOOP, Song } from '../song.testing.ts'
import { curvePoints, curvedValue, valueAt } from './points.ts'
import { songTimeOf } from './song-time.ts'
import type { CurvePoint, InnerTargets } from './types.ts'

interface Ids {
  song: Song
  track: string
  synth: string
  clip: string
}

/**
 * Writes a curve as `beat:value` pairs. The unary plus drops the trailing zeros that `toFixed`
 * leaves, so 0.2000 reads as 0.2.
 */
const shown = (points: CurvePoint[]): string =>
  points.map(({ beat, value }) => `${beat}:${+value.toFixed(4)}`).join(' ')

/**
 * One track with one plug-in and one clip without notes. With no clip props the expected curves
 * run over 4 beats, and knob 1 has id 70 and a range of 10, so a stored 1 reads as 0.1.
 */
function small(clipProps: Props = {}): Ids {
  const song = new Song()
  const track = song.track()
  return { song, track, synth: song.plugin(track), clip: song.clip(track, [], clipProps) }
}

/** The curves and the reasons of the song's one clip. */
function curvesOf({ song, track }: Ids, platform: NodeJS.Platform = 'darwin'): string[] {
  // The platform matters even to these pure calculations: it decides whether a drawn Device On
  // becomes a curve or a reason.
  const { params, ctls, inexact } = new RenderModel(platform).rendersOf(song.doc, track).clips[0]!
    .exact
  return [
    ...params.map(({ id, kind, points }) => `${id}${kind} ${shown(points)}`),
    ...ctls.map(({ ctl, points }) => `ctl${ctl} ${shown(points)}`),
    ...inexact.map(({ why }) => why),
  ]
}

test('a curve has the values that Live gives it', () => {
  // The first point's handles lie on the straight line (0.3 = 0.3, 0.7 = 0.7), so it gets no
  // shape. The point at -2e6 lies before `LIVE_FIRST_POINT` and is dropped, while -999,999 is just
  // late enough to stay and is sorted to the front. Entries that aren't arrays or hold no number
  // are skipped.
  const read = curvePoints([[0, 0, 0.3, 0.3, 0.7, 0.7], [-2e6, 1], [-999_999, 2], 'x', [1, null]])
  assert.deepEqual(read, [
    { beat: -999_999, value: 2 },
    { beat: 0, value: 0 },
  ])
  // Two points on one beat are a jump. At beat 4 the later point wins (0.5), and only the `left`
  // reading sees the value that the ramp arrives at (1). Past the last point the curve stays flat,
  // and without points it is 0.
  const jump = curvePoints([
    [0, 0],
    [4, 1],
    [4, 0.5],
  ])
  assert.deepEqual(
    [
      valueAt(jump, 4),
      valueAt(jump, 4, false, true),
      valueAt(jump, 2),
      valueAt(jump, 2, true),
      valueAt(jump, 9),
      valueAt([], 1),
    ],
    [0.5, 1, 0.5, 0, 0.5, 0],
  )
  // At u = 0.25 the result isn't the exact curve but a line between the ends of pieces 4 and 5: x
  // runs from 0.2266 to 0.2924 and the value from 0.15625 to 0.2319, which gives 0.18321.
  assert.deepEqual(
    [0.5, 0.25].map((u) => curvedValue(u, 0, 1, [0.25, 0, 0.75, 1]).toFixed(5)),
    ['0.50000', '0.18321'],
  )
})

test('the song has a tempo map or a signature map only when its lanes say more than one value', () => {
  const song = new Song()
  song.set(SONG_ID, { tempo: 99 })
  const tempo = song.lane(MASTER_ID, 'mixer:Tempo', [
    [0, 80],
    [4, 80],
  ])
  const signature = song.lane(MASTER_ID, 'mixer:TimeSignature', [[-63072000, 200]], 'enum')
  // Two equal tempo points and a single signature point make no map, and the tempo stays the
  // song's own 99, not the lane's 80.
  const plain = songTimeOf(song.doc)
  assert.deepEqual([plain.tempo, plain.tempoMap, plain.sigMap], [99, undefined, undefined])
  song.doc.apply({ op: 'splice', id: tempo, from: 8, to: 8, points: [[8, 90]] })
  song.doc.apply({ op: 'splice', id: signature, from: 6, to: 6, points: [[6, 302]] })
  // One differing point each brings both maps to life. The tempo is now the lane's first value,
  // and the signature that was stored far before the song starts is given at beat 0.
  const { tempo: first, sigNum, sigMap } = songTimeOf(song.doc)
  assert.deepEqual(
    [first, sigNum, sigMap],
    [
      80,
      3,
      [
        { beat: 0, num: 3, den: 4 },
        { beat: 6, num: 6, den: 8 },
      ],
    ],
  )
})

test('lanes and envelopes become the curves of a render', () => {
  // Position 4 of the stored loop switches the envelope's own loop on or off. Switched on, this
  // one starts at beat 1, runs to 3 and wraps to 0, so a 4-beat render reads 1 to 3 and then 0 to
  // 2.
  const ownLoop = (on: number): Props => ({ loop: [0, 3, 1, 0, on, 0, 0, 3] })
  // Each case has the clip's props, what is drawn, and the expected text. In the first, the clip
  // starts at 8, so the lane's beats shift by -8; the neighbours at 4 and 40 are kept for the
  // slopes at the edges, while 0 and 50 go. The session loop renders 4 beats twice, hence the jump
  // at 4. Modulation scales the resting 0.8: 1 keeps it, 0 halves it and -1 silences it, and the
  // last point returns to 0.8.
  const cases: [Props, (ids: Ids) => unknown, string[]][] = [
    [
      { start: 8 },
      ({ song, track, synth }) =>
        song.lane(track, `${synth}:1`, [
          [0, 1],
          [4, 2],
          [9, 3],
          [40, 4],
          [50, 5],
        ]),
      ['70f -4:0.2 1:0.3 32:0.4'],
    ],
    [SESSION_LOOP, ({ song, track, synth }) => song.lane(track, `${synth}:1`, [[0, 1]]), []],
    [
      SESSION_LOOP,
      ({ song, clip, synth }) =>
        song.envelope(clip, `${synth}:1`, [
          [0, 0],
          [8, 10],
        ]),
      ['70f 0:0 4:0.5 4:0 8:0.5'],
    ],
    [
      {},
      ({ song, clip, synth }) =>
        song.envelope(clip, `${synth}:2`, [
          [0, 1],
          [2, 3],
          [9, 0],
        ]),
      ['71e 0:0.25 2:0.75 4:0.75'],
    ],
    [
      {},
      ({ song, clip, synth }) =>
        song.envelope(
          clip,
          `${synth}:1`,
          [
            [0, 0],
            [3, 3],
          ],
          ownLoop(1),
        ),
      ['70f 0:0.1 2:0.3 2:0 4:0.2'],
    ],
    [
      {},
      ({ song, clip, synth }) => song.envelope(clip, `${synth}:1`, [[0, 0]], ownLoop(0)),
      ['an envelope of Synth in the clip has a loop of its own'],
    ],
    [
      {},
      ({ song, clip }) => [0, 130].map((n) => song.envelope(clip, `midi:${n}`, [[0, 9]])),
      ['ctl-2 0:9 4:9'],
    ],
    [
      {},
      ({ song, clip, synth }) =>
        song.envelope(clip, `${synth}:1:mod`, [
          [0, 1],
          [1, -1],
          [2, 0],
        ]),
      ['70f 0:0.8 1:0 2:0.4 4:0.4 4:0.8'],
    ],
    [
      {},
      ({ song, clip, synth }) => song.envelope(clip, `${synth}:2:mod`, [[0, 1]]),
      ['the clip modulates a knob of Synth'],
    ],
    [
      {},
      ({ song, track, synth }) => song.lane(track, `${synth}:3`, [[0, 1]]),
      ["its automation of Synth names a knob the session can't place (its Configure isn't known)"],
    ],
  ]
  for (const [props, draw, expected] of cases) {
    const ids = small(props)
    draw(ids)
    assert.deepEqual(curvesOf(ids), expected)
  }
})

test('while the clip plays, its envelope replaces or scales the lane', () => {
  // The clip covers beats 2 to 2.125 of a ramp from 0 to 1 over 4 beats, so the lane stands at 0.5
  // when it starts. The replacing envelope needs that 0.5 as an extra point, or the ramp would
  // bend towards 0 before the clip. Modulation by 0 halves the lane: 0.515625 / 2 = 0.2578 at the
  // sample on 0.0625.
  const cases = [
    ['1', '70f -2:0 0:0.5 0:0 0.125:0 2:1'],
    ['1:mod', '70f -2:0 0:0.25 0.0625:0.2578 0.125:0.2656 2:1'],
  ]
  for (const [target, expected] of cases) {
    const ids = small({ start: 2, length: 0.125 })
    ids.song.lane(ids.track, `${ids.synth}:1`, [
      [0, 0],
      [4, 10],
    ])
    ids.song.envelope(ids.clip, `${ids.synth}:${target}`, [[0, 0]])
    assert.deepEqual(curvesOf(ids), [expected])
  }
})

test('a drawn Device On is a curve on Windows and a reason elsewhere', () => {
  const ids = small()
  const { song, track, synth, clip } = ids
  song.set(synth, { 'p:0': 0 })
  song.lane(
    track,
    `${synth}:0`,
    [
      [0, 0],
      [6, 0.7],
    ],
    'bool',
  )
  // The lane gives no reason of its own here; both come from the chain's check of the plug-in.
  assert.deepEqual(curvesOf(ids), ['Synth is switched off', "Synth's Device On is automated"])
  // The stored 0.7 reaches the threshold of 0.5 and so becomes 1. The curve has id 0 and kind `o`,
  // and the switch being off at rest is no longer a reason, since the curve takes over.
  assert.deepEqual(curvesOf(ids, 'win32'), ['0o 0:0 6:1'])
  assert.deepEqual(
    (['darwin', 'win32'] as const).map((on) => new RenderModel(on).unitOff(song.doc, synth)),
    [true, false],
  )
  song.envelope(clip, `${synth}:0`, [[0, 1]])
  assert.equal(curvesOf(ids).at(-1), "the clip automates Synth's Device On")
  // The clip's envelope holds 1 over beats 0 to 4, and the lane's point at 6, after the clip,
  // survives.
  assert.deepEqual(curvesOf(ids, 'win32'), ['0o 0:1 4:1 6:1'])
})

test("the curves that are laid out for one clip don't fill the memory", () => {
  const { song, track, synth } = small()
  // Five ids make indexes 1 to 5 placeable, so the limit is what stops the fifth curve and not an
  // unknown knob.
  song.set(synth, { 'x:configure': '1 2 3 4 5' })
  const clip = song.clip(track, [], { start: 8, length: 4096, looping: true, loopEnd: 1 })
  // All 60 points lie strictly inside the one-beat loop. Over 4096 passes that is 245,760 points a
  // curve: four curves (983,040) must still fit into the shared budget, and a fifth (1,228,800)
  // must not.
  const points = Array.from({ length: 60 }, (_, n): [number, number] => [(n + 1) / 64, n % 2])
  for (let knob = 1; knob <= 5; knob++) song.envelope(clip, `${synth}:${knob}`, points)
  const { params, inexact } = new RenderModel('darwin').effectExactOf(
    song.doc,
    track,
    [pluginOf(song.node(synth))!],
    song.node(clip),
    { mode: 'once', length: 4096, notes: [] },
    songTimeOf(song.doc),
  )
  assert.equal(params.length, 4)
  assert.deepEqual(inexact, [{ index: 0, why: TOO_MUCH_WHY }])
})

test('what reaches a plug-in from elsewhere makes its render inexact', () => {
  // The device sits on an audio track of its own, so a reason shows that the whole song is
  // searched for mappings and not just the plug-in's track.
  const lfo = ({ song, synth }: Ids, kind: number): unknown =>
    song.add('device', song.track('audio'), {
      className: 'MxDeviceAudioEffect',
      'mx:Map': `${kind}|${synth}:1`,
    })
  // A case without a text expects the render to stay exact: a mapping of kind 3 moves nothing, and
  // 6411357 is a side chain without an input.
  const cases: [(ids: Ids) => unknown, string?][] = [
    [(ids) => lfo(ids, 3)],
    [(ids) => lfo(ids, 1), 'a Max device or an LFO moves a knob of Synth'],
    [({ song, synth }) => song.set(synth, { 'x:side_chain': 6411357 })],
    [({ song, synth }) => song.set(synth, { 'x:side_chain': 2 }), 'Synth listens to a side chain'],
    [
      ({ song, synth }) => song.set(synth, { pluginId: '67ddc641' }),
      'Synth masters only what plays in Live',
    ],
    [
      ({ song, track }) => song.track('midi', { name: 'Keys', outType: `t:${track}` }),
      'the track “Keys” sends it MIDI too',
    ],
    [
      ({ song, track }) => song.set(track, { inType: `t:${song.track()}`, monitor: 0 }),
      'it plays the MIDI of another track (its input, monitored)',
    ],
    [({ song, clip }) => song.set(clip, { groove: 'Swing' }), 'the clip plays with a groove'],
    [
      ({ song, clip }) =>
        song.envelope(clip, 'midi:3', [[0, 1]], { loop: [0, 1, 0, 0, 0, 1, 0, 1] }),
      'a MIDI Ctrl envelope of the clip has a loop of its own',
    ],
  ]
  for (const [edit, why] of cases) {
    // One model sees the song before and after: the reason must not hide behind a kept result.
    const ids = small()
    const model = new RenderModel('darwin')
    model.rendersOf(ids.song.doc, ids.track)
    edit(ids)
    const { exact, inexactFrom } = model.rendersOf(ids.song.doc, ids.track).clips[0]!
    // `inexactFrom` is 0 when the only plug-in is inexact, and 1, the number of plug-ins, when
    // none is.
    assert.deepEqual([exact.inexact, inexactFrom], why ? [[{ index: 0, why }], 0] : [[], 1])
  }
})

test('an LFO on a MIDI effect in front of a plug-in makes its render inexact', () => {
  const song = new Song()
  const track = song.track()
  const pitch = song.effect(track, 'MidiPitcher', { Pitch: 12 }, { name: 'Octave' })
  song.plugin(track)
  song.clip(track, [[60, 0, 1]])
  const model = new RenderModel('darwin')
  // Reads through the same model each time, so the second call also proves that a new device
  // elsewhere on the track isn't missed.
  const reasons = () => model.rendersOf(song.doc, track).clips[0]!.exact.inexact
  assert.deepEqual(reasons(), [])
  song.add('device', track, { className: 'MxDeviceAudioEffect', 'mx:Map': `1|${pitch}:1` })
  const why = 'a Max device or an LFO moves a knob of Octave'
  // The moved device is the MIDI effect, yet the reason carries index 0, the plug-in that its
  // notes go into.
  assert.deepEqual(reasons(), [{ index: 0, why }])
})

test("a rack's macro moves the knobs that it is mapped to", () => {
  const { song, track, synth, clip } = small()
  song.lane(track, 'rack:1', [[0, 127]])
  // Answers the same three hits for whatever target it is asked. The macro's 127 maps to the top
  // of `from`, 1, which is half of `max` 2, hence 0.5. A hit with a `why` becomes a reason, and
  // one for a device outside the chain is ignored.
  const inner: InnerTargets = {
    of: () => [
      { deviceId: synth, id: 5, kind: 'f', max: 2, from: [0, 1] },
      { deviceId: synth, why: 'no' },
      { deviceId: 'other', why: 'not of this chain' },
    ],
  }
  const { doc } = song
  const playback = { mode: 'once' as const, length: 4, notes: [] }
  const plugins = [pluginOf(song.node(synth))!]
  const exact = new RenderModel('darwin').effectExactOf(
    doc,
    track,
    plugins,
    song.node(clip),
    playback,
    songTimeOf(doc),
    undefined,
    inner,
  )
  assert.deepEqual(exact.params, [
    { deviceId: synth, id: 5, kind: 'f', points: [{ beat: 0, value: 0.5 }] },
  ])
  assert.deepEqual(exact.inexact, [{ index: 0, why: 'no' }])
})
