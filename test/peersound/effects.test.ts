import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import { readSound } from '../../app/engine/peersound/index.ts'
import { PluginCatalog } from '../../app/engine/render/index.ts'
import type { Musician } from '../world/index.ts'
import { longClip, propsOf, quiet, song } from './captures.testing.ts'
import {
  addClip,
  jobsOf,
  note,
  pitchesIn,
  scoreOn,
  synthTrack,
  told,
  uploadsGiveUp,
} from './peer-sound.testing.ts'

const inRack = (name: string, kind: string) => [
  { name: 'A', devices: [{ className: 'PluginDevice', name, kind }] },
]

test('an effect on an audio track, and one inside a rack, come back over what arrives at them', async (t) => {
  const { ann, ben, clock, play } = await song(t, { ann: quiet('Hall') })
  const audio = await ann.do.addTracks({ kind: 'audio' })
  await ann.do.load({ track: audio, device: 'Hall', plugin: true })
  const path = ann.computer.writeFile('kick.wav', 'a kick')
  await ann.do.addClips({ track: audio, props: { view: 'arrangement', start: 0, length: 4 }, path })
  const midi = await ann.do.addTracks({})
  await ann.do.load({ track: midi, device: 'Operator' })
  await ann.do.load({
    track: midi,
    device: 'Audio Effect Rack',
    chains: inRack('Hall', 'audio_effect'),
  })
  await addClip(ann, midi, 0, 73)
  await clock.runAsync('20 s')
  await play(ben, 4000)
  assert.deepEqual([jobsOf(ann), scoreOn(ben, audio)[0]?.state], [[2], 'current'])
  assert.deepEqual(pitchesIn(scoreOn(ben, midi)[0]?.file), [73])
})

test('what was recorded while the owner of an effect was away is rendered once they are back', async (t) => {
  const { ann, ben, track, clock, play } = await longClip(t, { ann: quiet('Hall') }, 4)
  await clock.finish(ann.leave())
  await play(ben, 4000)
  await clock.finish(ann.join())
  await clock.runAsync('10 s')
  assert.equal(scoreOn(ben, track)[0]?.state, 'current')
})

test('passages after the twelfth lengthen the joined file, and its former versions are deleted', async (t) => {
  const { ben, track, clock } = await longClip(t, { ann: quiet('Hall') }, 112)
  await ben.do.play({ at: 0 })
  await clock.until(
    () => scoreOn(ben, track)[0]?.length === 112 && scoreOn(ben, track)[0]?.state === 'current',
  )
  await ben.do.stop()
  const file = scoreOn(ben, track)[0]!.file!
  const { frames, rate } = (await readSound(file))!
  assert.ok(frames.length / 2 / rate >= 56)
  await clock.runAsync('70 s')
  assert.deepEqual(
    readdirSync(dirname(file)).filter((name) => name.startsWith('run-')),
    [basename(file)],
  )
})

test('under a tempo map the passages are rendered, and their line carries the map', async (t) => {
  const { ann, ben, track, clock, play } = await longClip(t, { ann: quiet('Hall') }, 20)
  await ann.do.draw({
    id: 'master',
    target: 'mixer:Tempo',
    points: [
      [0, 120],
      [24, 120],
      [32, 90],
    ],
  })
  await clock.runAsync('10 s')
  await play(ben, 12_000)
  const [line] = scoreOn(ben, track)
  assert.deepEqual([line?.length, pitchesIn(line?.file)], [20, [69]])
  assert.ok(line!.map.length > 1 && line!.tempo < 120)
})

