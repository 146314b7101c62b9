import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { ReplaceAsk } from '../../app/engine/session/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { assertSameSets, describeSet, differencesBetween } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { settersOf } from './contents.testing.ts'
import {
  change,
  conflictsOf,
  has,
  leaveWithoutPoints,
  named,
  song,
  statuses,
  valueOf,
} from './returning.testing.ts'

const soundOf = (musician: Musician): string =>
  Buffer.from(musician.live.set.get(named(musician, 'Glass')).inside!.sound!).toString('latin1')

const pick = (musician: Musician, sound: string) =>
  musician.do.pickSound({ id: named(musician, 'Glass'), sound })

/** One device of every kind that holds a file, and an audio clip. */
async function withContents(t: TestContext, ben: LiveOptions = {}) {
  const group = await song(t, { ben })
  const { ann, track, settle } = group
  for (const device of ['Glass', 'Smoke']) await ann.do.load({ track, device, plugin: true })
  await ann.do.load({ track, device: 'Audio Effect Rack', chains: [{ name: 'A', devices: [] }] })
  await ann.do.recordLoop({
    id: await ann.do.load({ track, device: 'Looper' }),
    audio: 'the first loop..',
  })
  await ann.do.drawData({
    id: await ann.do.loadMax({ track, name: 'Steps' }),
    data: 'the first steps',
  })
  const audio = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('kick.wav', 'a kick')
  await ann.do.addClips({
    track: audio,
    props: { view: 'arrangement', start: 0, length: 4, name: 'Kick' },
    path,
  })
  await settle(40)
  assertSameSets(ann, group.ben)
  return group
}

/** Starts Ben's app, and gives what it asked Live to export. */
async function exportsOfReturn(ben: Musician): Promise<string[]> {
  const session = ben.newSession()
  const asked: string[] = []
  for (const name of ['exportDevice', 'exportPluginState', 'exportBlob'] as const) {
    const request = session.bridge[name].bind(session.bridge) as (...args: unknown[]) => never
    session.bridge[name] = (id: string, ...rest: unknown[]) => {
      asked.push(ben.live.set.get(id).props.name as string)
      return request(id, ...rest)
    }
  }
  await ben.computer.clock.finish(session.start())
  return [...new Set(asked)]
}

test('only contents whose word changed are exported', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  await clock.finish(ben.leave())
  await pick(ben, 'bells')
  deepEqual(await exportsOfReturn(ben), ['Glass'])
  await settle()
  match(soundOf(ann), /bells/)
})

test('what was picked and drawn just before a save comes with it, though app and Live are closed at once', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  const { do: hand } = ben.live
  void hand.pickSound({ id: named(ben, 'Glass'), sound: 'bells' })
  void hand.drawData({ id: named(ben, 'Steps'), data: 'other steps' })
  void hand.save({})
  await clock.runAsync('50 ms')
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  match(soundOf(ann), /bells/)
  equal(String(ann.live.set.get(named(ann, 'Steps')).inside!.blob), 'other steps')
})

test('a track that only an undecided version has keeps its contents through a restart of Live', async (t) => {
  const { ann, ben, track, clock, settle } = await withContents(t)
  const { network } = ben.computer
  network.cut()
  await pick(ben, 'bells')
  await ben.do.drawData({ id: named(ben, 'Steps'), data: 'other steps' })
  await ann.do.erase({ id: track })
  await settle()
  network.restore()
  await settle(40)
  const records = () =>
    ann.session.client.confirmedDoc.all().filter(({ type }) => type === 'conflict')
  const before = records()
  deepEqual([statuses(ben), before.length], [['open'], 1])
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual(records(), before)
  conflictsOf(ben).keep('mine', 'all')
  await settle(70)
  assertSameSets(ann, ben)
  match(soundOf(ann), /bells/)
})

test('contents in dispute stay so for whoever opens their Set from before that again and again', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.runAsync('3 s')
  ben.computer.network.cut()
  for (const who of [ann, ben]) {
    await pick(who, `of ${who.name}`)
    await who.do.drawData({ id: named(who, 'Steps'), data: `steps of ${who.name}` })
    await who.do.recordLoop({ id: named(who, 'Looper'), audio: `the loop of ${who.name}` })
  }
  await clock.runAsync('5 s')
  ben.computer.network.restore()
  await settle(40)
  await clock.finish(ben.restartLive())
  await settle(40)
  for (const _ of ['a second time', 'a third time']) {
    await clock.finish(ben.leave())
    await clock.finish(ben.restartLive())
    await clock.finish(ben.join())
    await settle()
    deepEqual(statuses(ben), ['open', 'open', 'open'])
  }
})

test("a rack in a deleted track that its person keeps has its samples, also where it is a collaborator's", async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const path = ann.computer.writeFile('kick.wav', 'a kick')
  const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path }]
  await ann.do.load({ track, device: 'Drum Rack', chains: [{ name: 'A', devices }] })
  await settle(40)
  await away(async () => {
    await change(ben, 'Lead', { volume: 0.25 })
    await ann.do.erase({ id: named(ann, 'Lead') })
  })
  conflictsOf(ben).keep('mine', 1)
  await settle(40)
  assertSameSets(ann, ben)
})

test('a sound picked in a track that only an undecided version has is part of that, though the app is closed at once', async (t) => {
  const { ann, ben, track, clock, settle } = await withContents(t)
  const { network } = ben.computer
  network.cut()
  await pick(ben, 'bells')
  await ann.do.erase({ id: track })
  await settle()
  network.restore()
  await settle(40)
  await pick(ben, 'gongs')
  await clock.runAsync('1 s')
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), ['open'])
  conflictsOf(ben).keep('mine', 'all')
  await settle(70)
  assertSameSets(ann, ben)
  match(soundOf(ann), /gongs/)
})

