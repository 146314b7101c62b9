/*
 * Checks which differences between two computers' copies of a device or clip count, using short
 * XML texts built by the helpers below. The helpers nest plain strings: settings go into a device
 * or clip, and that goes into an `Ableton` root with version attributes. Most device cases stand
 * in a table and compare the full list of members, so an extra member fails as well as a missing
 * one. The clip tests compare signatures of differently written copies, or the exact text that
 * `copyForHere` returns. The last test measures the heap and therefore forces garbage collection.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { copyForHere, diffMembers, normalizeInSlices } from './index.ts'
import { normalizeDevice } from './device.ts'
import { normalizeClip } from './clip.ts'
import type { WatchNorm } from './index.ts'
import { normValue } from './members.ts'
import { presetOnly } from '../preset-only.ts'

/**
 * Each field becomes an empty element with a `Value`. Nothing is escaped, so the values must be
 * fit for an attribute as they are.
 */
const values = (fields: Record<string, string | number | boolean>): string =>
  Object.entries(fields)
    .map(([tag, value]) => `<${tag} Value="${value}" />`)
    .join('')
/**
 * `attrs` goes directly behind the name and must begin with a space.
 */
const tag = (name: string, inside = '', attrs = ''): string =>
  `<${name}${attrs}>${inside}</${name}>`
/**
 * Builds from the inside out: 'A/B' around 'x' gives an `A` that holds a `B` that holds 'x'.
 */
const nest = (path: string, inside: string): string =>
  path.split('/').reduceRight((text, name) => tag(name, text), inside)
/**
 * The default versions are this Live's side in the test of refused copies, which sets newer and
 * older ones against them.
 */
const file = (inside: string, minor = '12.0_12049', creator = '12.1.5'): string =>
  tag('Ableton', inside, ` MinorVersion="${minor}" Creator="Ableton Live ${creator}"`)
/**
 * `LockedScripts` and `On` are the two children by which `isDevice` knows a device. `On` is a
 * parameter without a mapping, so it adds no member to the expected lists.
 */
const device = (cls: string, inside = ''): string =>
  tag(cls, `<LockedScripts />${tag('On', values({ Manual: true }))}${inside}`, ' Id="0"')
/**
 * Gives place, path, value and status as one text. `trim` removes the leading space that an empty
 * `obj` leaves.
 */
const lines = (norm: WatchNorm | null): string[] =>
  norm!.members.map(({ obj, path, value, status }) => `${obj} ${path}=${value} ${status}`.trim())

test('numbers keep five digits, and what is no fraction stays', () => {
  // 123456.7 is rounded to five digits, 123460. -3e-10 lies below the limit of 1e-9 and becomes 0,
  // while 1.5e-8 stays. 1e999 isn't finite and 007 has neither a point nor an exponent, so both
  // keep their text.
  const given = '0.500000 .5 1.0 1.23456789 123456.7 1e5 -0.0 -3e-10 1.5e-8 1e999 007 abc'
  assert.deepEqual(
    given.split(' ').map((text) => normValue(text)),
    '0.5 0.5 1 1.2346 123460 100000 0 0 1.5e-8 1e999 007 abc'.split(' '),
  )
})

