// The oddities of Live's files, each in the smallest file that shows it.
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import { canonicalJson } from '@vantoro/core'
import type { Live } from '../index.ts'
import type { Props } from '../set/objects.ts'
import { renameProps, renameTarget } from '../set/references.ts'
import { fillWithEverything } from '../testing/full-set.ts'
import { liveInFolder } from '../testing/live-in-folder.ts'
import { placesIn } from './ids.ts'
import { readDevice, writeObject } from './presets.ts'
import { readXmlFile } from './xml.ts'

/**
 * The files are gzipped XML. This gives the raw text, so that a test can see line ends, attributes
 * that were left out and exact digits.
 */
const textOf = (path: string): string => gunzipSync(readFileSync(path)).toString()
const without = (props: Props, keys: RegExp): Props =>
  Object.fromEntries(Object.entries(props).filter(([key]) => !keys.test(key)))

/** All that the script would tell of the Set, with places for ids. */
function musicOf({ set: { tree } }: Live): string[] {
  // Ids don't outlive an open Set, so what is compared names objects by place, such as "#t0" for
  // the first track.
  const mark = placesIn(tree)
  // Takes have no place in `placesIn`, which would number them in the order they are met. One
  // fixed word keeps that order out of the comparison.
  const rename = (id: string): string => (tree.get(id)?.type === 'take' ? 'take' : mark(id))
  const objects = [...tree.all()].map(({ type, props }) => {
    // Keys with a leading underscore are dropped, except those that start with `_path`, `_pstate`
    // or `_nsig`.
    const told = without(renameProps(type, props, rename), /^_(?!path|pstate|nsig)/)
    return [type, told]
  })
  // A lane of the master with at most one point is left out: a saved main track has envelopes even
  // where nothing was automated, and those aren't music that was lost or gained.
  const lanes = tree
    .allLanes()
    .filter(({ parent, points }) => parent !== 'master' || points.length > 1)
    .map(({ target, kind, points }) => [renameTarget(target, mark), kind, points])
  // As sorted text, two Sets compare equal whatever order their trees list objects in.
  return [...objects, ...lanes].map((one) => canonicalJson(one)).toSorted()
}

test('every value of every kind of object comes back from the file', async (t) => {
  const { live, folder } = await liveInFolder(t, { demo: true })
  await fillWithEverything(live, folder)
  // `before` has to be taken here, since `musicOf` reads the Set that is open at the moment of the
  // call.
  const [path, before] = [join(folder, 'All.als'), musicOf(live)]
  live.save(path)
  live.open(path)
  const after = musicOf(live)
  // The loop below runs over `after` alone and would not notice a missing last entry, so the
  // lengths are compared first.
  assert.equal(after.length, before.length)
  after.forEach((one, i) => assert.deepEqual(JSON.parse(one), JSON.parse(before[i]!)))
  // Collects, in file order, the names that stand in a generic element because they have no tag of
  // their own. One more value without a place makes the list longer and fails the test.
  const unseen = textOf(path).match(/(?<=<(?:Setting|OtherControl) Name=")[^"]*/g)
  assert.deepEqual(unseen, ['nt:strum.bp0Time', 'swing'])
})

/**
 * The ModulationTarget matters for a device without a model: a knob that lacks it is read as
 * stepped, with a range up to 127, and a value of 0.5 would be rounded to 1.
 */
const knob = (tag: string, value: string, id: number): string =>
  `<${tag}><Manual Value="${value}" /><AutomationTarget Id="${id}" /><ModulationTarget Id="0" /></${tag}>`
/**
 * The event's value repeats the number of its target, so a lane's point tells which knob it was
 * written for. The envelope's own Id is 0 in each lane.
 */
const lane = (pointee: number): string =>
  `<AutomationEnvelope Id="0"><EnvelopeTarget><PointeeId Value="${pointee}" /></EnvelopeTarget>
  <Automation><Events><FloatEvent Id="0" Time="4" Value="${pointee}" /></Events></Automation></AutomationEnvelope>`
/**
 * The loop is off, so LoopStart 1 and LoopEnd 4 are the clip's markers, and the end of the loop is
 * in HiddenLoopEnd. The note gives no probability, deviation or mute.
 */
const CLIP = `<MidiClip Id="0" Time="8"><CurrentStart Value="8" /><CurrentEnd Value="11" />
  <Loop><LoopStart Value="1" /><LoopEnd Value="4" /><LoopOn Value="false" /><HiddenLoopEnd Value="16" /></Loop>
  <Notes><KeyTracks><KeyTrack Id="0"><Notes><MidiNoteEvent Time="0" Duration="1" Velocity="90" NoteId="1" />
  </Notes><MidiKey Value="60" /></KeyTrack></KeyTracks></Notes></MidiClip>`
/**
 * The lanes point at 21, 31 and 41: the second send, Erosion's Freq and Reverb's ShelfHiGain.
 * Track, devices, clip and scene share the Id 0, so an Id alone doesn't identify an object.
 */
