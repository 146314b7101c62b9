import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { test } from 'node:test'
import { MASTER_ID, SONG_ID } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { quantize } from '../base/digests.ts'
import { TOO_MUCH_WHY } from '../base/limits.ts'
import { RenderModel } from '../model/render-model.ts'
import { signaturesOf } from '../model/signatures.testing.ts'
import { NO_LENGTH_WHY } from '../notes/reasons.ts'
import { SESSION_LOOP, Song, file, shown } from '../song.testing.ts'
import type { Effect, NoteRow } from '../song.testing.ts'
import { busFeedTracks } from './bus-feed.ts'
import { passageSig, stepOf } from './capture-steps.ts'
import { keptCapture, orphanStepProps, stepKeys, withTempo } from './clip-keys.ts'
import { lackingRuns, planSteps, stepsToMake } from './step-plan.ts'
import type { ClipRenders } from './types.ts'

const sha = (text: string, digits = 32): string =>
  createHash('sha256').update(text).digest('hex').slice(0, digits)

class Track extends Song {
  readonly id = this.track()
  readonly synth: string
  readonly own: string

  constructor(notes: NoteRow[], clip: Props = {}, effects: Effect[] = []) {
    super()
    for (const effect of effects) this.effect(this.id, ...effect)
    this.synth = this.plugin(this.id)
    this.own = this.clip(this.id, notes, clip)
  }

  renders(platform: NodeJS.Platform = 'darwin'): ClipRenders {
    return new RenderModel(platform).rendersOf(this.doc, this.id).clips[0]!
  }

  reasons(platform?: NodeJS.Platform): string[] {
    return this.renders(platform).exact.inexact.map(({ why }) => why)
  }
}

test('signatures are taken over the texts that every peer writes', () => {
  const song = new Track([[60, 0.5, 1]], { start: 8 })
  const playback = sha('[120,4,4,"once",4,[[60,0.5,1,100]]]', 64)
  const clip = sha('[7,256,18,8,null,null,[4,4],[],[[60,0.5,1,100,64,0]]]')
  const state = 'a'.repeat(64)
  assert.equal(
    song.renders().sig,
    sha(`[3,[["vst3","0123abcd","${state}"]],"${playback}",["${clip}","${sha('[]')}"]]`),
  )
  const part = sha(
    '[[120,4,4,null],"once",4,["arrangement",false,null,null,null,null,4],null,[[60,0.5,1,100,false,1,0,null]],[]]',
    64,
  )
  const [step] = new RenderModel('darwin').liveRendersOf(song.doc, song.id).clips[0]!.steps
  assert.equal(step?.sig, sha(`["live",2,["plugin:vst3:0123abcd:${state}"],[null],"${part}"]`))
  song.set(song.synth, { pluginId: 'Old' })
  assert.deepEqual(song.renders().exact.digests.plugins, [sha('[["vst2 2"],[]]')])
  assert.equal(
    JSON.stringify(quantize({ b: 0.1 + 0.2, a: [-1234567.5, 12345675] })),
    '{"a":[-1234568,12345680],"b":0.3}',
  )
})

// A failure here means that what sessions already hold no longer counts as current: raise the version
// constant of the part that changed, or undo the change.
test('the signatures that sessions have stored stay valid', () => {
  const song = new Track([[60, 0.5, 1]], { start: 8, groove: 'Swing' }, [
    ['MidiArpeggiator', { Style: 4 }],
  ])
  song.set(SONG_ID, { groove: 0.7 })
  song.add('groove', SONG_ID, { name: 'Swing', timing: 0.3 })
  song.lane(MASTER_ID, 'mixer:Tempo', [
    [0, 90],
    [16, 120, 0.2, 0, 0.8, 1],
  ])
  song.envelope(song.own, `${song.synth}:1`, [[0, 2]])
  const audio = song.track('audio')
  const rack = song.add('device', audio, {
    className: 'AudioEffectGroupDevice',
    'np:0a0a0a:0.1:v': '0123abcd:1:2',
    'np:0a0a0a:0.1:s': file('c'),
    'np:0a0a0a:0.1:k': 'audio_effect',
    'n:0a0a0a:0.0:Eq8:3': 0.1,
    'x:view_mode': 1,
  })
  song.lane(audio, `${rack}:n:0a0a0a:0.0:Eq8:3`, [[9, 1]])
  song.clip(audio, [], { start: 4, file: file('b'), gain: 0.3 })
  song.plugin(song.add('return', SONG_ID, {}))
  const sigs = signaturesOf(new RenderModel('win32'), song.doc)
  assert.equal(sigs.length, 11)
  assert.equal(sha(sigs.join()), '2767b9df2ea94c6156873a1893ddd577')
})

