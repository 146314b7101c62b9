// Somebody's older Live lacks devices that others use. Whatever they copy there, the others have it whole.
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { band, describeSet, differencesBetween, onMac } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { codes, duo } from './contents.testing.ts'
import { named } from './returning.testing.ts'

const SLOPE: [number, number][] = [
  [2, 0.1],
  [6, 0.9],
  [22, 0.4],
]
const inside = (name: string, className: string) => ({ name, devices: [{ className, name }] })

/** Ann's Set after what Ben did. */
async function setAfter(
  t: TestContext,
  liveVersion: string,
  act: (ben: Musician) => Promise<unknown>,
  isAtHome: boolean,
): Promise<Map<string, unknown>> {
  const { ann, ben, clock, settle } = await band(t, {
    people: {
      ann: { live: { liveVersion: '12.4.1', returns: 1 } },
      ben: { live: { liveVersion } },
    },
  })
  const beat = await ann.do.addTracks({ name: 'Beat' })
  const drums = await ann.do.load({ track: beat, device: 'Drum Sampler' })
  await ann.do.load({ track: beat, device: 'Saturator' })
  const [scene] = ann.live.set.tree.order('scenes')
  const clip = await ann.do.addClips({
    track: beat,
    props: { view: 'session', scene: scene!, length: 4, name: 'Shuffle' },
    notes: [{ pitch: 38, start: 1, duration: 0.5 }],
  })
  for (const id of [clip, beat]) await ann.do.draw({ id, target: `${drums}:2`, points: SLOPE })
  for (const start of [0, 8, 16])
    await ann.do.addClips({
      track: beat,
      props: { view: 'arrangement', start, length: 8, name: `Part ${start}` },
      notes: [{ pitch: 40, start: 2, duration: 1 }],
    })
  const bass = await ann.do.addTracks({ name: 'Bass' })
  await ann.do.load({ track: bass, device: 'Drum Sampler' })
  await ann.do.addClips({
    track: bass,
    props: { view: 'arrangement', start: 0, length: 24, name: 'Low' },
    notes: [{ pitch: 30, start: 2, duration: 1 }],
  })
  const tape = await ann.do.addTracks({ name: 'Tape', kind: 'audio' })
  const chains = [inside('Wide', 'AutoFilter2'), inside('Far', 'Reverb')]
  const rack = await ann.do.load({ track: tape, device: 'Audio Effect Rack', chains })
  await ann.do.set({ id: rack, props: { 'p:3': 40 } })
  await settle()
  await clock.runAsync('1 min')
  if (isAtHome) await clock.finish(ben.leave())
  await act(ben)
  if (isAtHome) await clock.finish(ben.join())
  await settle()
  await clock.runAsync('2 min')
  return describeSet(ann.live)
}

const copyOver = (ben: Musician, bars: { at: number; length: number; to: number }) =>
  ben.do.copyOver({ tracks: [named(ben, 'Beat'), named(ben, 'Bass')], ...bars })

const ACTS: Record<string, (ben: Musician) => Promise<unknown>> = {
  'copies a clip, a rack and tracks': async (ben) => {
    const [beat, tape] = [named(ben, 'Beat'), named(ben, 'Tape')]
    await ben.do.duplicate({ id: ben.live.set.tree.children(beat, 'clip')[0]!.id })
    await ben.do.duplicate({ id: ben.live.set.tree.children(tape, 'device')[0]!.id })
    await ben.do.duplicate({ id: tape })
    // Live selects the copy, which is copied next.
    const copy = await ben.do.duplicate({ id: beat })
    await ben.do.rename({ id: await ben.do.duplicate({ id: copy }), name: 'Beat, louder' })
  },
  'groups tracks': (ben) => ben.do.group({ tracks: [named(ben, 'Beat'), named(ben, 'Tape')] }),
  // Neither is a copy of what it stands beside.
  'adds a rack and a track': async (ben) => {
    const chains = [inside('Own', 'Delay')]
    await ben.do.load({ track: named(ben, 'Tape'), device: 'Audio Effect Rack', chains })
    const index = ben.live.set.tree.order('tracks').indexOf(named(ben, 'Beat')) + 1
    await ben.do.addTracks({ index })
    // Live gives each new track some color.
    const id = await ben.do.addTracks({})
    await ben.do.set({ id, props: { name: 'Bass', color: 0x5cffe8 } })
  },
  'inserts bars within the last clips': (ben) => ben.do.insertTime({ at: 20, length: 4 }),
  'deletes where the last clips begin': (ben) => ben.do.deleteTime({ at: 16, length: 2 }),
  'copies bars over the last clips': (ben) => copyOver(ben, { at: 18, length: 2, to: 20 }),
  'copies bars over the end of the last clips': (ben) =>
    copyOver(ben, { at: 20, length: 4, to: 22 }),
  'copies bars over the last clips, and others over those': async (ben) => {
    await copyOver(ben, { at: 0, length: 8, to: 16 })
    await copyOver(ben, { at: 4, length: 8, to: 16 })
  },
}
/** Automation of a lacking device follows duplicated time only in the session. */
const TOGETHER: typeof ACTS = {
  'duplicates bars': (ben) => ben.do.duplicateTime({ at: 0, length: 8 }),
}
for (const isAtHome of [false, true])
  for (const [what, act] of Object.entries(isAtHome ? ACTS : { ...ACTS, ...TOGETHER })) {
    const where = isAtHome ? 'at home' : 'in the session'
    test(`whoever ${what} in an older Live ${where} does the same for everyone`, async (t) => {
      const whole = await setAfter(t, '12.4.1', act, isAtHome)
      const old = await setAfter(t, '12.0.5', act, isAtHome)
      deepEqual(differencesBetween(whole, old), [])
    })
  }

