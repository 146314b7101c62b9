import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { nodePath } from '@vantoro/core'
import { TAP_RATE } from '../../stand-ins/player/index.ts'
import { readWav } from '../../stand-ins/render/index.ts'
import { band, onMac } from '../world/index.ts'
import type { MusicianOptions } from '../world/index.ts'
import {
  addClip,
  madeUpChecks,
  note,
  owner,
  pitchesIn,
  playersOn,
  scoreOn,
  synthTrack,
  told,
} from './peer-sound.testing.ts'

async function duo(t: TestContext, ben: MusicianOptions = {}) {
  const made = await band(t, { people: { ann: owner('Nova', 'Hall'), ben } })
  const song = await synthTrack(made.ann)
  await made.settle()
  return { ...made, ...song }
}

test('without a Player a shadow track plays, and keeps the old render until the new one is here', async (t) => {
  const { ann, ben, track, clip, clock, settle } = await duo(t, { live: { player: false } })
  const playing = (): string | undefined => ben.live.addOns.shadows.get(track)?.get(clip)
  const old = playing()
  assert.deepEqual(pitchesIn(old), [69])
  assert.equal(told(ben, "Live doesn't have the Vantoro Player yet").length, 1)
  ben.computer.network.bytesPerSecond = 100_000
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.until(() => playing() !== old)
  assert.deepEqual(pitchesIn(playing()), [69, 72])

  await ben.do.deleteShadow({ track })
  await settle(40)
  assert.deepEqual([playing(), ben.session.sync.render.words()], [undefined, undefined])
  ben.session.sync.render.setHear(false)
  ben.session.sync.render.setHear(true)
  await settle()
  assert.deepEqual(pitchesIn(playing()), [69, 72])
})

test('the report on a chain names what is lacking, what stands in for it and who renders each step', async (t) => {
  const people = {
    ann: owner('Nova', 'Hall'),
    ben: { live: { plugins: ['Nova'] } },
    cy: owner('Hall'),
  }
  const { ann, ben, cy, settle } = await band(t, { people })
  const { track, device } = await synthTrack(ann, 'Hall')
  await settle()
  const [chain] = ben.session.sync.render.explain()
  const [first, second] = [ann, cy].map(({ session }) => session.client.clientId)
  assert.deepEqual(chain, {
    track: '“Lead”',
    trackId: track,
    plugins: ['Nova (vst3 5ad4f3b1)', 'Hall (vst3 bbbd0701)'],
    ready: true,
    hearing: true,
    supported: true,
    lacks: false,
    lacking: ['Hall'],
    trackHere: true,
    declined: false,
    shadowed: false,
    player: null,
    effects: [{ after: device, link: playersOn(ben, track)[0]?.link }],
    found: [null, null],
    clips: 1,
    rendered: 1,
    steps: [
      { plugin: 'Nova', rendered: 1, makers: [first] },
      { plugin: 'Hall', rendered: 1, makers: [first, `${second} from step 0`] },
    ],
  })
  assert.match(ann.session.sync.render.explain()[0]?.found[1] ?? '', /Hall\.vst3$/)
})

test('a Player that Live refuses gives way to a shadow track, and the plug-in replaces both', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  await ben.do.refuse({ kind: 'player', code: 'failed' })
  const { track, device } = await synthTrack(ann)
  await settle()
  const standing = (): number[] => [playersOn(ben, track).length, ben.live.addOns.shadows.size]
  assert.deepEqual([standing(), told(ben, 'could not be put on the track').length], [[0, 1], 1])
  ben.session.sync.render.setPlayer(false)
  ben.session.sync.render.setPlayer(true)
  await settle()
  assert.deepEqual(standing(), [1, 0])
  await ben.do.installPlugin({ name: 'Nova' })
  await ben.do.rescan()
  await clock.runAsync('70 s')
  assert.deepEqual([standing(), ben.live.set.tree.has(device)], [[0, 0], true])
})