test('a clip behind Chord, Scale and Arpeggiator', () => {
  const song = new Track(
    [
      [60, 0, 2],
      [62, 2, 1],
    ],
    SESSION_LOOP,
    [
      ['MidiChord', { Shift1: 4, Shift2: 7 }],
      ['MidiScale', { InternalScale: 2 }],
      ['MidiArpeggiator', { Style: 2 }],
    ],
  )
  const { playback, exact, inexactFrom } = song.renders()
  const round = [60, 63, 67, 63, 62, 65].map((pitch, n) => ({
    pitch,
    start: n / 2,
    duration: 0.25,
    velocity: 100,
  }))
  assert.deepEqual(playback, { mode: 'loop', length: 4, notes: round })
  assert.equal(
    shown(exact.notes),
    shown([...round, ...round.map((n) => ({ ...n, start: n.start + 4 }))]),
  )
  assert.equal(inexactFrom, 1)
})

test("a step's signature changes with its sound and with nothing else", () => {
  const song = new Track([[60, 0, 1]])
  const { id, synth, own, doc } = song
  const echo = song.plugin(id)
  const note = doc.children(own, 'note')[0]!.id
  const model = new RenderModel('darwin')
  const sigs = (): string[] =>
    [model.rendersOf(doc, id), model.liveRendersOf(doc, id)].flatMap(({ clips }) =>
      clips[0]!.steps.map(({ sig }) => sig),
    )
  // The two render steps, then the two capture steps.
  const cases: [() => unknown, string][] = [
    [() => song.set(note, { velocity: 90 }), 'xxxx'],
    [() => song.set(SONG_ID, { tempo: 121 }), 'xxxx'],
    [
      () =>
        song.lane(MASTER_ID, 'mixer:Tempo', [
          [0, 121],
          [2, 90],
        ]),
      'xxxx',
    ],
    [() => song.set(synth, { pluginState: file('b') }), 'xxxx'],
    [() => song.envelope(own, `${synth}:1`, [[0, 1]]), 'xxxx'],
    [() => song.set(echo, { pluginState: file('b') }), '-x-x'],
    [() => song.lane(id, `${echo}:1`, [[0, 1]]), '-x-x'],
    [() => song.set(own, { name: 'Verse', color: 5 }), '----'],
    [() => song.set(id, { name: 'Lead', color: 5, volume: 0.1 }), '----'],
    [() => song.set(synth, { name: 'Mine' }), '----'],
    [() => song.envelope(own, 'mixer:volume', [[0, 1]]), '----'],
  ]
  for (const [edit, expected] of cases) {
    const before = sigs()
    edit()
    assert.equal(
      sigs()
        .map((sig, n) => (sig === before[n] ? '-' : 'x'))
        .join(''),
      expected,
      String(edit),
    )
  }

  const [first, last, captured] = sigs() as [string, string, string]
  const keys = stepKeys([{ deviceId: synth }, { deviceId: echo }], 0)
  song.set(own, {
    [keys.file]: file('1'),
    [keys.sig]: first,
    render: file('2'),
    renderSig: 'stale',
  })
  song.set(own, { [`cap@${synth}`]: withTempo(file('3'), 0), [`capSig@${synth}`]: captured })
  const { steps, have, sig, clip } = model.rendersOf(doc, id).clips[0]!
  assert.deepEqual(
    [steps.map(({ current }) => current), have?.sig, sig],
    [[file('1'), undefined], 'stale', last],
  )
  assert.equal(
    stepOf(model.liveRendersOf(doc, id).clips[0]!, synth)?.current,
    model.sessionCaptures(doc).get(captured),
  )
  assert.deepEqual(keptCapture(clip, synth), {
    ref: withTempo(file('3'), 0),
    sig: captured,
    tempo: undefined,
  })
  assert.deepEqual(
    [orphanStepProps(clip, [], []), orphanStepProps(clip, [], [first])],
    [[keys.file, keys.sig], []],
  )
})

