import { deepEqual, equal, notEqual, ok, throws } from 'node:assert/strict'
import { test } from 'node:test'
import { PLAYER_CLASS_ID } from '../presets/index.ts'
import { compareModels, formatReport, verifyModel } from './index.ts'
import type { CompareOptions } from './types.ts'
import { device, knob, liveSet, renumbered, value } from './sets.testing.ts'

const compare = (here: string, there: string, options?: CompareOptions) =>
  compareModels(verifyModel(here), verifyModel(there), options)
const places = (here: string, there: string, options?: CompareOptions): string[] =>
  compare(here, there, options).elements.flatMap(({ diffs }) => diffs.map(({ place }) => place))

const chain = (list: string, tag: string, id: number, devices = ''): string =>
  `<${list}><${tag} Id="${id}"><DeviceChain><Chain><Devices>${devices}</Devices></Chain></DeviceChain></${tag}></${list}>`
const EQ = device('Eq8', 1, `${knob('Gain', '0.1', 70)}${value('SelectedBand', 0)}`)
const REVERB = device('Reverb', 2, value('Serial', 16777216) + value('LomIdView', 41))
const INNER = device('DrumGroupDevice', 5, chain('ReturnBranches', 'ReturnBranch', 6))
const RACK = device('InstrumentGroupDevice', 3, chain('Branches', 'InstrumentBranch', 4, INNER))
/** To the reverb's view, and to something that is gone. */
const POINTERS = [41, 42].map((id) => `<MxDIdRef Id="0">${value('LomId', id)}</MxDIdRef>`).join('')
const MAX = device(
  'MxDeviceAudioEffect',
  8,
  `<IdRefList>${POINTERS}</IdRefList><MxDFullFileDrop Id="0">${value('Name', 'drop')}<FileRef><FileRef>
    ${value('Path', '/ann/kick.wav')}${value('OriginalFileSize', 44)}${value('OriginalCrc', 7)}
  </FileRef></FileRef></MxDFullFileDrop>`,
)
const CLIP = `<MidiClip Id="0"><GrooveSettings>${value('GrooveId', 4)}</GrooveSettings><Notes>
  <KeyTracks><KeyTrack Id="0">
    <Notes><MidiNoteEvent Time="0" Velocity="100" NoteId="1"/><MidiNoteEvent Time="1" Velocity="90" NoteId="2"/></Notes>
    ${value('MidiKey', 60)}
  </KeyTrack></KeyTracks>
  <PerNoteEventList Id="0" NoteId="2" CC="74">${value('Bend', 3)}</PerNoteEventList>
</Notes></MidiClip>`
const LAST_EVENT = '<FloatEvent Id="3" Time="4" Value="0.75"/>'
const LANE = `<AutomationEnvelope Id="0"><EnvelopeTarget>${value('PointeeId', 70)}</EnvelopeTarget>
  <Events><FloatEvent Id="1" Time="4" Value="0.25"/>${LAST_EVENT}</Events></AutomationEnvelope>`
const SONG = liveSet(
  [
    { name: 'All', id: 'all1', tag: 'GroupTrack', number: 10 },
    {
      name: 'Keys',
      id: 'keys',
      number: 11,
      group: 10,
      devices: EQ + REVERB + RACK + MAX,
      members: CLIP + LANE,
    },
    {
      name: 'Bass',
      id: 'bass',
      number: 12,
      members: value('Target', 'AudioOut/Track.11/DeviceIn.3.B4,5.R6,ChainIn'),
    },
  ],
  `<Scenes><Scene Id="0">${value('Tempo', 120)}${value('IsTempoEnabled', 'false')}</Scene></Scenes>
   <GroovePool><Grooves><Groove Id="4">${value('Name', 'Swing')}</Groove></Grooves></GroovePool>
   <Transport></Transport><State>AB CD
   EF</State>`,
)

const changed = (from: string, to: string): string => {
  ok(SONG.includes(from), from)
  return renumbered(SONG.replace(from, to))
}