test('every kind of content comes back, with or without a restart of Live', async (t) => {
  for (const restarts of [false, true]) {
    const { ann, ben, away, clock, close } = await withContents(t)
    const setters = ['pluginState', 'preset', 'loop', 'blob', 'file'].map((key) =>
      settersOf(ann, key),
    )
    const restart = async (): Promise<void> => {
      await ben.do.save({})
      if (restarts) await clock.finish(ben.restartLive())
    }
    await away(restart)
    deepEqual(setters.flat(), [])
    await away(async () => {
      await pick(ben, 'bells')
      await ben.do.addChain({
        id: named(ben, 'Audio Effect Rack'),
        chain: { name: 'B', devices: [] },
      })
      await ben.do.recordLoop({ id: named(ben, 'Looper'), audio: 'the second loop.' })
      await ben.do.drawData({ id: named(ben, 'Steps'), data: 'other steps' })
      await ben.do.sample({
        id: named(ben, 'Kick'),
        path: ben.computer.writeFile('snare.wav', 'a snare'),
      })
      await restart()
    })
    await clock.runAsync('30 s')
    deepEqual(setters, [['ben'], ['ben'], ['ben'], ['ben'], ['ben']])
    deepEqual([statuses(ben), ben.asked], [[], []])
    assertSameSets(ann, ben)
    await close()
  }
})

test('a recording that was replaced by another of the same name and size is the new one for everybody', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  const record = (take: string): string => ben.computer.writeFile('voice.wav', take, 1e9)
  const path = record('take 1')
  const track = await ben.do.addTracks({ kind: 'audio' })
  const props = { view: 'arrangement', start: 0, length: 4, name: 'Voice' }
  await ben.do.addClips({ track, props, path })
  await ben.do.dropSample({
    id: await ben.do.load({ track: named(ben, 'Lead'), device: 'Simpler' }),
    path,
  })
  await settle()
  await ben.do.save({})
  await settle()
  const heard = () =>
    [ann, ben].flatMap((who) =>
      ['Voice', 'Simpler'].map((name) => readFileSync(String(valueOf(who, name, '_path')), 'utf8')),
    )
  for (const take of ['take 1', 'take 2']) {
    await away(async () => {
      record(take)
      await clock.finish(ben.restartLive())
    })
    await settle(40)
    deepEqual([heard(), statuses(ben)], [Array(4).fill(take), []])
  }
})

test('a Live that crashes under a running app gets every content back, and empties none', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  const setters = ['pluginState', 'preset', 'loop', 'blob', 'file'].map((key) =>
    settersOf(ann, key),
  )
  await clock.finish(ben.restartLive())
  await settle(40)
  assertSameSets(ann, ben)
  deepEqual(setters.flat(), [])
})

test("what an older Live couldn't load is never its person's version", async (t) => {
  const { ann, ben, away, clock, track, settle } = await song(t, { ben: { liveVersion: '12.3.2' } })
  const reverb = { className: 'Reverb', name: 'Reverb' }
  const chains = [{ name: 'Wet', devices: [reverb] }]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(40)
  const presets = settersOf(ann, 'preset')
  await ben.do.save({})
  for (const restarts of [true, false, true]) {
    await away(async () => {
      if (restarts) await clock.finish(ben.restartLive())
    })
    deepEqual([statuses(ben), presets], [[], []])
  }
})

test('a sound against a knob is one conflict, and either side comes back whole', async (t) => {
  const { ann, ben, away, settle } = await withContents(t)
  await away(async () => {
    await pick(ben, 'bells')
    await pick(ann, 'gongs')
    await settle()
    await ann.do.turnKnob({ id: named(ann, 'Glass'), knob: 3, value: 0.5 })
    await settle()
  })
  const gongs = soundOf(ann)
  match(gongs, /gongs knob3="0.5"/)
  const knobs = (): unknown[] =>
    Object.entries(ann.session.client.doc.get(named(ann, 'Glass'))!.props).flatMap(([key, value]) =>
      key.startsWith('vp:') ? [value] : [],
    )
  await away()
  deepEqual(statuses(ann), ['open'])
  match(soundOf(ben), /bells/)
  conflictsOf(ben).keep('mine', 1)
  await settle(30)
  match(soundOf(ann), /bells/)
  deepEqual(knobs(), [null])
  conflictsOf(ben).restore(1)
  await settle(30)
  equal(soundOf(ben), gongs)
  deepEqual(knobs(), [null])
})

test("a knob turned at home is no conflict with its place in a collaborator's earlier sound", async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  const turn = (who: Musician, value: number) =>
    who.do.turnKnob({ id: named(who, 'Glass'), knob: 3, value })
  await turn(ann, 0.25)
  await pick(ann, 'bells')
  await settle()
  await clock.finish(ben.leave())
  await turn(ben, 0.75)
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test("a rack that plays the person's version at a second return takes the session's when they choose it", async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  const addChain = (one: Musician) =>
    one.do.addChain({ id: named(one, 'Audio Effect Rack'), chain: { name: one.name, devices: [] } })
  await away(async () => {
    await addChain(ben)
    await addChain(ann)
    await ann.do.addChain({
      id: named(ann, 'Audio Effect Rack'),
      chain: { name: 'C', devices: [] },
    })
    await settle()
  })
  deepEqual(statuses(ben), ['open'])
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  conflictsOf(ben).keep('theirs', 1)
  await settle(30)
  assertSameSets(ann, ben)
})