const LIVE_11 = `<Ableton MajorVersion="5" MinorVersion="11.0_11300"><LiveSet><Tracks>
  <MidiTrack Id="0"><AutomationEnvelopes><Envelopes>${lane(21)}${lane(31)}${lane(41)}</Envelopes></AutomationEnvelopes>
    <DeviceChain><Mixer><Sends>
      <TrackSendHolder Id="1">${knob('Send', '0.0003162277571', 20)}<Active Value="false" /></TrackSendHolder>
      <TrackSendHolder Id="0">${knob('Send', '1', 21)}<Active Value="true" /></TrackSendHolder></Sends></Mixer>
    <MainSequencer><ClipTimeable><ArrangerAutomation><Events>${CLIP}</Events></ArrangerAutomation></ClipTimeable></MainSequencer>
    <DeviceChain><Devices>
      <Erosion Id="0">${knob('On', 'true', 30)}${knob('Freq', '0.5', 31)}<Mystery Value="7" />
        <Routable><Target Value="AudioIn/Track.2/PostFxOut" /></Routable></Erosion>
      <Reverb Id="1">${knob('On', 'true', 40)}${knob('ShelfHiGain', '0.7', 41)}</Reverb>
    </Devices></DeviceChain></DeviceChain></MidiTrack>
  <ReturnTrack Id="1" /><ReturnTrack Id="2" /></Tracks>
  <MasterTrack><DeviceChain><Mixer>${knob('Tempo', '93', 8)}</Mixer></DeviceChain></MasterTrack>
  <Scenes><Scene Id="0" /></Scenes><Locators><Locators><Locator Id="0"><Time Value="4" /></Locator></Locators></Locators>
</LiveSet></Ableton>`

test('a Set of Live 11: ids that repeat, sends out of order, bare notes, devices without a model', async (t) => {
  const { live, folder } = await liveInFolder(t)
  const path = join(folder, 'Old.als')
  writeFileSync(path, LIVE_11)
  live.open(path)
  const { tree, song } = live.set
  const track = live.set.get(tree.order('tracks')[0]!)
  const [a, b] = tree.order('returns')
  const [erosion, reverb] = tree.order(`devices:${track.id}`) as [string, string]
  const [clip] = tree.children(track.id, 'clip')
  const some = (props: Props, ...keys: string[]): unknown[] => keys.map((key) => props[key])
  assert.equal(song.props.tempo, 93)
  assert.equal(tree.children('song', 'locator')[0]!.props.time, 4)
  // Sends belong to returns by their position in the list, not by the holder's Id: the first
  // holder has Id 1 and still goes to the first return. Its tiny value reads as 0.
  assert.deepEqual(some(track.props, `send:${a}`, `sendOn:${a}`, `send:${b}`), [0, false, 1])
  assert.deepEqual(
    some(clip!.props, 'start', 'length', 'startMarker', 'endMarker', 'loopEnd'),
    [8, 3, 1, 4, 16],
  )
  // What the bare note leaves out gets a default.
  assert.deepEqual(some(tree.children(clip!.id)[0]!.props, 'probability', 'velDev', 'mute'), [
    1,
    0,
    false,
  ])
  // Erosion's Freq goes by its index among the listed knobs, 1 behind the on switch at 0, while
  // ShelfHiGain goes by its tag.
  assert.deepEqual(
    tree.lanesOf(track.id).map(({ target }) => target),
    [`mixer:send:${b}`, `${erosion}:1`, `${reverb}:ShelfHiGain`],
  )

  // Only Freq and the tempo change; the assertions after the save look at what became of the rest.
  await live.do.set({ id: erosion, props: { 'p:1': 0.25 } })
  await live.do.set({ id: 'song', props: { tempo: 100 } })
  live.save()
  const saved = readXmlFile(path).at('LiveSet')!
  const device = saved.at('Tracks/MidiTrack/DeviceChain/DeviceChain/Devices/Erosion')!
  // Saving may number the tracks anew. The routing pointed at the second return, so it is compared
  // with whatever Id that return has now.
  const routed = saved.at('Tracks/ReturnTrack[1]')!.attributes.Id
  assert.deepEqual(
    ['Freq/Manual', 'Mystery', 'Routable/Target'].map((member) => device.valueAt(member)),
    ['0.25', '7', `AudioIn/Track.${routed}/PostFxOut`],
  )
  // The opened file had a MasterTrack without envelopes; the saved one has a MainTrack with two,
  // the first holding the new tempo.
  const always = saved.under('MainTrack/AutomationEnvelopes/Envelopes')
  assert.deepEqual(
    always.map((envelope) => envelope.under('Automation/Events')[0]!.attributes.Value),
    ['100', '201'],
  )

  // The searched text ends with the closing quote of MinorVersion, which leaves room to add a
  // Creator attribute behind it. The error has to quote that Creator.
  writeFileSync(path, LIVE_11.replace('11.0_11300"', '10.0_377" Creator="Ableton Live 10.1"'))
  assert.throws(() => live.open(path), /saved by Ableton Live 10\.1/)
})