test('only a preset carries the devices inside, their data and what no key does', async () => {
  const max = (data: string): string => tag('BlobSlot', tag('Value', tag('Blob', data)))
  const vst = (state: string): string => tag('PluginDesc', tag('Buffer', state))
  const inOrder = (...kinds: string[]): string =>
    tag('DevicePresets', kinds.map((kind, at) => tag(`${kind}Preset`, '', ` Id="${at}"`)).join(''))
  // Both contents are put into the same outer device, so a difference can come just from what is
  // inside it.
  const same = async (a: string, b: string): Promise<boolean> =>
    (await presetOnly(file(device('Vinyl', a)))) === (await presetOnly(file(device('Vinyl', b))))
  // The flag says whether the two results must be equal. Macro defaults and a plug-in's state make
  // no difference here; a nested Max device's data, an unlisted setting, the class and the order
  // of devices do.
  const cases: [a: string, b: string, isSame: boolean][] = [
    [values({ 'MacroDefaults.7': 0.3 }), values({ 'MacroDefaults.7': 0.4 }), true],
    [device('PluginDevice', vst('00')), device('PluginDevice', vst('FF')), true],
    [device('MxDeviceAudioEffect', max('00')), device('MxDeviceAudioEffect', max('FF')), false],
    [device('Reverb', values({ New: 1 })), device('Reverb', values({ New: 2 })), false],
    [device('Reverb', values({ New: 1 })), device('Delay', values({ New: 1 })), false],
    [inOrder('Vst3', 'AbletonDevice'), inOrder('AbletonDevice', 'Vst3'), false],
  ]
  for (const [a, b, isSame] of cases) assert.equal(await same(a, b), isSame, a)
  // The same data that counts in a nested Max device must not count when that device is the
  // outermost.
  const alone = (data: string) => presetOnly(file(device('MxDeviceAudioEffect', max(data))))
  assert.equal(await alone('00'), await alone('FF'))
})

test('a sample that lies under another name on each computer is the same', () => {
  // The name and the path change together, as they do when the sample lies in another folder under
  // another name. Either one among the members would make the lists differ.
  const sampler = (name: string, path: string): string => {
    const ref = tag('SampleRef', tag('FileRef', values({ Path: path })))
    const part = tag('MultiSamplePart', values({ Name: name }) + ref, ' Id="0"')
    return file(device('OriginalSimpler', nest('Player/MultiSampleMap/SampleParts', part)))
  }
  const norm = (name: string, path: string): string[] => lines(normalizeDevice(sampler(name, path)))
  assert.deepEqual(norm('kick.1', '/Samples/kick.1.wav'), norm('0a5f', '/cache/0a/0a5f.wav'))
})

/**
 * With channel 16 this is a macro mapping and with 15 a person's own. `Manual` is set in both
 * cases to show that the knob's value is left out.
 */
const mapped = (channel: number): string =>
  tag(
    'Size',
    tag('KeyMidi', values({ Channel: channel, NoteOrController: 3 })) +
      values({ Manual: 0.4 }) +
      tag('MidiControllerRange', values({ Min: 0, Max: 1 })),
  )
const tuning = tag('TuningFreq', values({ Manual: 440 }))
/**
 * The path is there to be left out. With 0 as the checksum nothing of the sample must remain.
 */
const sample = (crc: number): string =>
  tag(
    'UserSample',
    tag(
      'Value',
      tag('SampleRef', tag('FileRef', values({ Path: '/a', OriginalCrc: crc })), ' Id="4"'),
    ),
  )
const sideChain = tag(
  'SideChain',
  tag('RoutedInput', tag('Routable', values({ Target: 'x', UpperDisplayString: 'X' }))),
)
/**
 * The expected line without its status, shared by two cases with the same XML.
 * `UpperDisplayString` is missing here because it must not become a member.
 */
const TARGET = 'SideChain/RoutedInput/Routable/Target=x'