test("deleting the Player deletes the plug-in for all, and Live's Undo brings it back for ten minutes", async (t) => {
  const { ann, ben, track, device, clock, settle } = await duo(t)
  await ann.do.turnKnob({ id: device, knob: 1, value: 0.5, configure: true })
  await settle()
  await ann.do.draw({
    id: track,
    target: `${device}:1`,
    points: [
      [0, 0.5],
      [2, 1],
    ],
  })
  await settle()
  const { client } = ann.session
  const onTrack = (): string[] =>
    client.doc
      .children(track)
      .map(({ id }) => id)
      .toSorted()
  const before = onTrack()
  const deleteFor = async (time: string): Promise<boolean> => {
    await ben.do.deletePlayer({ link: playersOn(ben, track)[0]!.link })
    await clock.runAsync(time)
    const deleted =
      !client.doc.has(device) && ann.live.set.tree.children(track, 'device').length === 0
    await ben.do.undo()
    await settle()
    return deleted
  }

  assert.deepEqual([await deleteFor('1 s'), onTrack()], [false, before])
  assert.deepEqual([await deleteFor('5 s'), onTrack()], [true, before])
  assert.equal(ann.live.set.tree.children(track, 'device').length, 1)
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
  assert.equal(told(ben, 'so Nova is deleted for everyone').length, 1)
  assert.deepEqual(
    [await deleteFor('11 min'), client.doc.has(device), playersOn(ben, track)],
    [true, false, []],
  )
})

for (const how of ["Live's Undo", "the app's"])
  test(`whoever tries an instrument of their own on a synth that they lack gets that back by ${how}`, async (t) => {
    const people = { ann: owner('Nova', 'Hall'), ben: {} }
    const { ann, ben, clock, settle } = await band(t, { people })
    const { track, device } = await synthTrack(ann, 'Hall')
    await settle()
    await ann.do.pickSound({ id: device, sound: 'Silk' })
    await clock.runAsync('10 min')
    const { tree } = ann.live.set
    const onTrack = () => tree.order(`devices:${track}`).map((id) => tree.get(id)!)
    const names = () => onTrack().map(({ props }) => props.name)
    await ben.do.load({ track, device: 'Operator', kind: 'instrument' })
    // The line breaks before anybody could ask whether a Player was only replaced.
    await clock.runAsync('1 s')
    ben.computer.network.cut()
    await clock.runAsync('20 s')
    assert.deepEqual(names(), ['Operator', 'Hall'])
    ben.computer.network.restore()
    await settle()
    if (how === "Live's Undo") {
      // First that takes out the Player that came for the effect.
      await ben.do.undo()
      await ben.do.undo()
    } else await clock.finish(ben.session.undo.undoStep())
    await settle()
    assert.deepEqual(names(), ['Nova', 'Hall'])
    const [synth] = onTrack()
    assert.match(Buffer.from(synth!.inside!.sound!).toString('latin1'), /Silk/)
    assert.deepEqual(
      ann.problems.filter(({ code }) => code === 'made_way'),
      [],
    )
    assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
  })

test("a synth that a Live holds but can't load keeps its sound and listed knobs when its person takes back that they replaced it", async (t) => {
  const { ann, ben, track, device, settle } = await duo(t, { live: { deadPlugins: ['Nova'] } })
  await ann.do.pickSound({ id: device, sound: 'Silk' })
  await ann.do.turnKnob({ id: device, knob: 1, value: 0.5, configure: true })
  await settle()
  await ben.do.load({ track, device: 'Operator', kind: 'instrument' })
  await settle()
  await ben.do.undo()
  await settle()
  const [synth] = ann.live.set.tree.children(track, 'device')
  assert.match(Buffer.from(synth!.inside!.sound!).toString('latin1'), /Silk/)
  assert.equal(synth!.props['x:configure'], '1')
})

test("a deleted synth is heard no longer, also while the effect that came with that waits for this Live's person", async (t) => {
  const { ann, ben, track, device, clock } = await duo(t)
  ben.live.inputTracker.hold()
  await ann.do.erase({ id: device })
  await ann.do.load({ track, device: 'Reverb' })
  await clock.runAsync('3 s')
  assert.deepEqual([playersOn(ben, track), ben.live.set.tree.children(track, 'device')], [[], []])
})