test('what may be a copy of a rack, or a new one, stays as it is, and its person reads so', async (t) => {
  const { ann, ben, settle, track } = await duo(t, { ben: { liveVersion: '12.1.5' } })
  const chains = [inside('Wide', 'AutoFilter2')]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  const racks = ({ live }: Musician) =>
    [...live.set.tree.all()].filter(({ props }) => props.name === 'Audio Effect Rack')
  await ben.do.duplicate({ id: racks(ben)[0]!.id })
  await settle()
  deepEqual(
    racks(ann).map((rack) => rack.inside?.chains?.length ?? 0),
    [1, 0],
  )
  deepEqual(
    codes(ben).filter((code) => code === 'unshared_contents'),
    ['unshared_contents'],
  )
})

test('a track that is copied without the helper has its sounds and what is in its racks for the others', async (t) => {
  const { ann, ben, settle, track } = await duo(t, { ben: { services: { devices: 'lost' } } })
  const synth = await ann.do.load({ track, device: 'Glass', plugin: true, kind: 'instrument' })
  await ann.do.load({ track, device: 'Audio Effect Rack', chains: [inside('Far', 'Reverb')] })
  await ann.do.pickSound({ id: synth, sound: 'Bells' })
  await ann.do.rename({ id: track, name: 'Lead' })
  await settle()
  await ben.do.duplicate({ id: named(ben, 'Lead') })
  await settle()
  const { tree } = ann.live.set
  const [original, copy] = tree.order('tracks').map((id) =>
    tree.order(`devices:${id}`).map((one) => {
      const { sound, chains } = tree.get(one)!.inside!
      return sound ?? chains?.length
    }),
  )
  deepEqual([copy, codes(ben).includes('unshared_contents')], [original, false])
})

test('a plug-in that is copied without the helper keeps its sound for the others, by the knobs that Live lists', async (t) => {
  const { ann, ben, settle, track } = await duo(t, { ben: { services: { devices: 'lost' } } })
  const id = await ann.do.load({ track, device: 'Smoke', plugin: true })
  await ann.do.pickSound({ id, sound: 'Thick' })
  await ann.do.turnKnob({ id, knob: 2, value: 0.3, configure: true })
  await settle()
  await ben.do.duplicate({ id: ben.session.sync.ids.toLive(id)! })
  await settle()
  const { tree } = ann.live.set
  const sounds = tree.order(`devices:${track}`).map((one) => tree.get(one)!.inside!.sound)
  deepEqual(sounds, [sounds[0], sounds[0]])
})

test('plug-ins that the host lacks list their own knobs for the others', async (t) => {
  const { add, clock, settle } = await band(t, { people: {} })
  const live = { plugins: ['Smoke'], tracks: 40 }
  const ann = await add('ann', { role: 'host', live })
  // So many that the Set is shared in several slices.
  for (const [i, track] of ann.live.set.tree.order('tracks').entries()) {
    const id = await ann.do.load({ track, device: 'Smoke', plugin: true })
    await ann.do.turnKnob({ id, knob: i + 1, value: 0.3, configure: true })
    for (const device of ['Reverb', 'Delay', 'Reverb']) await ann.do.load({ track, device })
  }
  const listed = ({ live: { set } }: Musician): unknown[] =>
    [...set.tree.all()].flatMap(({ props }) => props['x:configure'] ?? [])
  const knobs = listed(ann)
  await ann.do.save({ path: `${ann.computer.homeDir}/Song.als` })
  await clock.finish(ann.restartLive({ plugins: [] }))
  await clock.finish(ann.join())
  const ben = await add('ben', { live })
  await clock.finish(ben.join())
  await settle()
  deepEqual(listed(ben), knobs)
})

