// An evening of edits by one person, batch by batch, with the lines that another reads of each.
import { envelopeId, laneId } from '../base/index.ts'
import type { DocOp } from '../document/index.ts'
import { MIDI_CLIP, create, envelope, lane, notes, remove, set } from './session.testing.ts'

/**
 * Stands for a sample file in the one batch that loads a sample. Sixty-four characters is the
 * length of a SHA-256 digest in hex. The expected line names only the device and its track, so
 * neither the file name nor the size shows up in it.
 */
const FILE = { sha256: 'a'.repeat(64), name: 'Kick.wav', size: 9 }
/**
 * The position in this list is the number that later keys use: p:3, the lane target d001:3 and
 * ov:p:3 all mean Filter Freq. The empty third name is there on purpose: changing p:2 can't be put
 * into words, so the line falls back to “tweaked “Operator” on track “Sub””. Reordering or
 * inserting names would break those expected lines.
 */
const PARAMS = ['On', 'Volume', '', 'Filter Freq'].map((n) => ({ n, min: 0, max: 1 }))
/**
 * A clip in a Session slot, where MIDI_CLIP from the session helpers lies in the arrangement. It
 * refers to scene s001, so that scene has to be created in an earlier batch. The tie also matters
 * at the end: removing s001 is expected to report the deletion of clip “Loop” as well, although
 * that batch holds a single operation.
 */
const SLOT = { kind: 'midi', view: 'session', scene: 's001', length: 4 }

/**
 * Each entry is one batch: first the lines expected from it, then its operations. The batches
 * build on each other and have to be played in order on one Session, because later ones use ids
 * and names from earlier ones; after t001 is renamed, its lines say “Sub” instead of “Bass”. An
 * empty list of lines means that the batch must stay silent. Lines and operations needn't match in
 * number: sigNum and sigDen together give one line, and four operations that switch mute and move
 * the volume give two, worded by the final state.
 */