for (const from of ['the browser', 'another track'])
  test(`a Max instrument that somebody lacks comes back when they undo that one from ${from} replaced it`, async (t) => {
    const people = { ann: {}, ben: { live: { noMax: true } } }
    const { ann, ben, clock, settle } = await band(t, { people })
    const track = await ann.do.addTracks({ name: 'Lead' })
    await ann.do.load({ track, device: 'Poly', max: { className: 'MxDeviceInstrument' } })
    await settle()
    const solved: string[] = []
    ben.session.on('solved', ({ code }) => solved.push(code))
    const own = from === 'another track' ? await ben.do.addTracks({}) : track
    const synth = await ben.do.load({ track: own, device: 'Operator', kind: 'instrument' })
    await settle()
    if (own !== track) await ben.do.move({ id: synth, track, index: 0 })
    await settle()
    const names = () => ann.live.set.tree.children(track, 'device').map(({ props }) => props.name)
    assert.deepEqual(names(), ['Operator'])
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    assert.deepEqual([names(), solved.includes('made_way')], [['Poly'], true])
  })

test("a deleted track comes back with the plug-ins that only others have, by Live's Undo as by the app's", async (t) => {
  const people = { ann: owner('Nova', 'Hall'), ben: {} }
  const { ann, ben, clock } = await band(t, { people })
  const { track } = await synthTrack(ann, 'Hall')
  const undos = {
    app: () => ben.session.undo.undoStep(),
    Live: () => ben.do.undo(),
    'only Live': () => ben.do.undo(),
  }
  const backAfter = async (undo: () => unknown) => {
    await clock.runAsync('30 s')
    await ben.do.erase({ id: ben.session.sync.ids.toLive(track) })
    await clock.runAsync('3 s')
    await clock.finish(Promise.resolve(undo()))
    await clock.runAsync('20 s')
    const devices = ann.session.client.doc.children(track, 'device')
    return devices.map(({ props }) => [props.name, 'pluginState' in props])
  }
  const [nova, hall] = [
    ['Nova', true],
    ['Hall', true],
  ]
  for (const [whose, undo] of Object.entries(undos)) {
    ben.session.undo.setEnabled(whose !== 'only Live')
    assert.deepEqual(await backAfter(undo), [nova, hall], whose)
  }
  // One that was deleted by itself meanwhile stays away.
  const { client, sync } = ann.session
  await ann.do.erase({ id: sync.ids.toLive(client.doc.children(track, 'device')[1]!.id) })
  assert.deepEqual(await backAfter(undos.Live), [nova])
})

