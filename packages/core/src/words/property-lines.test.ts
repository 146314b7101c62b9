/*
 * Checks the wording of single property changes by calling setLine directly with hand-written
 * values. One Session is filled once, and its second copy, ben, supplies the nodes that the lines
 * name. The rows are never applied to the document, so a track keeps its stored name from test to
 * test, and a row can claim a previous value that the document never held. A new row can therefore
 * go anywhere, but changing the shared nodes can change lines in several tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Json } from '../base/index.ts'
import { setLine } from './property-lines.ts'
import { MIDI_CLIP, Session, create } from './session.testing.ts'

/**
 * The new value stands before the old one, which is easy to swap by mistake. A null line means
 * that the change is not reported at all.
 */
type Row = [
  id: string,
  key: string,
  value: Json | undefined,
  prev: Json | undefined,
  line: string | null,
]

const session = new Session()
// The song and the Main track need no create here. Both tracks carry link L, so that linking one
// can name the other. The scene, the second clip and the device have no name, which brings out
// wordings such as “a scene” and “a clip on track “Bass””.
session.edit(
  create('track', 't001', { kind: 'midi', name: 'Bass', link: 'L' }),
  create('track', 't002', { kind: 'midi', name: '2-MIDI', nameOwn: '', link: 'L' }),
  create('return', 'r001', { name: 'Echo' }),
  create('scene', 's001'),
  create('clip', 'c001', { ...MIDI_CLIP, name: 'Intro' }),
  create('clip', 'c002', MIDI_CLIP),
  create('groove', 'gr01', { name: 'Swing 16' }),
  create('device', 'd001', { className: 'Eq8' }, 'master'),
)

function check(rows: Row[]): void {
  for (const [id, key, value, prev, line] of rows) {
    // An id that the session lacks gives undefined here, and setLine then throws on reading its
    // type.
    const node = session.ben.get(id)!
    assert.equal(setLine(session.ben, node, { key, value, prev }), line, `${id}.${key}`)
  }
}

// Null must still pick one wording per property: a null mute reads as unmuted, and a null override
// as re-enabled, because only true counts as overridden.
test('a line built without values is the same for all changes of its property', () => {
  check([
    ['song', 'tempo', null, null, 'set the tempo to — BPM'],
    ['song', 'tuning', null, null, "took the Set's tuning system away"],
    ['t001', 'mute', null, null, 'unmuted track “Bass”'],
    ['t001', 'name', null, null, 'renamed a track to —'],
    ['t001', 'ov:volume', null, null, 're-enabled the automation of the volume on track “Bass”'],
    ['c001', 'fades', null, null, 'changed the fades of clip “Intro”'],
  ])
})

test('lines for changes of the song', () => {
  // Keeping the name but changing the octave from 1200 to 1201 must read as “changed”, whereas no
  // previous tuning reads as “loaded”.
  const tuning = { name: '19-TET', octave: 1200 }
  check([
    ['song', 'tuning', tuning, null, 'loaded the tuning system “19-TET”'],
    ['song', 'tuning', tuning, { ...tuning, octave: 1201 }, 'changed the tuning system “19-TET”'],
    ['song', 'quantizeTo', 9, 1, 'set Quantize to 9'],
    ['song', 'quantizeAmount', 50, 1, 'set the Quantize amount to 50%'],
    ['song', 'launchQuantization', 4, 1, 'set the global launch quantization to 1 Bar'],
    ['song', 'defaultGrooveId', 'gr01', null, "made “Swing 16” the Groove Pool's default groove"],
    ['song', 'defaultGrooveId', 'gone', null, "made a groove the Groove Pool's default groove"],
    ['song', 'setName', 'Evening', null, null],
  ])
})

// Some values run against their wording: tuned going to false switches Bypass Tuning on, and xfade
// 1 is the middle position, with 0 for A.
test('lines for changes of tracks', () => {
  check([
    // The shown name is Live's own: nobody renamed the track.
    ['t002', 'name', '2-MIDI', 'Bass', null],
    ['t002', 'nameOwn', '', 'Bass', 'took the name off track “Bass”'],
    ['r001', 'name', 'Delay', 'Echo', 'renamed return track “Echo” to “Delay”'],
    ['t001', 'kind', 'audio', 'midi', 'made “Bass” an audio track'],
    ['t001', 'tuned', false, true, 'switched on Bypass Tuning of track “Bass”'],
    ['t001', 'link', 'L', null, 'linked track “Bass” with “2-MIDI”'],
    ['t001', 'link', '', 'L', 'unlinked track “Bass”'],
    ['t001', 'xfade', 0, 1, "assigned track “Bass” to the crossfader's A"],
    ['t001', 'xfade', 1, 0, 'took track “Bass” off the crossfader'],
    ['t001', 'send:gone', 1, 0, 'changed a send on track “Bass”'],
    ['t001', 'inCh', '', 'Ch. 1', null],
    [
      'master',
      'ov:panL',
      true,
      false,
      'overrode the automation of left split-stereo pan on the Main track',
    ],
    ['master', 'crossfader', 1, 0, 'moved the crossfader'],
  ])
})

test('lines for changes of scenes, clips and grooves', () => {
  // Comparing against both fades shows which side differs: an added inCurve concerns the fade-in
  // alone, a dropped out resets the fade-out, and two changed lengths give the general line.
  const fades = { in: 1, out: 2 }
  check([
    ['s001', 'fa.a', 1, 0, 'changed the follow action of a scene'],
    ['s001', 'tempo', 90, null, 'edited a scene'],
    ['c002', 'ws:leader', true, false, 'made a clip on track “Bass” the tempo leader'],
    ['c001', 'ws:preserve', 3, 2, 'changed Beats Preserve of clip “Intro”'],
    ['c001', 'onsets', null, [], "put the transients of clip “Intro” back to Live's own"],
    ['c001', 'fades', { xfadeIn: true }, null, 'crossfaded clip “Intro” with the clip before it'],
    ['c001', 'fades', null, { xfadeIn: true }, 'removed the crossfade into clip “Intro”'],
    [
      'c001',
      'fades',
      { ...fades, inCurve: [1, 0] },
      fades,
      'changed the fade-in curve of clip “Intro”',
    ],
    ['c001', 'fades', { in: 1 }, fades, 'reset the fade-out of clip “Intro”'],
    ['c001', 'fades', { in: 2, out: 1 }, fades, 'changed the fades of clip “Intro”'],
    ['c001', 'fades', null, fades, 'reset the fades of clip “Intro”'],
    ['gr01', 'base', 2, 1, 'changed the Base of the groove “Swing 16”'],
    ['gr01', 'file', null, null, null],
  ])
})

// In the nested key, path 1.0 begins with chain index 1, which people read as chain 2, and
// x.voices names a setting instead of a numbered knob.
test('lines for changes of devices', () => {
  check([
    ['d001', 'p:1', 1, 0, 'tweaked Eq8 on the Main track'],
    ['d001', 'c:0:volume', 1, 0, 'changed chain 1 volume on Eq8 (the Main track)'],
    [
      'd001',
      'n:0a1b2c:1.0:Eq8:x.voices',
      4,
      2,
      'changed the number of voices of the EQ Eight in chain 2 in Eq8 (the Main track)',
    ],
    ['d001', 'vp:0a1b2c3d.5', 1, 0, 'edited Eq8 on the Main track'],
  ])
})