test('ids, views, mappings and the way a value is written make no difference', () => {
  notEqual(renumbered(SONG), SONG)
  for (const [from, to] of [
    ['Keys', 'Keys'],
    ['"0.1"', '"0.100000001490116"'],
    ['Velocity="100" NoteId="1"', 'NoteId="1" Velocity="100.0"'],
    [value('SelectedBand', 0), value('SelectedBand', 5)],
    [value('Tempo', 120), value('Tempo', 90)],
    ['/ann/kick.wav', 'C:\\ben\\other.wav'],
    ['AB CD', 'ABCD'],
    ['<ReturnBranch Id="6">', `<ReturnBranch Id="6"><Name>${value('UserName', 'Dub')}</Name>`],
    [LAST_EVENT, `<FloatEvent Id="2" Time="4" Value="0.5"/>${LAST_EVENT}`],
    ['<Transport>', `<Transport><StopKeyMidi>${value('PersistentKeyString', 'a')}</StopKeyMidi>`],
  ] as const) {
    deepEqual(formatReport(compare(SONG, changed(from, to))), [
      "The Sets are the same: every element (3 tracks, 0 returns, the Main track, 1 scenes, the Set's own settings, the order).",
    ])
  }
})

test('one change is one difference, at its place', () => {
  const devices = 'DeviceChain/DeviceChain/Devices'
  for (const [from, to, place] of [
    ['"0.1"', '"0.10000001"', `${devices}/Eq8/Gain`],
    ['16777216', '16777217', `${devices}/Reverb/Serial`],
    [
      'Velocity="90"',
      'Velocity="91"',
      'MidiClip/Notes/KeyTracks/KeyTrack{60}/Notes/MidiNoteEvent[1]@Velocity',
    ],
    [value('Bend', 3), value('Bend', 4), 'MidiClip/Notes/PerNoteEventList{60#1 cc 74}/Bend'],
    [
      '"0.75"',
      '"0.5"',
      `AutomationEnvelope{${devices}/Eq8/Gain/AutomationTarget}/Events/FloatEvent[1]`,
    ],
    [
      value('OriginalCrc', 7),
      value('OriginalCrc', 8),
      `${devices}/MxDeviceAudioEffect/MxDFullFileDrop{drop}/FileRef`,
    ],
    [
      value('LomId', 42),
      value('LomId', 41),
      `${devices}/MxDeviceAudioEffect/IdRefList/MxDIdRef[1]/LomId`,
    ],
    [EQ + REVERB, REVERB + EQ, `${devices}/#order`],
    [value('TrackGroupId', 10), value('TrackGroupId', -1), 'TrackGroupId'],
    [',5.R6,', ',', 'Target'],
  ] as const) {
    deepEqual(places(SONG, changed(from, to)), [place])
  }
  deepEqual(places(SONG, changed('"0.1"', '"0.10000001"'), { floatSteps: 1 }), [])
  equal(places(SONG, changed('16777216', '16777217'), { floatSteps: 1 }).length, 1)
  const withTempo = SONG.replace('"false"', '"true"')
  deepEqual(places(withTempo, withTempo.replace('"120"', '"90"')), ['Tempo'])
})

test('tracks under other ids are paired by their facts, then by name, then by position', () => {
  const here = liveSet([
    { name: 'Same', id: 'h1' },
    { name: 'Named', id: 'h2', members: value('Color', 1) },
    { name: 'No id' },
    { name: 'Mine', id: 'h4' },
  ])
  const there = liveSet([
    { name: 'Same', id: 't1' },
    { name: 'Named', id: 't2', members: value('Color', 2) },
    { name: 'Renamed', id: 't3' },
    { name: 'Theirs', id: 't4' },
  ])
  deepEqual(formatReport(compare(here, there)), [
    "The Sets differ in 5 of 7 elements (5 tracks, 0 returns, the Main track, 0 scenes, the Set's own settings, the order):",
    '  track "Named" (Vantoro ID h2 here, t2 there): 1 difference',
    '    Color: here 1, there 2',
    '  track "Renamed" (Vantoro ID MidiTrack#2 here, t3 there): 1 difference',
    '    Name/EffectiveName: here No id, there Renamed',
    '  track "Theirs": only in the collaborator\'s Set',
    '  the order of the tracks: 1 difference',
    '    tracks: here track:h1, track:h2, track:MidiTrack#2, track:h4, there track:t1, track:t2, track:t3, track:t4',
    '  track "Mine": only in this computer\'s Set',
    'The same, only under other Vantoro IDs:',
    '  track "Same": the same (Vantoro ID h1 here, t1 there)',
  ])
  const otherId = compare(SONG, changed('all1', 'all2'))
  deepEqual([otherId.equal, otherId.otherIds], [true, 1])
  equal(formatReport(otherId)[1], 'Only their Vantoro IDs differ, of 1 track or return:')
  ok(verifyModel(SONG.replace('all1', 'keys')).elements.has('track:keys~2'))
})