test('a track that somebody duplicates keeps the plug-ins that only others have', async (t) => {
  const people = { ann: owner('Nova', 'Hall', 'Room'), ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  const { track, device, clip } = await synthTrack(ann, 'Hall')
  await ann.do.load({ track, device: 'Echo' })
  await ann.do.load({ track, device: 'Room', plugin: true })
  await ann.do.turnKnob({ id: device, knob: 1, value: 0.5, configure: true })
  await settle()
  const points: [number, number][] = [
    [0, 0.5],
    [1, 1],
  ]
  for (const id of [track, clip]) await ann.do.draw({ id, target: `${device}:1`, points })
  await settle()
  const { client } = ann.session
  const contents = (on: string) => {
    const { doc } = client
    const devices = doc.children(on, 'device')
    const places = [on, ...doc.children(on, 'clip').map(({ id }) => id)]
    const automation = places.flatMap((id) =>
      doc.children(id).filter(({ type }) => type === 'lane' || type === 'envelope'),
    )
    const moved = automation.map(({ type, props: { target, ...props } }) => {
      const knob = devices.findIndex(({ id }) => target === `${id}:1`)
      return [type, knob, props]
    })
    return [devices.map(({ props }) => props), moved]
  }

  const copy = await ben.do.duplicate({ id: track })
  await settle()
  assert.deepEqual(contents(copy), contents(track))
  assert.equal(ann.live.set.tree.children(copy, 'device').length, 4)
  await ben.do.notes({ clip: client.doc.children(copy, 'clip')[0]!.id, add: [{ props: note(72) }] })
  await settle()
  const heard = [track, copy].map((on) => {
    const { link } = playersOn(ben, on).find(({ kind }) => kind === 'instrument')!
    return pitchesIn(ben.live.playerHost.clipsOf(link)[0]?.file)
  })
  assert.deepEqual(heard, [[69], [69, 72]])
  for (let steps = 0; steps < 2; steps++) {
    await clock.finish(ben.session.undo.undoStep())
    await settle()
  }
  assert.equal(client.doc.has(copy), false)
})

test('a track that is duplicated at home keeps the plug-ins that only others have', async (t) => {
  const { ann, ben, track, clock, settle } = await duo(t)
  await clock.finish(ben.leave())
  const copy = await ben.do.duplicate({ id: track })
  await clock.finish(ben.join())
  await settle()
  const there = ann.session.sync.ids.toLive(ben.session.sync.ids.toDoc(copy)!)
  assert.deepEqual(
    ann.live.set.tree.children(there, 'device').map(({ props }) => props.name),
    ['Nova'],
  )
  assert.deepEqual(pitchesIn(scoreOn(ben, copy)[0]?.file), [69])
})

test('what is added among plug-ins that are missing here goes behind them, also while away or at once', async (t) => {
  const { ann, ben, track, clock, settle } = await duo(t)
  await ann.do.load({ track, device: 'Hall', plugin: true })
  await settle()
  const chain = (on = track): unknown[] => {
    const devices = ann.session.client.doc.children(on, 'device')
    // With equal keys the order would hang on the ids.
    assert.equal(new Set(devices.map(({ order }) => order)).size, devices.length)
    return devices.map(({ props }) => props.name)
  }
  const echo = await ben.do.load({ track, device: 'Echo' })
  await ben.do.load({ track, device: 'Delay' })
  await settle()
  assert.deepEqual(chain(), ['Nova', 'Hall', 'Echo', 'Delay'])
  await ben.do.move({ id: echo, index: 1 })
  await settle()
  assert.deepEqual(chain(), ['Nova', 'Hall', 'Delay', 'Echo'])
  await clock.finish(ben.leave())
  await ben.do.load({ track, device: 'Reverb' })
  await ben.do.load({ track, device: 'Pitch' })
  await clock.finish(ben.join())
  await settle()
  assert.deepEqual(chain(), ['Pitch', 'Nova', 'Hall', 'Delay', 'Echo', 'Reverb'])

  const empty = await ann.do.addTracks({})
  await settle()
  await ann.do.load({ track: empty, device: 'Nova', plugin: true, kind: 'instrument' })
  await ben.do.load({ track: empty, device: 'Echo' })
  await settle()
  assert.deepEqual(chain(empty), ['Nova', 'Echo'])
})

test("a viewer's deleted Player deletes nothing, and stays away until Live's Undo brings it back", async (t) => {
  const { ann, ben, track, device, settle } = await duo(t, { role: 'viewer' })
  await ben.do.deletePlayer({ link: playersOn(ben, track)[0]!.link })
  await settle()
  assert.deepEqual([ann.session.client.doc.has(device), playersOn(ben, track)], [true, []])
  await ben.do.undo()
  await settle()
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
})

test("a deleted Player inside a rack comes back by Live's Undo", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  const track = await ann.do.addTracks({})
  const devices = [{ className: 'PluginDevice', name: 'Nova', kind: 'instrument' }]
  await ann.do.load({ track, device: 'Instrument Rack', chains: [{ name: 'A', devices }] })
  await settle()
  const before = playersOn(ben, track)
  await ben.do.deletePlayer({ link: before[0]!.link })
  await settle()
  assert.deepEqual(playersOn(ben, track), [])
  await ben.do.undo()
  await settle()
  assert.deepEqual(playersOn(ben, track), before)
})

test('a saved Set comes back with one Player, which still hears edits', async (t) => {
  const { ann, ben, track, clip, settle } = await duo(t)
  const path = `${ben.computer.homeDir}/Song.als`
  await ben.do.save({ path })
  await ben.do.open({ path })
  await settle()
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await settle()
  assert.equal(playersOn(ben, track).length, 1)
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69, 72])
  assert.equal(ann.live.set.tree.children(track, 'device').length, 1)
})