test('each system has its line ends, and each version its way to write a plain note', async (t) => {
  // `crlf` goes with the platform and `whole` with the version: whether a probability of 1 is
  // written out or omitted.
  for (const [platform, liveVersion, crlf, whole] of [
    ['win32', '12.1.5', true, true],
    ['darwin', '12.2.1', false, false],
  ] as const) {
    const { live, folder } = await liveInFolder(t, { demo: true, platform, liveVersion })
    live.save(join(folder, 'Song.als'))
    const text = textOf(join(folder, 'Song.als'))
    assert.deepEqual([text.includes('\r\n'), text.includes('Probability="1"')], [crlf, whole])
  }
})

test('a sample is named from the project, the library, its pack or the Set, and moves with a project', async (t) => {
  const { live, folder } = await liveInFolder(t)
  const write = (name: string, text: string): string => {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
    return join(folder, name)
  }
  write('Pack/Ableton Folder Info/Properties.cfg', 'String PackUniqueID = "example/7";')
  // The columns are the file, then the expected RelativePathType, RelativePath and LivePackId. The
  // last sample lies outside project, library and pack, so its path climbs out of the Set's
  // folder.
  const samples = [
    ['Song/Samples/a.wav', '3', 'Samples/a.wav', ''],
    ['User Library/Samples/b.wav', '6', 'Samples/b.wav', ''],
    ['Pack/Drums/c.wav', '5', 'Drums/c.wav', 'example/7'],
    ['Elsewhere/d.wav', '1', '../Elsewhere/d.wav', ''],
  ] as const
  const track = await live.do.addTracks({ kind: 'audio', index: 0 })
  for (const [i, [name]] of samples.entries()) {
    // Starts at 0, 8, 16 and 24 with a length of 4 keep the clips apart and in the order of
    // `samples`, on which the comparison by index relies.
    const props = { view: 'arrangement', start: i * 8, length: 4 }
    await live.do.addClips({ track, path: write(name, '123456789'), props })
  }
  live.save(join(folder, 'Song/Song.als'))
  const clips = readXmlFile(join(folder, 'Song/Song.als')).under(
    'LiveSet/Tracks/AudioTrack/DeviceChain/MainSequencer/Sample/ArrangerAutomation/Events',
  )
  const members = ['RelativePathType', 'RelativePath', 'LivePackId', 'OriginalCrc']
  // The samples have the same content, so one check fits the four rows. Values are read as text,
  // hence "65256" for 0xfee8.
  assert.deepEqual(
    clips.map((clip) => members.map((member) => clip.valueAt(`SampleRef/FileRef/${member}`))),
    samples.map(([, ...place]) => [...place, String(0xfee8)]),
  )
  // The absolute path in the file now leads nowhere; the sample can only be found relative to the
  // moved project.
  renameSync(join(folder, 'Song'), join(folder, 'Moved'))
  live.open(join(folder, 'Moved/Song.als'))
  // `track` is the id from before the save, so this also needs the reopened Set to give the track
  // the same id.
  const [first] = live.set.tree.children(track, 'clip')
  assert.equal(first!.props._path, join(folder, 'Moved/Samples/a.wav'))
})

test('a rack’s preset has its chains beside it, and is the same after it was loaded', async (t) => {
  const { live, folder } = await liveInFolder(t, { demo: true })
  const [path, again] = [join(folder, 'Rack.adg'), join(folder, 'Again.adg')]
  const racks = await fillWithEverything(live, folder)
  // Each round overwrites the same two files. Going backwards leaves the preset of the first rack
  // in `path`, which is the one examined after the loop.
  for (const id of racks.toReversed()) {
    const rack = live.set.get(id)
    writeObject(live.set, rack, path, live.fileOptions)
    const loaded = readDevice(live.set, path)!
    for (const [key, value] of Object.entries(without(rack.props, /^_(?!nsig|nshape)/))) {
      assert.deepEqual(loaded.props[key], value, key)
    }
    // The loaded values replace the rack's own, so a value that was lost or altered in reading
    // shows up as different text in the second file.
    writeObject(live.set, { ...rack, ...loaded }, again, live.fileOptions)
    assert.equal(textOf(again), textOf(path))
  }
  const preset = readXmlFile(path).at('GroupDevicePreset')!
  // BranchPresets is a sibling of Device, not a part of it; `plugin` below goes one rack deeper in
  // the same way.
  const entries = preset.at('BranchPresets/InstrumentBranchPreset/DevicePresets')!
  const sample =
    'Device/OriginalSimpler/Player/MultiSampleMap/SampleParts/MultiSamplePart/SampleRef'
  const plugin = 'GroupDevicePreset/BranchPresets/AudioEffectBranchPreset/DevicePresets/Vst3Preset'
  assert.equal(preset.valueAt('Device/InstrumentGroupDevice/MacroControls.0/Manual'), '64')
  assert.equal(entries.valueAt(`AbletonDevicePreset/${sample}/FileRef/RelativePath`), 'loop.wav')
  assert.equal(entries.bytesAt(`${plugin}/ProcessorState`).toString(), 'Glass: the first patch')
})