test("a rack plays a conflict's version also where the saved Set has that of an earlier conflict", async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  const dispute = (name: string) =>
    away(async () => {
      for (const one of [ann, ben]) {
        const chain = { name: `${name} of ${one.name}`, devices: [] }
        await one.do.addChain({ id: named(one, 'Audio Effect Rack'), chain })
      }
      await settle()
    })
  await dispute('First')
  await ben.do.save({})
  await settle(3)
  conflictsOf(ben).keep('theirs', 1)
  await settle(30)
  await dispute('Second')
  await clock.finish(ben.leave())
  await ben.restartLive()
  await clock.finish(ben.join())
  await settle(30)
  const chains = ben.live.set.get(named(ben, 'Audio Effect Rack')).inside!.chains!
  ok(chains.some(({ name }) => name === 'Second of ben'))
})

test("a chain that is taken out of one's own version of a rack while away stays out of it", async (t) => {
  const { ann, ben, away, settle } = await withContents(t)
  const rackOf = (one: Musician) => named(one, 'Audio Effect Rack')
  await away(async () => {
    for (const one of [ann, ben])
      await one.do.addChain({ id: rackOf(one), chain: { name: one.name, devices: [] } })
    await settle()
  })
  await ben.do.save({})
  await settle(3)
  await away(async () => {
    await ben.restartLive()
    await ben.do.eraseChain({ id: rackOf(ben), chain: '1' })
  })
  await settle(30)
  deepEqual(statuses(ben), ['mine'])
  const chains = ann.live.set.get(rackOf(ann)).inside!.chains!
  deepEqual(
    chains.map(({ name }) => name),
    ['A'],
  )
  assertSameSets(ann, ben)
})

test('versions from a broken connection give way to work in a Set from before them, and can still be had', async (t) => {
  for (const saves of ['before the line breaks', 'while it is broken']) {
    const { ann, ben, clock, settle, close } = await withContents(t)
    const work = (who: Musician, sound: string, volume: number) =>
      Promise.all([pick(who, sound), change(who, 'Lead', { volume })])
    if (saves === 'before the line breaks') await ben.do.save({})
    ben.computer.network.cut()
    await change(ben, 'Riff', { color: 3 })
    if (saves === 'while it is broken') await ben.do.save({})
    await clock.runAsync('1 s')
    await work(ben, 'bells', 0.25)
    await work(ann, 'gongs', 0.5)
    await clock.runAsync('5 s')
    ben.computer.network.restore()
    await settle()
    deepEqual(statuses(ben), ['open', 'open'])
    await clock.finish(ben.leave())
    await ben.restartLive()
    if (saves === 'before the line breaks') {
      // The first time they only look.
      await clock.finish(ben.join())
      await settle()
      await clock.finish(ben.leave())
      await ben.restartLive()
    }
    await work(ben, 'horns', 0.75)
    await clock.finish(ben.join())
    await settle(30)
    const heard = () =>
      [ann, ben].map((one) => [soundOf(one).slice(-5), valueOf(one, 'Lead', 'volume')])
    deepEqual(statuses(ben), ['open', 'open', 'theirs'], saves)
    deepEqual(heard(), [
      ['gongs', 0.5],
      ['horns', 0.75],
    ])
    conflictsOf(ben).keep('theirs', 'all')
    await settle(30)
    const former = conflictsOf(ben)
      .list()
      .find(({ what }) => what.endsWith('as it was before'))!
    conflictsOf(ben).restore(former.n)
    await settle(30)
    deepEqual(heard(), [
      ['bells', 0.25],
      ['bells', 0.25],
    ])
    await close()
  }
})

test('what was decided against after a save stays so at each return from that save', async (t) => {
  for (const [wait, decides, device] of [
    ['500 ms', 'ben', 'Glass'],
    ['500 ms', 'ann', 'Glass'],
    ['30 s', 'ben', 'Glass'],
    ['30 s', 'ben', 'Steps'],
  ] as const) {
    const { ann, ben, away, clock, settle, close } = await withContents(t)
    await away(async () => {
      for (const one of [ann, ben]) {
        await pick(one, `${one.name}s`)
        await one.do.drawData({ id: named(one, 'Steps'), data: `steps of ${one.name}` })
      }
    })
    await settle(40)
    deepEqual(statuses(ben), ['open', 'open'])
    await ben.do.save({})
    await clock.runAsync(wait)
    const conflicts = conflictsOf(decides === 'ann' ? ann : ben)
    const { n } = conflicts.list().find(({ what }) => what.includes(device))!
    conflicts.keep('theirs', n)
    const decided = conflicts.list().find(({ status }) => status === 'theirs')!
    conflicts.dismiss(decided.n)
    await settle(40)
    deepEqual(statuses(ben), ['open'])
    for (const _ of ['once', 'a second time']) await away(() => ben.restartLive())
    deepEqual(statuses(ben), ['open'])
    for (const one of [ann, ben]) {
      const { sound, blob } = one.live.set.get(named(one, device)).inside!
      match(Buffer.from((sound ?? blob)!).toString('latin1'), /ann/)
    }
    await close()
  }
})

test('a sound picked just before leaving, over a version that others then decide against, reaches them', async (t) => {
  const { ann, ben, away, track, clock, settle } = await song(t)
  await ann.do.load({ track, device: 'Glass', plugin: true })
  // Ben has the plug-in, and its sound isn't shared yet.
  await clock.runAsync(600)
  await away(async () => {
    await pick(ann, 'gongs')
    await pick(ben, 'bells')
    await clock.runAsync('10 s')
  })
  deepEqual(statuses(ben), ['open'])
  await pick(ben, 'horns')
  await clock.runAsync(100)
  await away(async () => conflictsOf(ann).keep('theirs', 1))
  await settle(30)
  for (const one of [ann, ben]) match(soundOf(one), /horns/)
})