test('a Player that is deleted while the session is still being written into Live deletes its plug-in then', async (t) => {
  const { ann, ben, track, device, clock, settle } = await duo(t)
  const path = `${ben.computer.homeDir}/Song.als`
  await ben.do.save({ path })
  await ben.do.open({ path })
  await clock.runAsync('4 s')
  await ben.do.deletePlayer({ link: playersOn(ben, track)[0]!.link })
  await clock.runAsync('4 s')
  assert.deepEqual([playersOn(ben, track), told(ben, 'deleted for everyone')], [[], []])
  await settle()
  assert.equal(ann.session.client.doc.has(device), false)
})

test("Live's own Undo of a Player is told, as its plug-in is silent then", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  await synthTrack(ann)
  await settle()
  await ben.do.undo()
  await settle()
  assert.equal(told(ben, "Live's Undo also took out the Vantoro Player").length, 1)
})

test('of two Players at one rack, each is found again after the connection to Live broke', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: owner('Bass', 'Hall'), ben: {} },
  })
  const track = await ann.do.addTracks({})
  const devices = [{ className: 'PluginDevice', name: 'Bass', kind: 'instrument' }]
  await ann.do.load({ track, device: 'Instrument Rack', chains: [{ name: 'A', devices }] })
  await settle()
  const hall = await ann.do.load({ track, device: 'Hall', plugin: true })
  const clip = await addClip(ann, track, 0, 69)
  await settle()
  await ben.do.cut()
  await clock.runAsync('2 min')
  await ann.do.set({ id: clip, props: { start: 8 } })
  await settle()
  const behind = playersOn(ben, track).find(({ inner }) => inner === undefined)!
  assert.deepEqual(
    ben.live.playerHost.clipsOf(behind.link).map(({ at }) => at),
    [8],
  )
  await ann.do.erase({ id: hall })
  await settle()
  assert.equal(playersOn(ben, track).length, 1)
})

test('when the last owner leaves, a changed clip plays a guide sound and the person is told once', async (t) => {
  const { ann, ben, track, clip, clock } = await duo(t)
  await clock.finish(ann.leave())
  await ben.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.runAsync('7 s')
  assert.deepEqual(told(ben, 'nobody in the session'), [])
  await clock.runAsync('30 s')
  assert.equal(told(ben, 'with a plain guide sound here').length, 1)
  assert.equal(scoreOn(ben, track)[0]?.notes.length, 2)
})

test('whoever works on without plug-ins, over lines that break, reads once how each is heard', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: owner('Nova', 'Hall'), ben: {} },
  })
  await ann.do.load({ track: 'master', device: 'Hall', plugin: true })
  const track = await ann.do.addTracks({})
  const devices = [{ className: 'PluginDevice', name: 'Nova', kind: 'instrument' }]
  await ann.do.load({ track, device: 'Instrument Rack', chains: [{ name: 'A', devices }] })
  await settle()
  await addClip(ann, track, 0, 69)
  await settle()
  ben.live.inputTracker.hold()
  await ben.do.cut()
  await clock.runAsync('3 min')
  for (let breaks = 0; breaks < 2; breaks++) {
    ben.computer.network.cut()
    await clock.runAsync('40 s')
    ben.computer.network.restore()
    await settle()
  }
  const places = ["is in Hall's place", "is in Nova's place"]
  assert.deepEqual(
    places.map((place) => told(ben, place).length),
    [1, 1],
  )
})