test('what is deleted without the helper comes back whole for the others with Undo in Live', async (t) => {
  const services = { devices: 'lost', automation: 'unsupported' } as const
  const { ann, ben, settle } = await duo(t, { ben: { services } })
  const track = await ann.do.addTracks({ name: 'Lead', kind: 'audio' })
  const id = await ann.do.load({ track, device: 'Smoke', plugin: true })
  await ann.do.load({ track, device: 'Audio Effect Rack', chains: [inside('Far', 'Reverb')] })
  await ann.do.pickSound({ id, sound: 'Thick' })
  const effect = await ann.do.load({ track, device: 'Reverb' })
  for (const target of ['mixer:volume', `${effect}:1`])
    await ann.do.draw({ id: track, target, points: SLOPE })
  await settle()
  const song = describeSet(ann.live)
  const { tree } = ben.live.set
  for (const deleted of [...tree.order(`devices:${named(ben, 'Lead')}`), named(ben, 'Lead')]) {
    await ben.do.erase({ id: deleted })
    await settle()
    await ben.do.undo()
    await settle()
    deepEqual(differencesBetween(song, describeSet(ann.live)), [])
  }
})

test('whoever loads a kit in place of a rack that came empty on their Mac leaves the others theirs', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: {}, ben: onMac({ live: {} }) } })
  const track = await ann.do.addTracks({ name: 'Beat' })
  const chains = [inside('Kick', 'Operator')]
  const id = await ann.do.load({ track, device: 'Drum Rack', chains })
  await settle()
  const song = describeSet(ann.live)
  const preset = { name: 'Drum Rack', chains: [inside('Tom', 'Drift')] }
  for (const act of [() => ben.do.hotSwap({ id, preset, anew: true }), () => ben.do.undo()]) {
    await act()
    await settle()
    deepEqual(differencesBetween(song, describeSet(ann.live)), [])
    deepEqual(codes(ben).at(-1), 'unshared_contents')
  }
})

test('an effect is copied for everybody where others had put one there at once that this Live lacks', async (t) => {
  const people = { ann: { live: { tracks: 4 } }, ben: { live: { plugins: ['Smoke'] } } }
  const { ann, ben, settle } = await band(t, { people })
  const tracksOf = ({ live }: Musician): readonly string[] => live.set.tree.order('tracks')
  ann.computer.network.cut()
  const own: string[] = []
  for (const track of tracksOf(ann)) own.push(await ann.do.load({ track, device: 'Reverb' }))
  for (const track of tracksOf(ben)) await ben.do.load({ track, device: 'Smoke', plugin: true })
  ann.computer.network.restore()
  await settle()
  for (const id of own) await ann.do.duplicate({ id })
  await settle()
  const devices = tracksOf(ben).map((track) => ben.live.set.tree.children(track, 'device').length)
  deepEqual(devices, [3, 3, 3, 3])
})

test('who copies a track that somebody has just deleted shares all the same what they do with others', async (t) => {
  const people = { ann: { live: { tracks: 2 } }, ben: { live: { plugins: ['Smoke'] } } }
  const { ann, ben, clock, settle } = await band(t, { people })
  const [first, second] = ann.live.set.tree.order('tracks') as [string, string]
  await ben.do.load({ track: ben.live.set.tree.order('tracks')[0]!, device: 'Smoke', plugin: true })
  const beat = await ann.do.addTracks({ name: 'Beat' })
  await settle()
  ann.live.inputTracker.hold()
  await ben.do.erase({ id: ben.live.set.tree.order('tracks').at(-1)! })
  await clock.runAsync(300)
  await Promise.all([ann.do.duplicate({ id: beat }), ann.do.move({ id: second, before: first })])
  ann.live.inputTracker.release()
  await settle()
  const devices = ({ live: { set } }: Musician): number[] =>
    set.tree.order('tracks').map((track) => set.tree.children(track, 'device').length)
  deepEqual(devices(ben), [0, 1, 0])
})

test('a device that an older Live lacks comes once its person has updated Live', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t, { ben: { liveVersion: '12.0.5' } })
  await ann.do.load({ track, device: 'Drum Sampler' })
  await settle()
  const hasSampler = (): boolean =>
    [...ben.live.set.tree.all()].some(({ props }) => props.className === 'DrumCell')
  const before = hasSampler()
  await ben.do.save({ path: `${ben.computer.homeDir}/Song.als` })
  await clock.finish(ben.restartLive({ liveVersion: '12.4.1' }))
  await settle()
  deepEqual([before, hasSampler()], [false, true])
})