test('what is too big to be shared stays in its Live, and decides no conflict that it was drawn over', async (t) => {
  const { ann, ben, away, track, clock, settle } = await song(t)
  const draw = async (who: Musician, data: string) =>
    who.do.drawData({ id: named(who, 'Steps'), data })
  await ann.do.loadMax({ track, name: 'Steps' })
  await draw(ann, 'steps')
  await settle()
  for (const isDisputed of [false, true]) {
    if (isDisputed) await draw(ben, 'few steps')
    await clock.runAsync('10 s')
    await away(async () => {
      await draw(ann, `steps of ann, ${isDisputed}`)
      if (isDisputed) await draw(ben, 'steps of ben')
      await clock.runAsync('10 s')
    })
    const large = 'many steps'.repeat(30_000)
    await draw(ben, large)
    await clock.runAsync('3 s')
    await away()
    equal(Buffer.from(ben.live.set.get(named(ben, 'Steps')).inside!.blob!).toString(), large)
    deepEqual(statuses(ben), isDisputed ? ['open'] : [])
    match(ben.problems.at(-1)!.message, /what you did to it can't be shared/)
  }
})

test('data that was emptied stays so when a Live without Max opens an older save', async (t) => {
  const { ann, ben, away, track, clock, settle } = await song(t)
  const id = await ann.do.loadMax({ track, name: 'Steps' })
  await ann.do.drawData({ id, data: 'steps' })
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.runAsync('30 s')
  await ann.do.drawData({ id, data: '' })
  await settle()
  await clock.finish(ben.restartLive({ noMax: true }))
  await settle()
  await away()
  equal(ann.live.set.get(id).inside!.blob!.length, 0)
})

test('newer contents outlast a Live that opened an older save before it had its helper', async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.runAsync('30 s')
  await pick(ann, 'bells')
  await ann.do.drawData({ id: named(ann, 'Steps'), data: 'newer steps' })
  await ann.do.recordLoop({ id: named(ann, 'Looper'), audio: 'the newest loop.' })
  await settle()
  const before = describeSet(ann.live)
  await clock.finish(ben.restartLive({ services: { devices: 'outdated' } }))
  await settle()
  await away(() => ben.do.service({ name: 'devices', state: 'ready' }))
  deepEqual(differencesBetween(before, describeSet(ann.live)), [])
  assertSameSets(ann, ben)
})

test("what couldn't be shared for a reason that nobody knows holds up no return", async (t) => {
  const { ann, ben, away, track, clock, settle } = await song(t)
  await ann.do.loadMax({ track, name: 'Steps' })
  await ann.do.drawData({ id: named(ann, 'Steps'), data: 'steps' })
  await settle()
  await ben.do.refuse({ kind: 'device blobget', code: 'odd', times: 1000 })
  await ben.do.drawData({ id: named(ben, 'Steps'), data: 'steps of ben'.repeat(100) })
  await clock.runAsync('10 s')
  await away()
  assertSameSets(ann, ben)
})

test("a Live that is started again with a Set from before a conflict's version decides nothing", async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  const { network } = ben.computer
  const annPicks = (sound: string) => ann.do.pickSound({ id: named(ann, 'Glass'), sound })
  await annPicks('strings')
  await settle(20)
  await ben.do.save()
  await settle(20)
  await annPicks('organ')
  await settle(20)
  network.cut()
  await pick(ben, 'bells')
  await annPicks('strings')
  await settle(20)
  network.restore()
  await settle(40)
  deepEqual(statuses(ben), ['open'])

  await clock.finish(ben.restartLive())
  await settle(40)
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle(40)
  deepEqual(statuses(ben), ['open'])
  match(soundOf(ben), /bells/)
})

test('what is done at home after Live was started again in the session is no conflict', async (t) => {
  const { ben, away, clock, settle } = await withContents(t)
  await ben.do.save()
  await settle(20)
  await clock.finish(ben.restartLive())
  await settle(40)
  await away(async () => {
    const chain = { name: 'B', devices: [] }
    await ben.do.addChain({ id: named(ben, 'Audio Effect Rack'), chain })
    await ben.do.recordLoop({ id: named(ben, 'Looper'), audio: 'another loop..' })
  })
  await settle(40)
  deepEqual(statuses(ben), [])
})

test('a Set from before, which the session was written over, brings only what is done in it at home', async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  const record = (who: Musician, audio: string) =>
    who.do.recordLoop({ id: named(who, 'Looper'), audio })
  const loops = () =>
    [ann, ben].map((who) => Buffer.from(who.live.set.get(named(who, 'Looper')).inside!.loop!))
  const path = ben.live.set.record.path!
  await ben.do.save()
  const [older, { atime, mtime }] = [readFileSync(path), statSync(path)]
  await settle(20)
  await record(ann, 'the second loop.')
  await settle(20)
  await clock.finish(ben.restartLive())
  await settle(40)
  await away(async () => {
    await ben.restartLive()
    await change(ben, 'Lead', { volume: 0.25 })
  })
  deepEqual(statuses(ben), [])
  for (const loop of loops()) match(loop.toString('latin1'), /the second loop/)

  await ben.do.save()
  await settle(20)
  await away(async () => {
    await record(ann, 'the loop of ann')
    await record(ben, 'the loop of ben')
  })
  writeFileSync(path, older)
  utimesSync(path, atime, mtime)
  await clock.finish(ben.restartLive())
  await settle(40)
  await away(async () => {
    await ben.restartLive()
    await record(ben, 'another loop')
  })
  deepEqual(statuses(ben), ['open', 'theirs'])
  match(loops()[0]!.toString('latin1'), /the loop of ann/)
})

test("the first sound of a plug-in that its author never shared is nobody else's edit", async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  await ann.do.load({ track, device: 'Smoke', plugin: true })
  await clock.runAsync('500 ms')
  await clock.finish(ann.leave())
  await settle()
  await ben.do.save()
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  const setters = settersOf(ben, 'pluginState')
  await clock.finish(ben.restartLive())
  await settle(40)
  ok(named(ben, 'Smoke'))
  deepEqual(setters, [])
})

