/*
 * Checks the exact wording of the label functions against tables of inputs and expected words. One
 * small document is built when the module loads and is shared by the tests that look up nodes; no
 * test edits it, so their order doesn't matter. Ids such as t001 and d001 in the rows refer to
 * that document, and "gone" is an id it lacks. Changing a name or parameter in the setup therefore
 * changes the expected words in several tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { envelopeId, laneId } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { DEVICE_SETTING_LABELS, MELD_TARGETS, WAVETABLE_TARGETS } from './device-settings.ts'
import { keyLabel, routingLabel } from './key-labels.ts'
import { label, place } from './node-labels.ts'
import { conflictLabel, nodePath } from './node-paths.ts'
import { fmt } from './phrases.ts'
import { chainLabel, chainPlace, maxMapLabel, nestedMaxMapLabel } from './rack-labels.ts'
import { MIDI_CLIP, Session, create, envelope, lane, notes } from './session.testing.ts'
import { settingLabel } from './setting-label.ts'
import { automationTargetLabel, envelopeName, laneName, targetOwner } from './target-labels.ts'

const session = new Session()
// The odd names are deliberate input: the spaces around Bass and Kick must be trimmed, and the
// name made of spaces must count as none. The Drums device lists one parameter, so index 0 has a
// name and higher ones need a number.
session.edit(
  create('track', 't001', { kind: 'midi', name: '  Bass  ' }),
  create('track', 't002', { kind: 'midi', name: '   ' }),
  create('return', 'r001', { name: 'A-Reverb' }),
  create('clip', 'c001', MIDI_CLIP),
  ...notes('c001', 1),
  envelope('c001', 'mixer:volume'),
  lane('t001', 'mixer:pan'),
  create('device', 'd001', {
    className: 'DrumGroupDevice',
    name: 'Drums',
    params: [{ n: 'On', min: 0, max: 1 }],
    'c:0:name': ' Kick ',
  }),
  create('device', 'd002', { className: 'OriginalSimpler' }),
)
const doc = session.ben

/** Each row is what is asked and the words it must give. */
function table(say: (asked: string) => string, rows: Record<string, string>): void {
  // The input doubles as the failure message, so a broken row names itself. Only own properties
  // are walked, which lets "constructor" be a row like the others.
  for (const [asked, words] of Object.entries(rows)) assert.equal(say(asked), words, asked)
}

// Numbers keep at most two decimals, and halves round away from zero: -0.125 gives -0.13, where
// Math.round on -12.5 would give -12. A tiny negative must read "0", not "-0". Strings keep their
// spaces, and an array reads as the dash.
test('labels of values', () => {
  const rows = [
    [3, '3'],
    [2.5, '2.5'],
    [0.125, '0.13'],
    [-0.125, '-0.13'],
    [0.001, '0'],
    [-0.001, '0'],
    [99.999, '100'],
    [' a ', '“ a ”'],
    ['', '“”'],
    [true, 'on'],
    [null, '—'],
    [undefined, '—'],
    [[1], '—'],
  ]
  for (const [value, words] of rows) assert.equal(fmt(value), words)
})

// Each row gives the label and then the place, which adds the kind for tracks and returns only.
// t002 falls back to words for its type, d002 to its class name.
test('labels of nodes and their places', () => {
  table((id) => `${label(doc.get(id))} | ${place(doc.get(id))}`, {
    t001: '“Bass” | track “Bass”',
    t002: 'a track | a track',
    r001: '“A-Reverb” | return track “A-Reverb”',
    d002: 'OriginalSimpler | OriginalSimpler',
    master: 'the Main track | the Main track',
    gone: 'an item | an item',
  })
  // The song is left out of paths, so an unknown id and the song itself both end with an empty
  // path and read "the song".
  table((id) => nodePath(doc, id), {
    'c001-n0': '“Bass” › a clip › a note',
    d001: '“Bass” › “Drums”',
    master: 'the Main track',
    song: 'the song',
    gone: 'the song',
  })
})

test('a damaged tree gives a path and never hangs', () => {
  const node = (id: string, parent: string): DocNode => {
    return { id, type: 'track', parent, order: null, props: { name: id } }
  }
  // "loop" and "back" are each other's parent, and the parent of "lost" doesn't exist: the two
  // ways in which a walk upwards can go wrong.
  const nodes = new Map(
    [node('loop', 'back'), node('back', 'loop'), node('lost', 'gone')].map((n) => [n.id, n]),
  )
  const damaged = { get: (id: string) => nodes.get(id) } as unknown as Doc
  // The walk takes "loop", puts "back" before it, meets "loop" again and stops, so each appears
  // once.
  assert.equal(nodePath(damaged, 'loop'), '“back” › “loop”')
  assert.equal(nodePath(damaged, 'lost'), '“lost”')
})