test('each kind of limited stand-in gets a Player in its place and one sentence', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: owner('Nova', 'Hall'), ben: {} } })
  const { render } = ben.session.sync
  // The capture side is made up here: Ann's own offers nothing.
  ann.session.sync.render.setRender(false)
  ann.session.sync.devices.setCapture(false)
  let makers = ['ann']
  const line = { where: { arr: 4 }, length: 4, tempo: 120, file: '', loop: false, notes: [] }
  render.setLimitedAudio({ scoreFor: async () => ({ lines: [line], makers, frozen: false }) })
  const hall = (track: string): Promise<string> =>
    ann.do.load({ track, device: 'Hall', plugin: true })
  const rack = (track: string, device: string, name: string, kind: string): Promise<string> =>
    ann.do.load({
      track,
      device,
      chains: [{ name: 'A', devices: [{ className: 'PluginDevice', name, kind }] }],
    })

  const audio = await ann.do.addTracks({ kind: 'audio' })
  const onAudio = await hall(audio)
  const reverb = await ann.do.load({ track: audio, device: 'Reverb' })
  const afterReverb = await hall(audio)
  await hall(await ann.do.group({ tracks: [audio] }))
  await hall(await ann.do.add({ type: 'return' }))
  await hall('master')
  const { track: midi, device: nova } = await synthTrack(ann)
  await ann.do.load({ track: midi, device: 'Echoes', max: { className: 'MxDeviceMidiEffect' } })
  await rack(await ann.do.addTracks({ kind: 'audio' }), 'Audio Effect Rack', 'Hall', 'audio_effect')
  await rack(await ann.do.addTracks({}), 'Instrument Rack', 'Nova', 'instrument')
  await settle(30)

  const sentences = [
    "audio clips as Live plays them. The Vantoro Player's effect is in Hall's place: ann's computer makes",
    'it comes after Reverb, which only Live plays.',
    "what the group's tracks play together.",
    'what the tracks send to this return.',
    'the whole song as Live plays it.',
    "changes the notes it plays, so Nova can't be rendered outside Live: the Vantoro Player plays it as ann's Live",
    'it is inside Audio Effect Rack, and what comes before it there only Live plays.',
    "is in Nova's place inside the rack",
  ]
  assert.deepEqual(
    sentences.map((part) => told(ben, part).length),
    sentences.map(() => 1),
    told(ben, '').join('\n'),
  )
  assert.deepEqual([told(ben, '').length, ben.live.addOns.players.length], [8, 8])
  assert.deepEqual([render.limitedNeeds().length, scoreOn(ben, audio)[0]?.at], [8, 4])
  const [top, later] = playersOn(ben, audio).toSorted(
    (a, b) => Number(Boolean(a.after)) - Number(Boolean(b.after)),
  )
  assert.deepEqual(
    render.dryPlaces().filter(({ trackId }) => trackId === audio),
    [
      { trackId: audio, node: audio, after: null, last: onAudio, fx: top?.link },
      { trackId: audio, node: reverb, after: reverb, last: afterReverb, fx: later?.link },
    ],
  )
  const after = 'it comes after Reverb, which only Live plays'
  assert.deepEqual(
    render.explainLimited().find(({ why }) => why === after),
    {
      track: nodePath(ben.session.client.doc, audio),
      trackId: audio,
      kind: 'effect',
      after: reverb,
      first: false,
      devices: [afterReverb],
      why: after,
      link: later?.link,
      placed: true,
    },
  )
  assert.deepEqual(render.notePlayers(), [
    { trackId: midi, instrumentId: nova, link: playersOn(ben, midi)[0]?.link },
  ])

  makers = []
  await ben.do.arm({ track: audio })
  await settle()
  assert.deepEqual(
    [told(ben, 'for you now').length, told(ben, 'this track is armed').length],
    [8, 2],
  )
})

test('a Player is put once the device before it is here, and Live is left alone until then', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: owner('Hall'), ben: {} } })
  ben.session.sync.render.setLimitedAudio({
    scoreFor: async () => ({ lines: [], makers: ['ann'], frozen: false }),
  })
  for (const way of ['fetch', 'keep'] as const)
    t.mock.method(ben.session.files!, way, () => Promise.reject(new Error('no')))
  const track = await ann.do.addTracks({ kind: 'audio' })
  await ann.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }],
  })
  await ann.do.load({ track, device: 'Hall', plugin: true })
  await clock.runAsync('2 min')
  await settle(70)
  assert.equal(playersOn(ben, track).length, 0)
  t.mock.restoreAll()
  const isHere = () => ben.live.set.tree.order(`devices:${track}`).length > 0
  await clock.until(isHere, '20 min')
  await clock.until(() => playersOn(ben, track).length === 1, '61 s')
})