test('a sound that is given up for the session gives way, though the session never got one', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await clock.runAsync('500 ms')
  await clock.finish(ann.kill())
  await settle()
  await ben.do.save()
  for (const pan of [0.25, 0.5]) {
    await change(ben, 'Lead', { pan })
    await settle()
  }
  await leaveWithoutPoints(ben)
  await ben.restartLive()
  await pick(ben, 'bells')
  await clock.finish(ben.join())
  await settle()
  equal(ben.asked.length, 1)
  ok(!soundOf(ben).includes('bells'))
})

test("a sound picked inside a collaborator's rack, just before the connection breaks, is no conflict", async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass' }] }]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(40)
  await ben.do.pickSound({ id: named(ben, 'Audio Effect Rack'), inner: '0.0', sound: 'bells' })
  await clock.runAsync(200)
  await ben.do.cut()
  await settle(40)
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('a sound picked inside a rack that a collaborator had rearranged is shared, and no conflict', async (t) => {
  const { ann, ben, away, track, settle } = await song(t)
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Smoke' }] }]
  const toAnn = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(40)
  const toBen = named(ben, 'Audio Effect Rack')
  await ben.do.pickSound({ id: toBen, inner: '0.0', sound: 'gongs' })
  await settle(40)
  const device = { className: 'PluginDevice', name: 'Glass' }
  await ann.do.addInner({ id: toAnn, at: '0.1', device })
  await settle(40)
  await away(() => ben.do.pickSound({ id: toBen, inner: '0.0', sound: 'bells' }))
  deepEqual(statuses(ben), [])
  const { sound } = ann.live.set.get(toAnn).inside!.chains![0]!.devices[0]!
  match(Buffer.from(sound!).toString('latin1'), /bells/)
  assertSameSets(ann, ben)
})

test('what was shared of a rack by keys of its own is no other version of its contents', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Smoke' }] }]
  const toAnn = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(40)
  const id = named(ben, 'Audio Effect Rack')
  await ben.do.set({ id, props: { 'p:3': 90, 'c:0:volume': 0.3 } })
  await ben.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
  await settle(40)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  await ann.do.addChain({ id: toAnn, chain: { name: 'B', devices: [] } })
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle(40)
  deepEqual(statuses(ben), [])
  equal(ben.live.set.get(named(ben, 'Audio Effect Rack')).inside!.chains!.length, 2)
  assertSameSets(ann, ben)
})

test('whoever gets their side of an undecided sound again is told that it is theirs', async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  await clock.finish(ben.do.save({}))
  await away(async () => {
    await pick(ann, 'anns')
    await pick(ben, 'bens')
  })
  await clock.finish(ben.restartLive())
  await settle()
  match(soundOf(ben), /bens/)
  deepEqual(
    ben.problems.map(({ message }) => /was given (.*);/.exec(message)?.[1]),
    ['your version of its sound'],
  )
})

test("a sound picked where a conflict's version is yet to reach Live is the person's", async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  await away(async () => {
    await pick(ann, 'anns')
    await pick(ben, 'bens')
  })
  conflictsOf(ben).ab(1)
  await settle()
  match(soundOf(ben), /anns/)
  ben.session.sync.hold()
  conflictsOf(ben).ab(1)
  await clock.runAsync('5 s')
  await pick(ben, 'newer')
  await clock.runAsync('300 ms')
  await away(async () => {
    await ben.do.save({})
    await ben.restartLive()
  })
  conflictsOf(ben).keep('mine', 'all')
  await settle(20)
  assertSameSets(ann, ben)
  match(soundOf(ann), /newer/)
})

test("a Set that was saved with one's earlier version of a sound is given the later one", async (t) => {
  const { ann, ben, away, settle } = await withContents(t)
  await away(async () => {
    await pick(ann, 'anns')
    await pick(ben, 'bens')
  })
  ben.computer.network.cut()
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72, start: 1 } }] })
  await ben.do.save({})
  await settle(3)
  await away(async () => {
    ben.computer.network.restore()
    await pick(ann, 'later')
    await pick(ben, 'newer')
  })
  await away(() => ben.restartLive())
  await settle(20)
  deepEqual(statuses(ben), ['open'])
  match(soundOf(ben), /newer/)
})

test("a sound picked where a collaborator's never arrived is a conflict", async (t) => {
  const { ann, ben, away, clock, settle, track } = await song(t)
  const setters = settersOf(ben, 'pluginState')
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await pick(ann, 'anns')
  await clock.until(() => setters.length > 0)
  await clock.finish(ann.kill())
  await settle()
  await away(() => pick(ben, 'bens'))
  deepEqual(statuses(ben), ['open'])
  await clock.finish(ann.join())
  await settle(40)
  deepEqual(statuses(ben), ['open'])
  match(soundOf(ann), /anns/)
  match(soundOf(ben), /bens/)
})