const DEVICES: [what: string, cls: string, inside: string, members: string[]][] = [
  [
    'view and ids are left out',
    'Vinyl',
    values({ IsFolded: true, LomId: 7, New: 1 }),
    ['New=1 untracked'],
  ],
  [
    'a macro mapping counts, the knob does not',
    'Reverb',
    mapped(16),
    ['Size@macro=3 content', 'Size@macroMax=1 content', 'Size@macroMin=0 content'],
  ],
  ["a person's MIDI mapping is their own", 'Reverb', mapped(15), []],
  ['a knob that no key carries counts', 'Tuner', tuning, ['TuningFreq/Manual=440 untracked']],
  ['but only in its class', 'Reverb', tuning, []],
  [
    'a checksum counts, a path does not',
    'DrumCell',
    sample(9),
    ['UserSample/Value/SampleRef[0]/FileRef/OriginalCrc=9 content'],
  ],
  ['a checksum that Live did not record is none', 'DrumCell', sample(0), []],
  [
    'a colour that Live chose is none',
    'Reverb',
    values({ AutoColored: true, Color: 3 }),
    ['AutoColored=true api'],
  ],
  [
    'a range that Live moves is none',
    'SpectrumAnalyzer',
    values({ AutoScaleY: true, ScaleYRange: 3 }),
    ['AutoScaleY=true helper'],
  ],
  ["a side chain's status is its class's", 'Compressor2', sideChain, [`${TARGET} api`]],
  ['a side chain that no table lists is untracked', 'Vinyl', sideChain, [`${TARGET} untracked`]],
  [
    'macro defaults keep three digits',
    'Vinyl',
    values({ 'MacroDefaults.7': 0.333333 }),
    ['MacroDefaults.7=0.333 helper'],
  ],
  [
    'namesakes are indexed, and one may close inside the other',
    'Vinyl',
    '<A><A Value="1" /><A Value="2" /></A>',
    ['A/A[0]=1 untracked', 'A/A[1]=2 untracked'],
  ],
]
for (const [what, cls, inside, members] of DEVICES) {
  test(`device: ${what}`, () =>
    assert.deepEqual(lines(normalizeDevice(file(device(cls, inside)))), members))
}

test("a rack preset's chains and devices are objects of their own, without names that have a key", () => {
  // This device lies in a chain, so its `UserName` must stay, unlike 'Kit' on the rack itself.
  const inner = device('Eq8', values({ UserName: 'Low cut', Mode: 1 }))
  // Of these four settings just `IsSoloed` may appear: the name and the colours of a chain have
  // keys.
  const chain =
    values({ Name: 'Kick', IsSoloed: true, DocumentColorIndex: 3, AutoColored: false }) +
    tag('DevicePresets', inner)
  // The number and the `PresetRef` beside the device are internal. The chains are found through
  // the preset's remaining children, which puts '(preset)' in front of their places.
  const rack =
    values({ OverwriteProtectionNumber: 1 }) +
    tag('Device', device('DrumGroupDevice', values({ UserName: 'Kit' }))) +
    tag('PresetRef', values({ Name: 'x' })) +
    tag('BranchPresets', tag('DrumBranchPreset', chain, ' Id="0"'))
  assert.deepEqual(lines(normalizeDevice(file(tag('GroupDevicePreset', rack)))), [
    '(preset)/BranchPresets/DrumBranchPreset[0] DevicePresets=Eq8 content',
    '(preset)/BranchPresets/DrumBranchPreset[0] IsSoloed=true api',
    '(preset)/BranchPresets/DrumBranchPreset[0]/DevicePresets/Eq8[0] Mode=1 api',
    '(preset)/BranchPresets/DrumBranchPreset[0]/DevicePresets/Eq8[0] UserName=Low cut api',
  ])
  // A preset without a `Device` holds nothing to compare.
  assert.equal(normalizeDevice(file(tag('GroupDevicePreset'))), null)
})

test('a synced setting moves `live` alone, an untracked one both signatures', () => {
  // `Mode` is in the tables for `Eq8` and `New` is not, so the third copy differs from the first
  // by an untracked member.
  const [base, synced, untracked] = [{ Mode: 0 }, { Mode: 1 }, { Mode: 0, New: 1 }].map((fields) =>
    normalizeDevice(file(device('Eq8', values(fields))))!,
  )
  // Whether each signature moved: first the one over all members, then the one over the untracked
  // ones.
  const moved = (other: WatchNorm) => [
    other.live !== base!.live,
    other.untracked !== base!.untracked,
  ]
  assert.deepEqual(
    [moved(synced!), moved(untracked!)],
    [
      [true, false],
      [true, true],
    ],
  )
  // `Mode` is equal in both and gives no entry. `New` is missing in the first copy, so its side is
  // null.
  assert.deepEqual(diffMembers(base!.members, untracked!.members), [
    { obj: '', cls: 'Eq8', path: 'New', status: 'untracked', a: null, b: '1' },
  ])
})