test('a report is cut short, marks what nothing shares, and excuses what only one build saves', () => {
  const members = (text: string): string =>
    `<NoteAlgorithms><ChopAlgorithm>${value('Emphasize.3', text)}</ChopAlgorithm></NoteAlgorithms>
     ${value('Long', 'a'.repeat(49) + text + 'b'.repeat(50))}${value('Third', text)}`
  const excerpt = (text: string): string =>
    `...${'a'.repeat(12)}${text}${'b'.repeat(47)}... (100 characters, differs from character 50)`
  const report = compare(liveSet([], members('x')), liveSet([], members('y')), { maxDiffs: 2 })
  deepEqual(formatReport(report).slice(1), [
    '  the Set: 3 differences (1 of them not shared yet: no writer has them)',
    '    NoteAlgorithms/ChopAlgorithm/Emphasize.3: here x, there y [not shared yet]',
    `    Long: here ${excerpt('x')}, there ${excerpt('y')}`,
    '    ... and 1 more',
  ])

  equal(compare(liveSet([]), liveSet([], value('New', 1))).equal, false)
  const newer = compare(liveSet([]), liveSet([], value('New', 1), '12.3'))
  deepEqual([newer.equal, newer.elements[0]!.build], [true, 1])
  ok(
    formatReport(newer)[0]!.includes(
      '(saved by Ableton Live 12.2 here and Ableton Live 12.3 there',
    ),
  )
})

test('what is no Set is refused in words', () => {
  throws(() => verifyModel('<?xml?> text'), /not XML: no root element/)
  throws(() => verifyModel('<Ableton><Eq8/></Ableton>'), /not a Live Set/)
})

test('the Players that a Live holds for the app make no difference', () => {
  const uid = PLAYER_CLASS_ID.map((word, i) => value(`Fields.${i}`, word | 0)).join('')
  const info = `<Vst3PluginInfo Id="0"><Uid>${uid}</Uid></Vst3PluginInfo>`
  const player = device('PluginDevice', 8, `<PluginDesc>${info}</PluginDesc>`)
  const synth = device('PluginDevice', 9, knob('Gain', '0.1', 70))
  const members = LANE + value('Target', 'AudioOut/Track.0/DeviceIn.3.B4,ChainIn')
  const song = (devices: string): string => liveSet([{ name: 'Keys', devices, members }])
  deepEqual(places(song(synth + RACK), song(player + synth + RACK)), [])
})

test('of a plug-in of any format the state counts, and its window does not', () => {
  for (const [tag, info] of [
    ['PluginDevice', 'VstPluginInfo'],
    ['PluginDevice', 'Vst3PluginInfo'],
    ['AuPluginDevice', 'AuPluginInfo'],
  ] as const) {
    const song = (view: number, state: string): string => {
      const description = `<${info} Id="0">${value('WinPosX', view)}<Buffer>${state}</Buffer></${info}>`
      const members = `${value('IsExpanded', view)}<PluginDesc>${description}</PluginDesc>`
      return liveSet([{ name: 'Keys', devices: device(tag, 1, members) }])
    }
    deepEqual(places(song(0, 'AB'), song(1, 'CD')), [
      `DeviceChain/DeviceChain/Devices/${tag}/PluginDesc/${info}/Buffer#text`,
    ])
  }
})
