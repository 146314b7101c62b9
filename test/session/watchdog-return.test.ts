// What the settings watchdog makes of changes that no key carries, after time away.
import assert from 'node:assert/strict'
import { readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { change, conflictsOf, named, statuses, valueOf } from './returning.testing.ts'
import { drift, hidden, watched } from './watchdog.testing.ts'

for (const name of ['Saturator', 'Riff']) {
  test(`${name}, changed by the one who was away, is sent`, async (t) => {
    const { ann, ben, away, told } = await watched(t)
    await away(() => drift(ben, name, 1))
    assert.deepEqual(hidden(name, ann, ben), [1, 1])
    assert.deepEqual([told(), statuses(ben)], [['ann healed', 'ben sent'], []])
  })

  for (const guests of [[], ['cat']]) {
    const how = guests.length > 0 ? 'claimed' : 'changed'
    test(`${name}, ${how} by a collaborator meanwhile, is healed`, async (t) => {
      const { ann, ben, away, pass } = await watched(t, { guests })
      await away(() => drift(ann, name, 1).then(pass))
      assert.deepEqual([hidden(name, ann, ben), statuses(ben)], [[1, 1], []])
    })

    for (const [side, value] of [
      ['mine', 2],
      ['theirs', 1],
    ] as const) {
      test(`${name}, changed here and ${how} there, waits in a conflict record until "${side}" is kept`, async (t) => {
        const { ann, ben, musicians, away, pass } = await watched(t, { guests })
        await away(() => Promise.all([drift(ann, name, 1), drift(ben, name, 2)]).then(pass))
        await pass()
        assert.deepEqual([hidden(name, ann, ben), statuses(ben)], [[1, 2], ['open']])
        // A clip's heal waits for the stop, and the copy that lost is not sent again meanwhile.
        await ann.do.play({})
        conflictsOf(ben).keep(side, 'all')
        await pass()
        await ann.do.stop()
        await pass()
        assert.deepEqual(hidden(name, ann, ben), [value, value])
        assertSameSets(ann, ben)
        // Whoever brings the other version back gets it, too.
        conflictsOf(ann).restore(1)
        await pass()
        assert.deepEqual(hidden(name, ...musicians), Array(musicians.length).fill(3 - value))
      })
    }
  }
}

for (const side of ['mine', 'theirs'] as const)
  test(`a Simpler's sample that was edited in place is everybody's, also if its other contents are kept as ${side}`, async (t) => {
    const { ann, ben, track, away, pass } = await watched(t)
    const path = ann.computer.writeFile('Samples/kick.wav', 'kick')
    await ann.do.dropSample({ id: await ann.do.load({ track, device: 'Simpler' }), path })
    await pass()
    const sample = (who: Musician) => who.live.set.get(named(who, 'Simpler')).props._path as string
    await away(async () => {
      ben.computer.writeFile(sample(ben), 'louder')
      await Promise.all([drift(ann, 'Simpler', 1), drift(ben, 'Simpler', 2)])
      await pass()
    })
    const heard = () => [ann, ben].map((who) => readFileSync(sample(who), 'utf8'))
    assert.deepEqual([heard(), statuses(ben)], [['louder', 'louder'], ['open']])
    conflictsOf(ben).keep(side, 'all')
    await pass()
    assert.deepEqual(heard(), ['louder', 'louder'])
  })

test('of objects without a baseline ten are asked about at once, and none is overwritten', async (t) => {
  const { ann, ben, track, clock, comeIn, pass, told } = await watched(t)
  const names = Array.from({ length: 12 }, (_, i) => `Take ${i}`)
  for (const [i, name] of names.entries())
    await ann.do.addClips({ track, props: { view: 'arrangement', start: 4 * i, length: 4, name } })
  // Too short for a look.
  await clock.runAsync('2 s')
  await clock.finish(ben.leave())
  for (const name of names) {
    await drift(ben, name, 1)
    await change(ben, name, { muted: true })
  }
  await comeIn(ben)
  await pass()
  const open = (): number => statuses(ben).filter((status) => status === 'open').length
  assert.equal(open(), 10)
  assert.deepEqual(
    told().filter((report) => report !== 'ann sent'),
    ['ben held'],
  )
  for (const left of [2, 0]) {
    conflictsOf(ben).keep('mine', 'all')
    await pass()
    assert.equal(open(), left)
  }
  assert.deepEqual(new Set(names.flatMap((name) => hidden(name, ann, ben))), new Set([1]))
})

test('a Set that was left before its first looks, and only opened again, holds nothing to ask about', async (t) => {
  const { ann, ben, add, clock, comeIn, save } = await watched(t)
  await clock.finish(ben.leave())
  await drift(ann, 'Saturator', 1)
  const cat = await add('cat')
  await clock.finish(cat.join())
  await clock.runAsync('2 s')
  await save(cat)
  await clock.finish(cat.leave())
  await cat.restartLive()
  await comeIn(cat)
  assert.deepEqual([hidden('Saturator', ann, cat), statuses(cat)], [[1, 1], []])
})

test("what the app made just before somebody left is nobody's work, also once the others are gone", async (t) => {
  const { ann, ben, add, clock, comeIn, pass } = await watched(t)
  const cat = await add('cat', { session: { watchdog: {} } })
  await clock.finish(cat.join())
  await clock.runAsync('2 s')
  // Her Live differs from her Set's file.
  await cat.do.addTracks({ name: 'Idea' })
  await clock.finish(cat.leave())
  for (const name of ['Saturator', 'Riff']) await drift(ann, name, 3)
  await pass()
  for (const one of [ann, ben]) await clock.finish(one.leave())
  await comeIn(cat)
  assert.deepEqual([hidden('Saturator', cat), hidden('Riff', cat), statuses(cat)], [[3], [3], []])
})

for (const [who, value] of [
  ['their own', 2],
  ["a collaborator's", 3],
] as const) {
  test(`what a frozen track keeps apart is no work at an idle return, with ${who} change as the newest`, async (t) => {
    const { ann, ben, track, clock, comeIn, pass, save } = await watched(t)
    await drift(ann, 'Riff', 1)
    await pass()
    await ann.do.freeze({ id: track, on: true })
    await pass()
    // Its file is from before the change.
    await ben.restartLive()
    await pass()
    await drift(ben, 'Riff', 2)
    await pass()
    if (value === 3) await drift(ann, 'Riff', value).then(pass)
    const apart = hidden('Riff', ann, ben)
    await save(ben)
    await clock.finish(ben.leave())
    await ben.restartLive()
    await comeIn(ben)
    assert.deepEqual([hidden('Riff', ann, ben), statuses(ben)], [apart, []])
    await ann.do.freeze({ id: track, on: false })
    await pass()
    assert.deepEqual([hidden('Riff', ann, ben), statuses(ben)], [[value, value], []])
  })
}

const RACK = 'Audio Effect Rack'
const addInner = (who: Musician, className: string) =>
  who.do.addInner({ id: named(who, RACK), at: '0.0', device: { className, name: className } })

test("a rack's new contents arrive although a claim has replaced their preset", async (t) => {
  const { ann, ben, musicians, track, away, pass, save } = await watched(t, { guests: ['cat'] })
  const cat = musicians[2]!
  await ann.do.load({ track, device: RACK, chains: [{ name: 'A', devices: [] }] })
  await pass()
  await save(cat)
  await away(async () => {
    await addInner(ann, 'Reverb')
    await pass()
    // Cat's old save makes Ann claim, and the knob puts the claim at another state of the keys.
    await cat.restartLive()
    await pass()
    await change(ann, RACK, { 'p:1': 64 })
  })
  assertSameSets(ann, ben, cat)
})

test('a rack whose contents are in a conflict already is asked about once', async (t) => {
  const { ann, ben, track, away, pass } = await watched(t)
  await ann.do.load({ track, device: RACK, chains: [{ name: 'A', devices: [] }] })
  await pass()
  await away(async () => {
    await Promise.all([addInner(ann, 'Reverb'), addInner(ben, 'Delay')])
    await Promise.all([drift(ann, RACK, 1), drift(ben, RACK, 2)])
    await pass()
  })
  conflictsOf(ben).keep('theirs', 'all')
  await pass()
  assert.deepEqual(statuses(ben), ['theirs'])
  assertSameSets(ann, ben)
})

test('whoever plays their own version of a rack is sent no copy of it', async (t) => {
  const { ann, ben, track, away, pass, told } = await watched(t)
  await ann.do.load({ track, device: RACK, chains: [{ name: 'A', devices: [] }] })
  await pass()
  await away(() => Promise.all([addInner(ann, 'Reverb'), addInner(ben, 'Delay')]).then(pass))
  await pass()
  assert.deepEqual([statuses(ben), told()], [['open'], []])
})

test('what was made at home from a drive that is out on the return stays, and is shared once that is back', async (t) => {
  const { ann, ben, away, save, pass, clock } = await watched(t)
  const devices = [{ className: 'OriginalSimpler', name: 'Simpler' }]
  await ben.do.load({
    track: named(ben, 'Lead'),
    device: 'Drum Rack',
    chains: [{ name: 'C', devices }],
  })
  await ben.do.load({ track: await ben.do.addTracks({}), device: 'Simpler' })
  await ben.do.addTracks({ kind: 'audio', name: 'Voice' })
  const pad = ben.computer.writeFile('pad.wav', 'pad')
  await ben.do.dropSample({ id: named(ben, 'Drum Rack'), inner: '0.0', path: pad })
  await ben.do.dropSample({ id: named(ben, 'Simpler'), path: pad })
  await pass()
  const drive = join(ben.computer.homeDir, 'Drive')
  const onDrive = (name: string) => ben.computer.writeFile(join(drive, name), name)
  await away(async () => {
    await ben.do.dropSample({
      id: named(ben, 'Drum Rack'),
      inner: '0.0',
      path: onDrive('kick 2.wav'),
    })
    await ben.do.dropSample({ id: named(ben, 'Simpler'), path: onDrive('pad 2.wav') })
    const props = { view: 'arrangement', start: 0, length: 4, name: 'Verse' }
    await ben.do.addClips({ track: named(ben, 'Voice'), props, path: onDrive('verse.wav') })
    await save(ben)
    renameSync(drive, `${drive}, out`)
    await clock.finish(ben.restartLive())
  })
  await pass()
  renameSync(`${drive}, out`, drive)
  await save(ben)
  await clock.finish(ben.restartLive())
  await pass()
  await away(async () => {})
  await pass()
  const { chains: pads } = ann.live.set.get(named(ann, 'Drum Rack')).inside!
  const played = [
    pads![0]!.devices[0]!.path,
    ...['Simpler', 'Verse'].map((name) => valueOf(ann, name, '_path')),
  ]
  assert.deepEqual(
    played.map((path) => readFileSync(String(path), 'utf8')),
    ['kick 2.wav', 'pad 2.wav', 'verse.wav'],
  )
  assertSameSets(ann, ben)
})