type Note = [pitch: number, time: number, id: number]
/**
 * The attributes that `canonicalize` fills in. One copy writes them and the other leaves them out.
 */
const USUAL = ' VelocityDeviation="0" Probability="1" IsEnabled="true"'

function notes(list: Note[], bentId: number, usual = ''): string {
  // The groups keep the order in which the pitches first appear, so the order of the given list
  // also sets the order and the ids of the tracks.
  const tracks = [...Map.groupBy(list, ([pitch]) => pitch)].map(([pitch, ofPitch], i) => {
    const events = ofPitch.map(
      ([, time, id]) => `<MidiNoteEvent Time="${time}" Duration="1"${usual} NoteId="${id}" />`,
    )
    return tag('KeyTrack', tag('Notes', events.join('')) + values({ MidiKey: pitch }), ` Id="${i}"`)
  })
  // One event list bends the note with the id `bentId`. It has to follow that note when the ids
  // change.
  const bend = tag('EventLists', `<PerNoteEventList Id="0" NoteId="${bentId}" CC="-2" />`)
  return tag('Notes', tag('KeyTracks', tracks.join('')) + tag('PerNoteEventStore', bend))
}
/**
 * The number serves as the id of the envelope, its target and its event. Two copies with other
 * numbers differ in all three, and none may reach the signature.
 */
const envelope = (pointee: number, value: number): string =>
  tag(
    'ClipEnvelope',
    tag('EnvelopeTarget', values({ PointeeId: pointee })) +
      tag('Automation', tag('Events', `<FloatEvent Id="${pointee}" Time="0" Value="${value}" />`)),
    ` Id="${pointee}"`,
  )
/**
 * The outer element and the list inside it have the same name, as `canonicalize` and `copyForHere`
 * expect.
 */
const envelopes = (...list: string[]): string => tag('Envelopes', tag('Envelopes', list.join('')))
const groove = (id: number): string => tag('GrooveSettings', values({ GrooveId: id }))
const clip = (inside: string, time = 0, kind = 'MidiClip'): string =>
  tag(kind, inside, ` Time="${time}"`)

test('a clip has the same signature whatever its order, its ids and the defaults that Live left out', () => {
  const sign = (inside: string): string => normalizeClip(file(clip(inside)))!.live
  // The note with id 2, at pitch 60 and time 2, is bent, so its event list gets the key '60@2'.
  const mine = notes(
    [
      [60, 0, 1],
      [60, 2, 2],
      [64, 0, 3],
    ],
    2,
    USUAL,
  )
  // The same three notes in another order, with other ids and without the usual attributes. Id 8
  // is the note at '60@2' and id 9 the one at '60@0'.
  const theirs = (bent: number) =>
    notes(
      [
        [64, 0, 7],
        [60, 2, 8],
        [60, 0, 9],
      ],
      bent,
    )
  const here = sign(mine + envelopes(envelope(1, 0.1), envelope(2, 0.9)) + groove(1))
  // The envelopes come in the opposite order to the first copy's, so they match only once they are
  // sorted by their content.
  const rest = (value: number) => envelopes(envelope(5, value), envelope(6, 0.1)) + groove(4)
  assert.equal(sign(theirs(8) + rest(0.9)), here)
  assert.notEqual(sign(theirs(9) + rest(0.9)), here, 'another note is bent')
  assert.notEqual(sign(theirs(8) + rest(0.8)), here, 'an envelope differs')
})