test('a clip with a groove is rendered again from the notes that reached the Player', async (t) => {
  const { ann, ben, clock, play } = await song(t, { ann: quiet('Nova') })
  const { track, clip, device } = await synthTrack(ann)
  await ann.do.add({ type: 'groove', props: { name: 'My Swing' } })
  await ann.do.set({ id: clip, props: { groove: 'My Swing' } })
  await clock.runAsync('20 s')
  assert.deepEqual([jobsOf(ann), scoreOn(ben, track)[0]?.byPosition], [[1], true])
  assert.equal(told(ben, 'some clips play with a groove').length, 1)
  await play(ben, 4000)
  assert.match(JSON.stringify(propsOf(ben, clip)[`cap@${device}`]), /"in-[0-9a-f]{32}\.wav"/)
})

for (const [what, route, heard] of [
  ['a drum pad plays its own note at another pitch', 'd69>72', [[72], [72]]],
  [
    'a drawn chain selector lets notes through inside its zone only',
    'p@s0,0-60,60',
    [[69, 71], null],
  ],
  [
    "a drawn chain selector in a zone's fade leaves the clip to Live",
    'p@s0,10-60,60',
    [null, null],
  ],
] as const) {
  test(`inside a rack, ${what}`, async (t) => {
    const { ann, ben, clock } = await song(t, { ann: quiet('Nova') })
    const track = await ann.do.addTracks({})
    const id = await ann.do.load({
      track,
      device: 'Instrument Rack',
      chains: inRack('Nova', 'instrument'),
    })
    await clock.runAsync('10 s')
    // The virtual Live has no zones: its report of the route is replaced.
    const { set } = ann.live
    const plugin = (set.get(id).props._np as Record<string, Props>)['0.0']
    set.edit('person', 'Zones', () =>
      set.tree.set(set.get(id), '_np', { '0.0': { ...plugin, r: route } }),
    )
    if (route.includes('@s'))
      await ann.do.draw({
        id: track,
        target: `${id}:17`,
        points: [
          [0, 5],
          [4, 5],
          [6, 100],
        ],
      })
    await ann.do.addClips({
      track,
      props: { view: 'arrangement', start: 0, length: 2 },
      notes: [note(69), note(71)],
    })
    await addClip(ann, track, 8, 69)
    await clock.runAsync('20 s')
    const lines = scoreOn(ben, track).sort((a, b) => a.at - b.at)
    assert.deepEqual(
      lines.map(({ file }) => file && pitchesIn(file)),
      heard,
    )
  })
}

test('an effect whose patch changes while its file is looked for is rendered with the new one', async (t) => {
  const { ann, clock, ben, play } = await song(t, { ann: quiet('Hall') })
  const resolve = Reflect.get(PluginCatalog.prototype, 'resolve') as PluginCatalog['resolve']
  const slow: PluginCatalog['resolve'] = async function (this: PluginCatalog, wanted) {
    await new Promise<void>((done) => void clock.after(20_000, done))
    return resolve.call(this, wanted)
  }
  t.mock.method(PluginCatalog.prototype, 'resolve', slow)
  const track = await ann.do.addTracks({})
  await ann.do.load({ track, device: 'Operator' })
  const hall = await ann.do.load({ track, device: 'Hall', plugin: true })
  const clip = await addClip(ann, track, 0, 69)
  await clock.runAsync('5 s')
  await play(ben, 3000)
  const made: unknown[] = []
  for (const sound of ['Cave', 'Plate', 'Cave']) {
    await ann.do.pickSound({ id: hall, sound })
    await clock.runAsync('40 s')
    made.push(propsOf(ann, clip)[`cap@${hall}`])
  }
  assert.ok(made[0])
  assert.deepEqual(made[0], made[2])
})