export const SAMPLE_EDITS: [lines: string[], ...ops: DocOp[]][] = [
  [['set the tempo to 124.5 BPM'], set('song', { tempo: 124.5 })],
  [['changed the time signature to 7/8'], set('song', { sigNum: 7, sigDen: 8 })],
  [['changed the key to D Minor'], set('song', { rootNote: 2, scaleName: 'Minor' })],
  [['turned the metronome on'], set('song', { metronome: true })],
  [['added scene “Verse”'], create('scene', 's001', { name: 'Verse' })],
  [['added MIDI track “Bass”'], create('track', 't001', { kind: 'midi', name: 'Bass' })],
  [['added audio track'], create('track', 't002', { kind: 'audio' })],
  [['renamed a track to “Vox”'], set('t002', { name: 'Vox' })],
  [['added group track “Band”'], create('track', 'g001', { kind: 'group', name: 'Band' })],
  [['put track “Bass” into “Band”'], set('t001', { group: 'g001' })],
  [['routed the output of track “Bass” to its group'], set('t001', { outType: 'group' })],
  [
    ['routed the input of track “Vox” from “Bass”', 'set the monitoring of track “Vox” to Auto'],
    set('t002', { inType: 't:t001', monitor: 1 }),
  ],
  [['added return track “A-Reverb”'], create('return', 'r001', { name: 'A-Reverb' })],
  // Live's own first values.
  [[], set('t001', { 'send:r001': 0, 'sendOn:r001': true, frozen: false, delay: 0, info: null })],
  [['changed the send to “A-Reverb” on track “Bass”'], set('t001', { 'send:r001': 0.5 })],
  [
    ['switched off the send from track “Bass” to “A-Reverb”'],
    set('t001', { 'sendOn:r001': false }),
  ],
  [
    ['created clip “Intro” on track “Bass”', 'added 12 notes to “Intro”'],
    create('clip', 'c001', { ...MIDI_CLIP, name: 'Intro' }),
    ...notes('c001', 12),
  ],
  [
    ['edited 1 note in “Intro”', 'removed 2 notes from “Intro”'],
    set('c001-n0', { pitch: 62 }),
    remove('c001-n1'),
    remove('c001-n2'),
  ],
  [['renamed track “Bass” to “Sub”'], set('t001', { name: 'Sub' })],
  [
    ['added “Operator” to track “Sub”'],
    create('device', 'd001', { className: 'Operator', name: 'Operator', params: PARAMS }),
  ],
  [
    ['changed Filter Freq on “Operator” (track “Sub”)', 'tweaked “Operator” on track “Sub”'],
    set('d001', { 'p:3': 0.7, 'p:2': 0.1 }),
  ],
  [
    ['changed the name of Macro 3 on “Operator” (track “Sub”)'],
    set('d001', { 'x:macro_name.2': 'Wobble' }),
  ],
  [
    ['turned a knob of the Simpler in chain 2 in “Operator” (track “Sub”)'],
    set('d001', { 'n:0a1b2c:1.0:OriginalSimpler:7': 0.2 }),
  ],
  [
    ['changed chain 1 key zone fade end on “Operator” (track “Sub”)'],
    set('d001', { 'c:0:z.key_fade_max': 100 }),
  ],
  [['loaded a sample into “Operator” on track “Sub”'], set('d001', { file: FILE })],
  [['added the “Operator” Filter Freq automation to track “Sub”'], lane('t001', 'd001:3')],
  [
    ['edited the “Operator” Filter Freq automation of track “Sub”'],
    { op: 'splice', id: laneId('t001', 'd001:3'), from: 1, to: 2, points: [[1, 1]] },
  ],
  [['overrode the automation of Filter Freq on “Operator”'], set('d001', { 'ov:p:3': true })],
  [['added the Volume envelope to “Intro”'], envelope('c001', 'mixer:volume')],
  [
    ['gave the Volume envelope of “Intro” a loop of its own'],
    set(envelopeId('c001', 'mixer:volume'), { loop: [0, 4, 0, 0, 1, 4, 0, 4] }),
  ],
  [['muted track “Sub”'], set('t001', { mute: true })],
  [
    ['unmuted track “Sub”', 'changed the volume of track “Sub”'],
    set('t001', { mute: false }),
    set('t001', { volume: 0.4 }),
    set('t001', { mute: true }),
    set('t001', { mute: false, volume: 0.5 }),
  ],
  [['created clip “Loop” on track “Sub”'], create('clip', 'c002', { ...SLOT, name: 'Loop' })],
  // The song's scale is D Minor.
  [[], set('c002', { 'fa.chance': 100, 'scale.on': false, 'scale.root': 2, 'scale.name': 1 })],
  [['changed the follow action of clip “Loop”'], set('c002', { 'fa.on': true, 'fa.a': 4 })],
  [['set the scale of clip “Loop” to D Dorian'], set('c002', { 'scale.root': 2, 'scale.name': 2 })],
  [
    ['added the groove “Swing 16” to the Groove Pool'],
    create('groove', 'gr01', { name: 'Swing 16' }),
  ],
  [
    ['gave clip “Loop” the groove “Swing 16”'],
    set('c002', { groove: 'Swing 16', grooveId: 'gr01' }),
  ],
  // Live reports the first values by itself.
  [[], set('song', { quantizeTo: 1, 'nt:arp.rate': 4 }), set('c002', { 'ws:preserve': 1 })],
  [
    ['set Quantize to 1/8 + 1/8T', "set Arpeggiate's rate to 5"],
    set('song', { quantizeTo: 4, 'nt:arp.rate': 5 }),
  ],
  [['added locator “Drop”'], create('locator', 'l001', { time: 64, name: 'Drop' })],
  [['moved locator “Drop”'], set('l001', { time: 32 })],
  [["assigned track “Sub” to the crossfader's B"], set('t001', { xfade: 2 })],
  [['edited the info text of track “Vox”'], set('t002', { info: 'Dry' })],
  [['linked track “Vox”'], set('t002', { link: 'L1' })],
  [['linked track “Sub” with “Vox”'], set('t001', { link: 'L1' })],
  [
    ['has an offline edit to review: “Sub” › volume'],
    create('conflict', 'x001', { target: 't001', kind: 'value', what: '“Sub” › volume' }),
  ],
  [['kept the offline version of “Sub” › volume'], set('x001', { status: 'mine' })],
  [['deleted device “Operator”'], remove('d001')],
  [['deleted return track “A-Reverb”'], remove('r001')],
  [['deleted track “Band”', 'took track “Sub” out of its group'], remove('g001')],
  [
    ['took the groove “Swing 16” out of the Groove Pool', 'took the groove off clip “Loop”'],
    remove('gr01'),
  ],
  [['deleted scene “Verse”', 'deleted clip “Loop”'], remove('s001')],
  [['deleted track “Sub”'], remove('t001')],
]