test('a long clip has the same signature when it is computed in slices', async () => {
  // The times fall as the ids rise, so each track needs sorting. The text is longer than
  // `SMALL_XML`, which makes `normalizeInSlices` take turns instead of running at once.
  const many = Array.from({ length: 9000 }, (_, i): Note => [i % 7, 9000 - i, i])
  const xml = file(clip(notes(many, 5)))
  const whole = normalizeClip(xml)!
  const paths = whole.members.map(({ path }) => path)
  // More members than one slice are sorted by halves and merged. All of them have an empty `obj`
  // here, so their paths alone must be in order.
  assert.deepEqual(paths, paths.toSorted())
  // One duration for each note shows that the merge neither lost nor doubled a member.
  assert.equal(paths.filter((path) => path.endsWith('@Duration')).length, many.length)
  assert.equal((await normalizeInSlices('clip', xml))!.live, whole.live)
})

test("a copy for this Live keeps this Live's place, groove and envelopes", () => {
  const own = envelopes(envelope(1, 0.1), envelope(2, 0.9))
  // `TakeId` stands just in this copy and must vanish, because this Live's clip has none to put in
  // its place.
  const theirs = clip(values({ CurrentStart: 8, TakeId: 3, New: 1 }), 8)
  const mine = clip(own + values({ CurrentStart: 4, New: 0 }) + groove(2), 4)
  // The groove and the envelopes are missing in the other copy, so they are put right behind the
  // opening tag, the groove first. `New` keeps the other copy's value.
  const wanted = (held: string) =>
    file(clip(groove(2) + held + values({ CurrentStart: 4, New: 1 }), 4))
  assert.deepEqual(copyForHere(file(theirs), file(mine)), {
    xml: wanted(tag('Envelopes', '<Envelopes />')),
    whole: wanted(own),
    envelopes: 2,
  })
})

test('a copy of a newer Live, of another kind or of no clip is refused', () => {
  // 12.1.10 is newer than 12.1.5 although it sorts before it as text, and a creator without digits
  // can't be compared. An older minor version passes whatever the creator. A missing root, a
  // cut-off text and a second `SampleRef` are all unreadable.
  const copies: [string, string | undefined][] = [
    [file(clip(''), '12.0_12120', '12.0'), 'version'],
    [file(clip(''), undefined, '12.1.10'), 'version'],
    [file(clip(''), undefined, ''), 'version'],
    [file(clip(''), '11.0_11300', '13'), undefined],
    [file(clip('', 0, 'AudioClip')), 'kind'],
    [clip(''), 'unreadable'],
    ['<Ableton><MidiClip', 'unreadable'],
    [file(clip(tag('SampleRef').repeat(2))), 'unreadable'],
  ]
  for (const [theirs, why] of copies) {
    const copy = copyForHere(theirs, file(clip('')))
    // A copy that isn't refused gives undefined here, which is what the passing case lists.
    assert.equal('refused' in copy ? copy.refused : undefined, why, theirs)
  }
})

test("what is kept of a device doesn't keep the copy's text in memory", () => {
  // The flag is set while the process runs, and `gc` appears just in contexts made afterwards.
  // That is why `heap` calls it in a new one.
  setFlagsFromString('--expose-gc')
  const heap = (): number => {
    runInNewContext('gc()')
    return process.memoryUsage().heapUsed
  }
  // One million characters in each copy. If the members of 20 copies held on to their texts, the
  // heap would grow by far more than the limit of 5e6 bytes.
  const state = tag('ProcessorState', 'A0'.repeat(500_000))
  // The value is longer than 12 characters, so `detached` has to copy it; a shorter one wouldn't
  // test that.
  const setting = tag('SettingWithALongName', values({ Text: 'a text of some length' }))
  const before = heap()
  const kept = Array.from({ length: 20 }, (_, n) => {
    // Going through a `Buffer` gives each round one whole text of its own, as if it had just been
    // read, and `n` makes each text different.
    const copy = Buffer.from(file(device('PluginDevice', setting + state + n))).toString()
    return normalizeDevice(copy)!.members
  })
  assert.ok(heap() - before < 5e6)
  // Using `kept` after the measurement keeps the members alive until then. They are equal because
  // the varying number is in no member.
  assert.deepEqual(kept.at(-1), kept[0])
})