test("a plug-in that Live holds but can't load gets the Player's effect behind it, and one without a sound a notice", async (t) => {
  const { ben, track, device, clock } = await duo(t, { live: { deadPlugins: ['Nova', 'Wreck'] } })
  assert.deepEqual(
    playersOn(ben, track).map(({ kind, after }) => [kind, after]),
    [['effect', device]],
  )
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
  assert.equal(told(ben, "Nova isn't loaded in this Live").length, 1)
  await ben.do.load({
    track: await ben.do.addTracks({}),
    device: 'Wreck',
    plugin: true,
    kind: 'instrument',
  })
  await clock.runAsync('55 s')
  assert.equal(told(ben, 'so only those hear it who have it').length, 0)
  await clock.runAsync('20 s')
  assert.equal(told(ben, 'so only those hear it who have it').length, 1)
})

test('a synth is heard also before an effect that was loaded without the helper, whose sound never comes', async (t) => {
  const live = { plugins: ['Hall'], services: { devices: 'unsupported' } } as const
  const { ann, ben, track, clip, settle } = await duo(t, { live })
  await ben.do.load({ track, device: 'Hall', plugin: true })
  await settle()
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await settle(40)
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69, 72])
})

test('a peer who will render soon holds back the notice that nobody can, for two minutes', async (t) => {
  const { ann, ben, clock } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  ann.session.sync.render.setContent(
    madeUpChecks({ rendersHere: () => false, rendersSoon: () => true }),
  )
  await synthTrack(ann)
  await clock.runAsync('115 s')
  assert.equal(told(ben, 'nobody in the session').length, 0)
  await clock.runAsync('25 s')
  assert.equal(told(ben, 'nobody in the session').length, 1)
})

for (const [has, lacks, isCapture, render] of [
  ['win32', 'darwin', false, true],
  ['darwin', 'win32', true, true],
  ['win32', 'darwin', true, false],
] as const) {
  const tool = render ? 'renders' : 'records'
  test(`a plug-in whose on switch is automated is heard on ${lacks} as ${has} ${tool} it`, async (t) => {
    const people = { ann: { ...owner('Nova'), render, platform: has }, ben: { platform: lacks } }
    const { ann, ben, clock, settle } = await band(t, { people })
    const { track, device } = await synthTrack(ann)
    const [on, off] = [[0, 1] as [number, number], [1.5, 0] as [number, number]]
    await ann.do.draw({ id: track, target: `${device}:0`, points: [on, off] })
    await settle()
    await ann.do.play({ at: 0 })
    await clock.runAsync('3 s')
    await ann.do.stop()
    await settle()
    const { rate } = readWav(scoreOn(ben, track)[0]!.file!)
    assert.equal(rate === TAP_RATE, isCapture)
  })
}

test('where nobody has a render program, a plug-in is heard as its owner last played it', async (t) => {
  const people = { ann: { ...owner('Nova'), render: false }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  const { track, clip } = await synthTrack(ann)
  for (const expected of [[69], [69, 72]]) {
    await settle(20)
    assert.equal(told(ben, "plays it as ann's Live plays it").length, 1)
    await ann.do.play({ at: 0 })
    await clock.runAsync('3 s')
    await ann.do.stop()
    await settle()
    assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]!.file), expected)
    await ann.do.notes({ clip, add: [{ props: note(72) }] })
  }
})

const RACK = {
  device: 'Instrument Rack',
  chains: [
    { name: 'A', devices: [{ className: 'PluginDevice', name: 'Nova', kind: 'instrument' }] },
  ],
}

test('on a Mac the synth of a rack that came empty is heard behind it, also after a return', async (t) => {
  const people = { ann: owner('Nova'), ben: onMac(owner('Nova')) }
  const { ann, ben, clock, settle } = await band(t, { people })
  const [track, own] = [await ann.do.addTracks({}), await ben.do.addTracks({})]
  await ann.do.load({ track, ...RACK })
  await ben.do.load({ track: own, ...RACK })
  await addClip(ann, track, 0, 69)
  await settle()
  // Ann got that one empty, and puts something else into it.
  const [rack] = ann.live.set.tree.children(own, 'device')
  await ann.do.addChain({ id: rack!.id, chain: RACK.chains[0]! })
  const isHeard = async (): Promise<void> => {
    await settle(20)
    assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
    assert.deepEqual(playersOn(ben, own), [])
  }
  await isHeard()
  assert.equal(told(ben, 'the rack is empty in your Live').length, 1)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await isHeard()
})