test('labels of keys', () => {
  // Fixes the node first and returns a function of the key, the shape that table asks for.
  const on = (id: string) => (key: string) => keyLabel(doc, doc.get(id), key)
  table(on('t001'), {
    volume: 'volume',
    'send:r001': 'send to “A-Reverb”',
    'send:gone': 'send to an item',
    'sendOn:r001': 'send to “A-Reverb” switched on',
    'ov:send:r001': 'automation override of send to “A-Reverb”',
    '@move': 'position',
    constructor: 'constructor',
  })
  // p:0 finds its name in the device's list and p:3 lies beyond it. Chains count from 0 in the
  // key, so "1.0" is in chain 2, while return chains get letters and "r0" is A. loopSig has no
  // colon and so takes its name from the general list.
  table(on('d001'), {
    'p:0': 'On',
    'p:3': 'parameter 4',
    'x:macro_name.0': 'the name of Macro 1',
    'c:0:volume': 'chain 1 volume',
    'n:0a1b2c:1.0:OriginalSimpler:7': 'a knob of the Simpler in chain 2',
    'n:0a1b2c:r0.0:Eq8:e.hi_quality': 'HQ of the EQ Eight in return chain A',
    'np:0a1b2c:1.0:s': 'the sound of a plug-in inside',
    loopSig: 'loop',
  })
  // Breakpoints and levels are stored from 0 and spoken from 1: bp1 is breakpoint 2 and level20 is
  // level 21. The number of a curve handle is kept, so Control1Y stays handle 1.
  table(on('song'), {
    'nt:strum.bp1Control1Y': "Strum's breakpoint 2 curve handle 1 y",
    'nt:timewarp.bp2Active': "Time Warp's breakpoint 3 on/off",
    'nt:pitchfilter.pc1': "Pitch Filter's C#",
    'nt:span.chordThreshold': "Span's chord threshold",
    'nt:shape.level20': "Shape's drawn level 21",
    'nt:ornament.flamEnabled': "Ornament's Flam",
  })
  assert.equal(keyLabel(doc, doc.get('c001'), 'ws:preserve'), 'Beats Preserve')
})

test('labels of what a conflict is about', () => {
  assert.equal(
    conflictLabel(doc, 't001', ['volume', 'info'], 'value'),
    '“Bass” › volume, info text',
  )
  // Two keys with the same label must be named once.
  assert.equal(
    conflictLabel(doc, 'song', ['sigNum', 'sigDen'], 'value'),
    'the song › time signature',
  )
  // For a conflict of another kind than "value" the keys are ignored and the path stands alone.
  assert.equal(conflictLabel(doc, 't001', ['volume'], 'delete'), '“Bass”')
  const pan = laneId('t001', 'mixer:pan')
  // "points" is left out because the path already ends with the automation's name; the envelope's
  // loop below is still named.
  assert.equal(conflictLabel(doc, pan, ['points'], 'value'), '“Bass” › the Pan automation')
  const volume = envelopeId('c001', 'mixer:volume')
  assert.equal(
    conflictLabel(doc, volume, ['loop'], 'value'),
    '“Bass” › a clip › the Volume envelope › loop',
  )
  // With the node gone there is nothing to name the key on, so only the fallback path is left.
  assert.equal(conflictLabel(doc, 'gone', ['volume'], 'value'), 'the song')
})

test('labels of routings', () => {
  table((value) => routingLabel(doc, value), {
    't:t001': '“Bass”',
    't:gone': 'an item',
    ext: "this computer's own",
    'none:2': 'nothing',
    other: '“other”',
  })
})

test('labels of racks, chains and Max mappings', () => {
  // An empty or unreadable chain gives a question mark instead of an error or a wrong number.
  table(chainPlace, { 0: 'chain 1', r2: 'return chain C', '': 'chain ?', x: 'chain ?' })
  table(chainLabel, {
    'c:0:send1': 'chain 1 send B',
    'c:0:z.send_on.0': 'chain 1 send A on/off',
    'c:0:z.key_fade_max': 'chain 1 key zone fade end',
    'c:r1:mute': 'return chain B mute',
    'c:0a1b2c:0.1.2:volume': 'a chain of a rack in chain 1 volume',
  })
  // The rows here and in the next table hold the edges of the numbered maps: obj-7.1 is Map 1 and
  // obj-14.1 is Map 8, while obj-6.1 and obj-15.1 get the general words.
  table(maxMapLabel, {
    'mx:obj-14.1::x': 'what its Map 8 points at',
    'mx:obj-15.1::x': 'what it is mapped to',
    'mx:obj-6.1::x': 'what it is mapped to',
  })
  table(nestedMaxMapLabel, {
    'nm:0a1b2c:0.1:MxDeviceInstrument:obj-7.1::x':
      'what Map 1 of the Max Instrument in chain 1 points at',
    'nm:0a1b2c:0.1:MxDeviceInstrument:obj-7.12': 'what the Max Instrument in chain 1 is mapped to',
  })
})