test('a patch that is slow to arrive holds up the sounds of its own track only', async (t) => {
  const people = { ann: quiet('Nova', 'Hall'), cy: { live: { plugins: ['Nova', 'Hall'] } } }
  const { ann, ben, cy, clock, play } = await song(t, people)
  const [synth, slowSynth] = [await synthTrack(ann), await synthTrack(ann)]
  const halls = [await ann.do.addTracks({}), await ann.do.addTracks({})] as const
  const devices: string[] = [slowSynth.device]
  for (const track of halls) {
    await ann.do.load({ track, device: 'Operator' })
    devices.push(await ann.do.load({ track, device: 'Hall', plugin: true }))
    await addClip(ann, track, 0, 69)
  }
  await clock.runAsync('20 s')
  cy.computer.network.bytesPerSecond = 400
  for (const device of devices.slice(0, 2)) {
    const id = cy.session.sync.ids.toLive(device)
    await cy.do.pickSound({ id, sound: device.repeat(5000) })
  }
  await clock.runAsync('20 s')
  await ben.do.notes({ clip: ben.session.sync.ids.toLive(synth.clip), add: [{ props: note(72) }] })
  await play(ben, 4000)
  const states = (): unknown[] =>
    [synth.track, halls[1], slowSynth.track, halls[0]].map((id) => scoreOn(ben, id)[0]?.state)
  assert.deepEqual(states(), ['current', 'current', 'stale', 'stale'])
  cy.computer.network.bytesPerSecond = null
  await clock.until(() => states().every((state) => state === 'current'))
})

test('what arrives at an effect is recorded again when its first recording was lost', async (t) => {
  const { ann, ben, cy, track, clock, play } = await longClip(t, { ann: quiet('Hall'), cy: {} }, 4)
  cy.session.sync.render.setHear(true)
  await clock.runAsync('5 s')
  const share = uploadsGiveUp(t)
  await play(ben, 4000)
  await ben.kill()
  share.mock.restore()
  await clock.runAsync('3 min')
  assert.deepEqual([jobsOf(ann), scoreOn(cy, track)[0]?.state], [[0], 'stale'])
  await play(cy, 4000)
  await clock.runAsync('20 s')
  assert.deepEqual([jobsOf(ann), scoreOn(cy, track)[0]?.state], [[1], 'current'])
})

for (const [what, length] of [
  ['a whole clip', 4],
  ['passages', 20],
] as const) {
  test(`while an effect's first renderer fails with ${what}, the backup makes it in its turn`, async (t) => {
    const owners = { ann: quiet('Hall'), cy: quiet('Hall') }
    const { ann, ben, cy, track, hall, play, clock } = await longClip(t, owners, length)
    const idOf = ({ session }: Musician): string => session.client.clientId!
    const first = idOf(ann) < idOf(cy) ? ann : cy
    first.computer.render.settings.faults = ['crash']
    await play(ben, length * 500 + 2000)
    await clock.runAsync('100 s')
    assert.equal(scoreOn(ben, track)[0]?.state, 'current')
    // By now the first leaves the effect to it.
    await ann.do.pickSound({ id: hall, sound: 'Cave' })
    await clock.runAsync('15 s')
    assert.equal(scoreOn(ben, track)[0]?.state, 'current')
  })
}

test('while the render program cannot be started nothing is given up, however long that takes', async (t) => {
  const { ann, ben, track, clock, play } = await longClip(t, { ann: quiet('Nova', 'Hall') }, 4)
  const { render } = ann.computer
  render.blocked = true
  const synth = await synthTrack(ann)
  await play(ben, 4000)
  await clock.runAsync('40 min')
  const states = (): unknown[] => [track, synth.track].map((id) => scoreOn(ben, id)[0]?.state)
  assert.deepEqual([states(), told(ann, 'after 6 tries')], [['stale', 'stale'], []])
  render.blocked = false
  await clock.runAsync('2 min')
  assert.deepEqual(states(), ['current', 'current'])
})

test('an effect whose plug-in crashes is tried now and then, and heard once it works', async (t) => {
  const { ann, ben, track, clock, play } = await longClip(t, { ann: quiet('Hall') }, 20)
  const { settings } = ann.computer.render
  settings.faults = ['crash']
  await play(ben, 12_000)
  await clock.runAsync('30 min')
  assert.ok(jobsOf(ann)[0]! <= 30)
  settings.faults = []
  await clock.runAsync('6 min')
  assert.equal(scoreOn(ben, track)[0]?.state, 'current')
})