test('a device that was merged just before the app was killed later has no conflict with itself', async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  await ben.do.loadMax({ track: named(ben, 'Lead'), name: 'Steps' })
  await clock.runAsync('30 s')
  await clock.finish(ben.join())
  // Its file has been uploaded, and is still on record as owed.
  await clock.runAsync('300 ms')
  await clock.finish(ben.kill())
  await clock.finish(ben.join())
  await settle()
  await away(() => ben.do.drawData({ id: named(ben, 'Steps'), data: '["bens"]' }))
  await away(async () => {
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('files and automation merged from a saved Set are merged again when the app is killed before the session has them', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  await clock.finish(ben.leave())
  await ben.do.recordLoop({ id: named(ben, 'Looper'), audio: 'bens' })
  await pick(ben, 'bens')
  await ben.do.draw({ id: named(ben, 'Lead'), target: 'mixer:volume', points: [[4, 0.25]] })
  await ben.do.drawData({ id: named(ben, 'Steps'), data: 'bens steps' })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  const joining = ben.join()
  await clock.until(() => ben.session.client.unconfirmedOps().length > 0)
  await clock.finish(Promise.allSettled([ben.kill(), joining]))
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  const { loop } = ann.live.set.get(named(ann, 'Looper')).inside!
  match(Buffer.from(loop!).toString('latin1'), /bens/)
  match(soundOf(ann), /bens/)
  equal(Buffer.from(ann.live.set.get(named(ann, 'Steps')).inside!.blob!).toString(), 'bens steps')
  deepEqual(ann.live.set.tree.lane(named(ann, 'Lead'), 'mixer:volume')?.points.at(-1), [4, 0.25])
  assertSameSets(ann, ben)
})

test("a loop recorded over a conflict's version is the person's, also when Live is restarted", async (t) => {
  const { ann, ben, away, settle } = await withContents(t)
  const record = (who: Musician, audio: string) =>
    who.do.recordLoop({ id: named(who, 'Looper'), audio })
  const recordAndRestart = async (audio: string): Promise<void> => {
    await record(ben, audio)
    await ben.do.save({})
    await ben.restartLive()
  }
  await away(async () => {
    await record(ann, 'the loop of Ann.')
    await recordAndRestart('the loop of Ben.')
  })
  deepEqual(statuses(ben), ['open'])
  await away(() => recordAndRestart('the newest loop.'))
  conflictsOf(ben).keep('mine', 'all')
  await settle()
  match(Buffer.from(ann.live.set.get(named(ann, 'Looper')).inside!.loop!).toString(), /newest/)
  assertSameSets(ann, ben)
})

test('a loop that came in just after a save stays in the session when that save is opened again', async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  await ben.do.save({})
  await clock.runAsync('300 ms')
  await ann.do.recordLoop({ id: named(ann, 'Looper'), audio: 'the newest loop.' })
  await settle()
  await clock.runAsync('30 s')
  await away(() => ben.restartLive())
  match(Buffer.from(ann.live.set.get(named(ann, 'Looper')).inside!.loop!).toString(), /newest/)
  assertSameSets(ann, ben)
})

for (const [who, when, returns] of [
  ['ann', 'since the last save', 2],
  ['ben', 'at home after the last save', 1],
] as const)
  test(`what was done ${when} stays in the session, unasked, however often that save is opened`, async (t) => {
    const group = await withContents(t)
    const { ann, ben, clock, settle } = group
    const rack = named(ann, 'Audio Effect Rack')
    const glass = { className: 'PluginDevice', name: 'Glass' }
    await ann.do.addInner({ id: rack, at: '0.0', device: glass })
    await settle()
    await ann.do.pickSound({ id: rack, inner: '0.0', sound: 'bells' })
    await settle()
    if (who === 'ben') await clock.finish(ben.leave())
    await ben.do.save({})
    await settle()
    const id = named(group[who], 'Audio Effect Rack')
    await group[who].do.addChain({ id, chain: { name: 'New', devices: [] } })
    await group[who].do.recordLoop({ id: named(group[who], 'Looper'), audio: 'the newest loop.' })
    await settle()
    if (who === 'ben') await clock.finish(ben.join())
    for (let left = returns; left > 0; left--) {
      await settle()
      await clock.finish(ben.leave())
      await clock.finish(ben.restartLive())
      if (left === 1) await ben.do.drawData({ id: named(ben, 'Steps'), data: 'new steps' })
      await clock.finish(ben.join())
    }
    await settle(30)
    deepEqual(statuses(ben), [])
    equal(ann.live.set.get(rack).inside!.chains!.length, 2)
    match(Buffer.from(ann.live.set.get(named(ann, 'Looper')).inside!.loop!).toString(), /newest/)
    assertSameSets(ann, ben)
  })

test('a rack that is changed at home once its Set was opened as it had been merged is no conflict', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  await clock.finish(ben.leave())
  await ben.do.save({})
  await pick(ben, 'bells')
  await clock.finish(ben.join())
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  await clock.finish(ben.leave())
  const id = named(ben, 'Audio Effect Rack')
  await ben.do.addChain({ id, chain: { name: 'New', devices: [] } })
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('a plug-in whose state changes by itself shares nothing', async (t) => {
  const { ann, ben, away, clock } = await song(t, {
    ann: { habits: { soundNoise: true } },
    ben: { habits: { soundNoise: true } },
  })
  await ann.do.load({ track: named(ann, 'Lead'), device: 'Glass', plugin: true })
  await pick(ann, 'bells '.repeat(100))
  await clock.runAsync('60 s')
  const setters = settersOf(ann, 'pluginState')
  await away(async () => {
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  await clock.runAsync('60 s')
  deepEqual([setters, statuses(ben)], [[], []])
})

test('a silent helper is told of at 30 s; the return goes on at 120 s, or ends when it is cancelled', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  await change(ben, 'Lead', { volume: 0.25 })
  await ben.do.save({})
  await clock.finish(ben.restartLive({ habits: { helperSlow: 'never' } }))
  const { seq } = ann.session.client
  await rejects(
    clock.finish(ben.join({ confirmWait: async () => false })),
    /you cancelled before everything in it was read/,
  )
  equal(ann.session.client.seq, seq)

  const began = clock.now()
  const seconds = (): number => Math.floor((clock.now() - began) / 1000)
  const told: unknown[] = []
  const confirmWait = async ({ why }: ReplaceAsk): Promise<boolean> =>
    told.push([why, seconds()]) > 0
  await clock.finish(ben.join({ confirmWait }))
  deepEqual([told, seconds()], [[['helper', 30]], 120])
  await settle()
  equal(valueOf(ann, 'Lead', 'volume'), 0.25)
})

test('a rack that others put in the place of another comes with its own contents to a Set from before', async (t) => {
  const { ann, ben, track, away, settle } = await song(t)
  const load = (inside: string) =>
    ann.do.load({
      track,
      device: 'Audio Effect Rack',
      chains: [{ name: 'A', devices: [{ className: inside, name: inside }] }],
    })
  const former = await load('Reverb')
  await settle()
  await away(async () => {
    await ben.do.save({})
    await ben.do.addTracks({ name: 'Night' })
  })
  await away(async () => {
    await ann.do.erase({ id: former })
    await load('Delay')
    await settle()
    await ben.restartLive()
  })
  const { inside } = ben.live.set.get(named(ben, 'Audio Effect Rack'))
  equal(inside?.chains?.[0]?.devices[0]?.className, 'Delay')
  assertSameSets(ann, ben)
})

for (const inSession of [true, false]) {
  const when = inSession ? 'during the session' : 'while the app is closed'
  test(`an empty Simpler gets no sample from the one that stood there in an older Set, opened ${when}`, async (t) => {
    const { ann, ben, track, away, clock, settle } = await song(t)
    const former = await ann.do.load({ track, device: 'Simpler' })
    await ann.do.dropSample({ id: former, path: ann.computer.writeFile('pad.wav', 'pad') })
    await settle()
    await away(async () => {
      await ben.do.save({})
      await ben.do.addTracks({ name: 'Night' })
    })
    await ann.do.erase({ id: former })
    await ann.do.load({ track, device: 'Simpler' })
    await settle()
    // Their Live has the empty one at the last return, and the file hasn't.
    await away()
    if (inSession) await clock.finish(ben.restartLive())
    else await away(() => ben.restartLive())
    await settle(40)
    deepEqual(
      [valueOf(ann, 'Simpler', '_path'), valueOf(ben, 'Simpler', '_path')],
      [undefined, undefined],
    )
    assertSameSets(ann, ben)
  })
}

test("a rack that others have deleted is nobody's work, however often a Set that still has it is opened", async (t) => {
  const { ann, ben, track, away, settle } = await song(t)
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(40)
  await away(async () => {
    await ben.do.save({})
    await ann.do.erase({ id: rack })
    await ben.restartLive()
  })
  await away(async () => {
    await ben.restartLive()
    await ben.do.load({ track: named(ben, 'Lead'), device: 'Delay' })
  })
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('a rack that came just before a save is no version of whoever saved', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const name = 'Audio Effect Rack'
  const devices = [{ className: 'PluginDevice', name: 'Glass' }]
  const id = await ann.do.load({ track, device: name, chains: [{ name: 'A', devices }] })
  await clock.until(() => has(ben, name))
  await ben.do.save({})
  await settle()
  await clock.finish(ben.leave())
  await ann.do.addInner({ id, at: '0.1', device: { className: 'Reverb', name: 'Reverb' } })
  await settle()
  await clock.finish(ben.restartLive())
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('a rack that is added while the return reads other files comes with its contents', async (t) => {
  const { ann, ben, clock, settle } = await withContents(t)
  await clock.finish(ben.leave())
  await pick(ben, 'bells')
  await ben.do.refuse({ kind: 'device pstate', code: 'busy', times: 6 })
  const joined = ben.join()
  await clock.runAsync('3 s')
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  await ben.do.load({ track: named(ben, 'Lead'), device: 'Audio Effect Rack', chains })
  await clock.finish(joined)
  await settle()
  match(soundOf(ann), /bells/)
  assertSameSets(ann, ben)
})

test('a file that Live permanently refuses stays in Live, is listed, and is shared once it is changed again', async (t) => {
  const { ann, ben, away, settle } = await withContents(t)
  await away(async () => {
    await pick(ben, 'bells')
    await pick(ann, 'gongs')
    await settle()
    await ben.do.refuse({ kind: 'device pstate', code: 'refused' })
  })
  match(soundOf(ben), /bells/)
  deepEqual(
    ben.session.sync.keptList().map(({ name }) => name),
    ['Glass'],
  )
  const kept = ben.problems.find(({ code }) => code === 'return_kept')
  match(kept!.message, /what you did to it while Vantoro was closed can't be shared/)
  await pick(ben, 'chimes')
  await settle(30)
  deepEqual(ben.session.sync.keptList(), [])
  match(soundOf(ann), /chimes/)
})

test('a refusal that passes is tried again, and a missing audio file holds nothing up', async (t) => {
  const { ann, ben, away } = await withContents(t)
  await away(async () => {
    await pick(ben, 'bells')
    await ben.do.refuse({ kind: 'device pstate', code: 'busy', times: 5 })
    const path = ben.computer.writeFile('snare.wav', 'a snare')
    await ben.do.sample({ id: named(ben, 'Kick'), path })
    rmSync(path)
  })
  match(soundOf(ann), /bells/)
  deepEqual(
    ben.session.sync.keptList().map(({ name }) => name),
    ['Kick'],
  )
})

test('a sample whose name has no ending holds up no return, and stays in its Live', async (t) => {
  const { ann, ben, away, clock, settle } = await withContents(t)
  const path = ben.computer.writeFile('Snare', 'a snare')
  const drop = () => ben.do.sample({ id: named(ben, 'Kick'), path })
  for (const work of [drop, () => clock.finish(ben.restartLive())]) {
    await away(work)
    await settle(30)
    deepEqual([valueOf(ben, 'Kick', '_path'), ben.session.sync.keptList().length], [path, 1])
    match(String(valueOf(ann, 'Kick', '_path')), /kick\.wav$/)
    await ben.do.save({})
    await settle()
  }
  await ben.do.sample({ id: named(ben, 'Kick'), path: ben.computer.writeFile('hat.wav', 'a hat') })
  await settle(30)
  deepEqual(ben.session.sync.keptList(), [])
  assertSameSets(ann, ben)
})

const NO_HELPER = { devices: 'outdated', capture: 'outdated' } as const

for (const when of [
  'during the session',
  'while away',
  'while Live runs on',
  'and works at home',
]) {
  test(`whoever gets Live's helper ${when} gets what Live couldn't hold, and has no version of it`, async (t) => {
    const { ann, ben, clock, settle, track, away } = await song(t, { ben: { services: NO_HELPER } })
    await ann.do.load({ track, device: 'Audio Effect Rack', chains: [{ name: 'A', devices: [] }] })
    await ann.do.load({ track, device: 'Glass', plugin: true })
    await pick(ann, 'gongs')
    await settle(40)
    await ben.do.save({})
    const restart = (): Promise<void> => clock.finish(ben.restartLive({ services: {} }))
    if (when === 'during the session') await restart()
    else if (when === 'while Live runs on')
      await away(() => ben.do.service({ name: 'devices', state: 'ready' }))
    else {
      await away(async () => {
        await restart()
        if (when === 'and works at home') await change(ben, 'Lead', { volume: 0.3 })
      })
    }
    await settle(40)
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
  })
}

test("chains made in a rack whose contents this Live can't load never rename a collaborator's", async (t) => {
  const { ann, ben, clock, settle, track, away } = await song(t, {
    ann: { liveVersion: '12.4.1' },
    ben: { liveVersion: '12.0.5' },
  })
  const devices = [{ className: 'Reverb', name: 'Reverb' }]
  const chains = [{ name: 'Hall', devices }]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  const chain = { name: 'Room', devices }
  await ben.do.addChain({ id: named(ben, 'Audio Effect Rack'), chain })
  await settle()
  await ben.do.save({})
  await away(() => clock.finish(ben.restartLive({ services: NO_HELPER })))
  await away(() => ben.do.service({ name: 'devices', state: 'ready' }))
  const names = [ann, ben].map((who) => valueOf(who, 'Audio Effect Rack', 'c:0:name'))
  deepEqual([statuses(ben), ...names], [[], 'Hall', 'Room'])
})

test('a sound picked while Live had no helper to tell of it is a version of its person', async (t) => {
  const { ann, ben, clock, settle, track, away } = await song(t, { ben: { services: NO_HELPER } })
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await pick(ann, 'gongs')
  await settle()
  const id = named(ben, 'Glass')
  await ben.do.openWindow({ id })
  await pick(ben, 'bells')
  await ben.do.openWindow({ id, open: false })
  await settle()
  await ben.do.save({})
  await away(() => clock.finish(ben.restartLive({ services: {} })))
  deepEqual([statuses(ben), soundOf(ben).slice(-5)], [['open'], 'bells'])
})

test("the default of a knob that came with an update of Live crosses no collaborator's value", async (t) => {
  const { ann, ben, clock, track, settle, away } = await song(t, {
    ann: { liveVersion: '12.4.1' },
    ben: { liveVersion: '12.0.5' },
  })
  await ann.do.load({ track, device: 'Limiter' })
  await change(ann, 'Limiter', { 'p:7': 1 })
  await settle()
  await ben.do.save({})
  await away(async () => {
    await clock.finish(ben.restartLive({ liveVersion: '12.4.1' }))
    await change(ben, 'Limiter', { 'p:1': 3 })
  })
  deepEqual(statuses(ben), [])
  equal(valueOf(ann, 'Limiter', 'p:7'), 1)
  equal(valueOf(ann, 'Limiter', 'p:1'), 3)
  assertSameSets(ann, ben)
})

for (const isFilled of [false, true]) {
  const added = isFilled ? ', with the sample that its person put into it' : ''
  test(`what an older Live made of a device that it can't load is the session's once it is updated${added}`, async (t) => {
    const { ann, ben, clock, track, settle, away } = await song(t, {
      ann: { liveVersion: '12.3.2' },
      ben: { liveVersion: '12.1.5' },
    })
    const drop = async (
      who: Musician,
      path = who.computer.writeFile(`${who.name}.wav`, who.name),
    ) => who.do.dropSample({ id: named(who, 'Drum Sampler'), path })
    await ann.do.load({ track, device: 'Drum Sampler' })
    await drop(ann)
    await settle(70)
    if (isFilled) await drop(ben)
    await settle()
    await ben.do.save({})
    await away(() => clock.finish(ben.restartLive({ liveVersion: '12.3.2' })))
    await settle(40)
    deepEqual(statuses(ben), [])
    match(String(valueOf(ben, 'Drum Sampler', '_path')), isFilled ? /ben\.wav$/ : /ann\.wav$/)
    assertSameSets(ann, ben)
  })
}

test("a copy of a plug-in that its person lacks, with its track or alone while away, has the original's sound", async (t) => {
  const { ann, ben, clock, track, settle, away } = await song(t)
  const effects = ['bells', 'chimes']
  for (const sound of effects)
    await ann.do.pickSound({
      id: await ann.do.load({ track, device: 'Smoke', plugin: true }),
      sound,
    })
  await settle(40)
  await ben.do.save({})
  await away(() => clock.finish(ben.restartLive({ plugins: [] })))
  await ben.do.duplicate({ id: named(ben, 'Lead') })
  await settle(40)
  await away(() =>
    ben.do.duplicate({ id: ben.live.set.tree.order(`devices:${named(ben, 'Lead')}`).at(-1)! }),
  )
  await settle(40)
  const sounds = [...ann.live.set.tree.all()]
    .filter(({ props }) => props.name === 'Smoke')
    .map(
      ({ inside }) =>
        /bells|chimes/.exec(Buffer.from(inside!.sound!).toString('latin1'))?.[0] ?? '',
    )
  deepEqual(sounds.toSorted(), ['bells', 'bells', 'chimes', 'chimes', 'chimes'])
})