test('only an Arrangement clip follows the tempo map', () => {
  for (const [props, expected] of [
    [{}, [false, true]],
    [SESSION_LOOP, [true, false]],
  ] as const) {
    const song = new Track([], props)
    assert.equal(song.renders().exact.anchors, undefined)
    song.lane(MASTER_ID, 'mixer:Tempo', [
      [0, 120],
      [4, 60],
    ])
    const { steady, anchors } = song.renders().exact
    assert.deepEqual([steady, anchors !== undefined], expected)
  }
})

test('an MPE instrument gets a channel for each note, with its expression', () => {
  const song = new Track([
    [60, 0, 2],
    [62, 1, 2],
    [64, 2.5, 0.5],
    [65, 3, 0.5],
    [67, 3, 1],
    [69, 3, 1],
    [71, 3.25, 0.5],
  ])
  song.set(song.synth, { 'x:mpe_enabled': 1, 'x:mpe_last_channel': 3 })
  const first = song.doc.children(song.own, 'note').find(({ props }) => props.pitch === 60)!
  song.set(first.id, {
    expr: {
      '-2': [
        [0, 5, 0, 0, 1, 1],
        [1, 9000, 0, 0, 1, 1],
        [3, 0, 0, 0, 1, 1],
      ],
    },
  })
  const { notes, ctls } = song.renders().exact
  assert.deepEqual(
    notes.map(({ channel }) => channel),
    [1, 2, 3, 1, 2, 3, 1],
  )
  assert.deepEqual(
    ctls.slice(0, 4).map(({ ch, ctl }) => [ch, ctl]),
    [
      [1, -2],
      [1, 74],
      [1, -1],
      [2, -2],
    ],
  )
  assert.deepEqual(
    ctls[0]?.points.slice(0, 4).map(({ beat, value }) => [beat, value]),
    [
      [0, 5],
      [1, 8191],
      [3, 8191],
      [3, 0],
    ],
  )
  song.set(SONG_ID, {
    tuning: { name: 'Just', octave: 1200, cents: [0, 702], ref: [3, 9, 440], range: [0, 0, 8, 0] },
  })
  assert.match(song.reasons().join(), /tuning system/)
  song.set(song.id, { tuned: false })
  assert.deepEqual(song.reasons(), [])
})

test("notes that a render can't play are left to Live", () => {
  const strummed = new Track([[60, 0, 0.2]], {}, [['MidiChord', { Shift1: 4, Strum: 10 }]])
  assert.deepEqual([strummed.reasons('darwin'), strummed.reasons('win32')], [[NO_LENGTH_WHY], []])
  strummed.set(strummed.synth, { 'x:mpe_enabled': 1 })
  assert.deepEqual(strummed.reasons('win32'), [
    "it is an MPE plug-in behind a MIDI effect, which isn't followed here",
  ])
  const long = new Track([[60, 0, 1]], {}, [['MidiNoteLength', { 'Time Length': 0.9 }]])
  assert.match(long.reasons().join(), /more than 6 seconds past the clip/)
  const notes = Array.from({ length: 70 }, (_, n): NoteRow => [n, 0, 1])
  const endless = new Track(notes, { length: 1_000_000, looping: true, loopEnd: 1 })
  assert.deepEqual(endless.reasons(), [TOO_MUCH_WHY])

  const expressive = new Track([[60, 0, 1]], { length: 4096, looping: true, loopEnd: 1 })
  expressive.set(expressive.synth, { 'x:mpe_enabled': 1 })
  assert.deepEqual(expressive.reasons(), [])
  const bend = Array.from({ length: 300 }, (_, n) => [n / 300, n, 0.5, 0.5, 0.5, 0.5])
  expressive.set(expressive.doc.children(expressive.own, 'note')[0]!.id, { expr: { '-2': bend } })
  const { notes: played, ctls, inexact } = expressive.renders().exact
  assert.deepEqual([played.length, ctls], [4096, []])
  assert.deepEqual(inexact, [{ index: 0, why: TOO_MUCH_WHY }])
})