test('labels of automation targets', () => {
  // A missing device leaves the parameter's name without an owner. The “Kick” row depends on the
  // chain name set on d001. For "midi:" the controller is the number less 2, so 2 is CC 0 and 129
  // is CC 127, with other meanings on either side at 0 and 130.
  table((target) => automationTargetLabel(doc, target), {
    'd001:0': '“Drums” On',
    'd001:4': '“Drums” parameter 5',
    'd001:a/b/FilterFreq#2': '“Drums” Filter Freq',
    'd001:0:mod': '“Drums” On modulation',
    'gone:FilterFreq': 'Filter Freq',
    'd001:n:0a1b2c:1.0:OriginalSimpler:4': '“Drums” › Simpler (chain 2) parameter 5',
    'd001:n:0a1b2c:0.0:AutoPan2:0': '“Drums” › Auto Pan parameter 1',
    'd001:n:0a1b2c:0.0.1.0:Eq8:0': '“Drums” › EQ Eight (in a rack in chain 1) parameter 1',
    'd001:c:0a1b2c:0:volume': '“Drums” › “Kick” Volume',
    'd001:c:0a1b2c:r0:send1': '“Drums” › return chain A Send B',
    'gone:c:0a1b2c:0.1.2:speaker': 'a chain of a rack in chain 1 Activator',
    'mixer:send:r001': '“A-Reverb” send',
    'mixer:send:gone': 'a send',
    'mixer:SomeNewThing': 'Some New Thing',
    'song:GlobalGrooveAmount': 'Global Groove Amount',
    'midi:0': 'Pitch Bend',
    'midi:2': 'CC 0',
    'midi:129': 'CC 127',
    'midi:130': 'Program Change',
    'midi:x': 'MIDI Ctrl',
    'clip:pitch': 'Transposition',
    nothing: 'nothing',
  })
  assert.equal(envelopeName(doc, 'clip:gain'), 'the Gain envelope')
  assert.equal(envelopeName(doc, 'clip:benv'), 'the Transient Envelope')
  assert.equal(laneName(doc, null), 'automation')
  // targetOwner may give null and table compares strings, hence String. A send belongs to its
  // return, with or without ":mod"; an empty id before the colon counts as no owner.
  table((target) => String(targetOwner(target)), {
    'd001:3:mod': 'd001',
    'd001:c:0a1b2c:0:volume': 'd001',
    'mixer:send:r001:mod': 'r001',
    'mixer:volume': 'null',
    ':3': 'null',
    nothing: 'null',
  })
})

test('labels of device settings', () => {
  // Several rows come in pairs around the end of a range: note.11 is B but note.12 has no note
  // name, ctrl9 is understood but ctrl10 is only spaced out, and wtmod.51 is the last named target
  // while 52 gets a number.
  table(settingLabel, {
    'note.11': 'note B',
    'note.12': 'note 12',
    'sat.0': 'Saturator of slot 1',
    'band_level.3': "band 4's level",
    'ctrl0.1.amount': "the MIDI controller 1 routing's amount 2",
    'ctrl9.9.target': "the MIDI controller 10 routing's destination 10",
    'ctrl10.0.target': 'ctrl10 0 target',
    'relvel.0.target': "the Release Velocity routing's destination 1",
    'harmonics.1.count': "the harmonics oscillator B's user waveform uses",
    'harmonics.0.63': "harmonic 64 of oscillator A's user waveform",
    'decay_slope.1': "the decay curve of oscillator B's envelope",
    'release_level.0': "the level oscillator A's release ends at",
    'auxenv.1.target': "the Aux envelope's destination 2",
    'wtmod.51': 'the modulation of Glide',
    'wtmod.52': 'the modulation of target 53',
    'meldmod.25': 'the modulation of B Detune',
    'mxparam.0a1b2c3d.4': "its patch's stored setting 5",
    'midi_outputs.0.routing_type': 'where MIDI output 1 goes',
    'audio_inputs.1.routing_channel': 'the channel of audio input 2',
    'zone.0a1b2c3d.4.sustain_crossfade': "the sustain loop's crossfade of zone 5",
    'zone.0a1b2c3d.4.fine_tune': 'Fine Tune of zone 5',
    'variation.0.3': 'Macro 4 in macro variation 1',
    'variation.1.auto': "the number in macro variation 2's name",
    'custom_float_name.0': 'the name of Custom B',
    custom_float_target_1: 'the CC of Custom C',
    'exclude_from_rand.2': 'Macro 3 left out of Rand',
    'matrix.filter_freq.lfo1': 'the modulation of Filter Freq by LFO 1',
    'matrix.lfo2_rate.env': 'the modulation of LFO 2 Rate by the envelope',
    'analyzer.note.3': "the analyzer's note D#",
    hi_quality: 'HQ',
    'some.new_setting': 'some new setting',
    constructor: 'constructor',
  })
  // Fixed sizes make an entry that is lost or added by accident fail here; whoever changes these
  // tables on purpose must change the numbers too. The target lists are read by position, so a
  // missing entry would shift the names after it.
  assert.equal(Object.keys(DEVICE_SETTING_LABELS).length, 129)
  assert.deepEqual([WAVETABLE_TARGETS.length, MELD_TARGETS.length], [52, 50])
})