test('each step is made by the peer who can render the longest row up to it', () => {
  const peers = Object.entries({ P1: 'AB', P2: 'BC', P3: 'C' }).map(([id, can]) => ({
    id,
    can: new Set(can),
  }))
  const lines = (list: typeof peers): string[] =>
    planSteps(['A', 'B', 'C'], list).map((line) =>
      line.map(({ id, from }) => `${id}:${from}`).join(),
    )
  assert.deepEqual(lines(peers), ['P1:-1', 'P1:-1,P2:0', 'P2:0,P3:1'])
  assert.deepEqual(stepsToMake(planSteps(['A', 'B', 'C'], peers), [2]), [0, 2])
  assert.deepEqual(lines(peers.slice(1)), ['', '', ''])
  assert.equal(lines(['P2', 'P10'].map((id) => ({ id, can: new Set('A') })))[0], 'P10:-1,P2:-1')
  assert.deepEqual(lackingRuns([false, true, true, false, true]), [
    { from: 1, to: 2 },
    { from: 4, to: 4 },
  ])
})

test("an audio clip's own sound is one part of its signature, and what drives a unit another", () => {
  const song = new Song()
  const track = song.track('audio')
  const echo = song.plugin(track)
  const clip = song.clip(track)
  const model = new RenderModel('darwin')
  const sigs = (): string[] =>
    [track, echo].map((id) => stepOf(model.liveRendersOf(song.doc, track).clips[0]!, id)!.sig)
  const cases: [() => unknown, boolean[]][] = [
    [() => song.set(clip, { name: 'Vox', color: 3, start: 16 }), [false, false]],
    [() => song.envelope(clip, 'mixer:pan', [[0, 1]]), [false, false]],
    [() => song.envelope(clip, `${echo}:1`, [[0, 1]]), [false, true]],
    [() => song.set(clip, { gain: 0.3 }), [true, true]],
  ]
  for (const [edit, expected] of cases) {
    const before = sigs()
    edit()
    assert.deepEqual(
      sigs().map((sig, n) => sig !== before[n]),
      expected,
    )
  }
})

test("a bus's passages change only around an edit of what feeds it", () => {
  const song = new Song()
  const { doc } = song
  const outer = song.track('group')
  const group = song.track('group', { group: outer })
  const track = song.track('midi', { group })
  const send = song.add('return', SONG_ID, {})
  const feeders = (id: string): string[] => busFeedTracks(doc, id).map((node) => node.id)
  assert.deepEqual([outer, group, send, MASTER_ID, track].map(feeders), [
    [group, track],
    [track],
    [outer, group, track],
    [outer, group, track, send],
    [],
  ])

  song.plugin(outer)
  const model = new RenderModel('darwin')
  assert.deepEqual(model.liveRendersOf(doc, outer).clips, [])
  const last = song.clip(track, [], { start: 28 })
  const lengths = [2, 4, 4.5].map(
    (length) => (song.set(last, { length }), model.busFeedOf(doc, outer)?.length),
  )
  assert.deepEqual(lengths, [40, 40, 48])

  const clip = song.clip(track, [[60, 0, 1]], { start: 40, length: 8 })
  const passages = (): string[] => {
    const record = model.liveRendersOf(doc, outer).clips[0]!
    return Array.from({ length: 9 }, (_, k) => passageSig(record, record.steps[0]!, k))
  }
  const cases: [string, Props, string][] = [
    [doc.children(clip, 'note')[0]!.id, { start: 1 }, '567'],
    [clip, { name: 'Chorus' }, ''],
    [track, { name: 'Lead' }, ''],
    [track, { volume: 0.2 }, '012345678'],
  ]
  for (const [id, props, expected] of cases) {
    const before = passages()
    song.set(id, props)
    assert.equal(
      passages()
        .flatMap((sig, k) => (sig === before[k] ? [] : k))
        .join(''),
      expected,
    )
  }
})
