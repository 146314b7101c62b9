import { deepEqual, equal, match, ok } from 'node:assert/strict'
import fs from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join, normalize } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { isFileRef, nestedSoundKey, parseNestedSoundKey, textOf } from '@vantoro/core'
import { failure, intercept, noteOpen } from '../../app/engine/storage/storage.testing.ts'
import { randomContentEdit } from '../../stand-ins/live/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { assertSameSets, band, describeSet, onMac } from '../world/index.ts'
import { realFiles, withReal } from '../real-files.ts'
import type { LiveCommand } from '../../app/engine/context/index.ts'
import type { Musician } from '../world/index.ts'
import { PLUGINS, codes, commands, duo, settersOf } from './contents.testing.ts'
import { conflictsOf, named, statuses } from './returning.testing.ts'

const REVERB = { className: 'Reverb', name: 'Reverb' }
const GLASS = { className: 'PluginDevice', name: 'Glass' }
const DRUMS = { id: 'drums', name: 'Drums', samples: { 'Hat.aif': 'a hat' } }

const inside = ({ live }: Musician, id: string) =>
  live.set.get(id).inside!.chains!.flatMap(({ devices }) => devices)
const addRack = (who: Musician, track: string, ...devices: (typeof REVERB)[]) =>
  who.do.load({ track, device: 'Audio Effect Rack', chains: [{ name: 'A', devices }] })
const addReverb = (who: Musician, id: string) => who.do.addInner({ id, at: '0.0', device: REVERB })

/** Leaves, starts Live with the Set as it was last saved, and joins again. */
async function comeBackAsSaved(who: Musician, live: LiveOptions = {}): Promise<void> {
  const { clock } = who.computer
  await clock.finish(who.leave())
  await clock.finish(who.restartLive(live))
  await clock.finish(who.join())
}

test("a rack plays this computer's files, and a pack's from the pack where it is installed", async (t) => {
  const { ann, ben, add, settle, clock, track } = await duo(t)
  const cat = await add('cat', { platform: 'win32' })
  await cat.do.installPack(DRUMS)
  await clock.finish(cat.join())
  const fetched: string[] = []
  cat.session.files!.on(
    'transfer',
    ({ name, direction }) => direction === 'down' && fetched.push(name),
  )
  const hat = join(await ann.do.installPack(DRUMS), 'Hat.aif')
  const patch = {
    className: 'MxDeviceAudioEffect',
    name: 'Wobble',
    path: ann.computer.writeFile('Wobble.amxd', 'patch'),
  }
  const simpler = (path: string) => ({ className: 'OriginalSimpler', name: 'Simpler', path })
  const chains = [
    { name: 'Kick', devices: [simpler(ann.computer.writeFile('$& Kick.wav', 'a kick'))] },
    { name: 'Hat', devices: [simpler(hat), patch] },
  ]
  const id = await ann.do.load({ track, device: 'Drum Rack', chains })
  await settle()
  for (const other of [ben, cat]) {
    const paths = inside(other, id)
      .slice(0, 2)
      .map(({ path }) => normalize(path!))
    ok(
      paths.every((path) => path.startsWith(other.computer.homeDir)),
      paths.join(),
    )
  }
  ok(inside(cat, id)[1]!.path!.endsWith('Drums/Hat.aif'))
  ok(
    fetched.includes('Wobble.amxd') &&
      fetched.includes('$& Kick.wav') &&
      !fetched.includes('Hat.aif'),
    fetched.join(),
  )
  deepEqual([codes(ann), codes(ben), codes(cat)], [[], ['pack_samples'], []])

  // Ben shares it back with his copy of the hat, and the others still take theirs from the pack.
  await settle(70)
  await ben.do.eraseInner({ id, at: '1.1' })
  await settle()
  assertSameSets(ann, ben, cat)
  equal(normalize(inside(ann, id)[1]!.path!), hat)
})

test("a rack's new contents are loaded although a virus scanner held their file for a moment", async (t) => {
  const people = { ann: {}, ben: { platform: 'win32' } } as const
  const { ann, ben, settle } = await band(t, { people })
  const id = await addRack(ann, ann.live.set.tree.order('tracks')[0]!)
  await settle()

  let holds = 1
  const { renameSync } = fs
  const rename = t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    if (to.endsWith('.adg') && holds-- > 0)
      throw Object.assign(new Error('held'), { code: 'EPERM' })
    renameSync(from, to)
  })
  syncBuiltinESMExports()
  await addReverb(ann, id)
  await settle().finally(() => {
    rename.mock.restore()
    syncBuiltinESMExports()
  })
  ok(holds < 1)
  deepEqual(codes(ben), [])
  assertSameSets(ann, ben)
})

test('what a person changes is shared although a virus scanner held the file that Live wrote of it', async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const glass = await ann.do.load({ track, device: 'Glass', plugin: true })
  const id = await addRack(ann, track)
  await settle()
  const held = new Set<string>()
  for (const call of ['open', 'readFile'] as const) {
    intercept(t, [call], (path) => {
      if (!path.includes(normalize('/ann/Live/Exports/')) || held.has(call + path)) return false
      held.add(call + path)
      return failure('EBUSY')
    })
  }
  await addReverb(ann, id)
  await ann.do.pickSound({ id: glass, sound: 'bells' })
  await settle()
  // The rack's file and the plug-in's.
  equal(held.size, 2)
  deepEqual(codes(ann), [])
  assertSameSets(ann, ben)
})

test('what a collaborator changes reaches Live although a virus scanner is after the same files', async (t) => {
  const live = { plugins: PLUGINS }
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live }, ben: { live, platform: 'win32' } },
  })
  const track = ann.live.set.tree.order('tracks')[0]!
  const glass = await ann.do.load({ track, device: 'Glass', plugin: true })
  const id = await addRack(ann, track)
  await settle()
  const opened = new Set<string>()
  intercept(t, ['open'], async (path, real) => noteOpen(opened, path, (await real()) as FileHandle))
  // It takes each new file just before Live reads it, unless that is open.
  const { readFileSync } = fs
  const scanned = new Set<string>()
  const read = t.mock.method(fs, 'readFileSync', (path: string, ...rest: []) => {
    const isNew = String(path).startsWith(ben.computer.homeDir) && !scanned.has(path)
    if (isNew && scanned.add(path) && !opened.has(path))
      throw Object.assign(new Error('held'), { code: 'EBUSY' })
    return readFileSync(path, ...rest)
  })
  syncBuiltinESMExports()
  await addReverb(ann, id)
  await ann.do.pickSound({ id: glass, sound: 'bells' })
  await settle().finally(() => {
    read.mock.restore()
    syncBuiltinESMExports()
  })
  assertSameSets(ann, ben)
})

test('three changes in a row are one share, and a load that settles is none', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, {
    ben: { habits: { loadSettles: true } },
  })
  const id = await addRack(ann, track)
  await settle()
  const setters = settersOf(ben, 'preset')
  for (let n = 0; n < 3; n++) {
    await addReverb(ann, id)
    await clock.runAsync(500)
  }
  await settle(30)
  deepEqual(setters, ['ann'])
  assertSameSets(ann, ben)
})

test('a knob inside a rack, turned since the rack was shared, stays when somebody gets the rack anew', async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle()
  const id = await addRack(ann, track, REVERB)
  await settle(70)
  const knob = `n:${textOf(ann.live.set.get(id).props._nsig)}:0.0:Reverb:4`
  await ann.do.set({ id, props: { [knob]: 3 } })
  await settle()
  await comeBackAsSaved(ben)
  await settle(70)
  equal(ann.live.set.get(id).props[knob], 3)
  assertSameSets(ann, ben)
})

test("a collaborator's new name for a rack doesn't swallow a change inside it", async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const id = await addRack(ann, track)
  await settle(70)
  await addReverb(ann, id)
  await ben.do.rename({ id, name: 'Space' })
  await settle()
  equal(inside(ben, id).length, 1)
  assertSameSets(ann, ben)
})

test('of two crossing changes of a rack one wins everywhere, and the other person is told once', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track)
  await settle(70)
  await addReverb(ann, id)
  await clock.runAsync(1000)
  await ben.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await settle()
  assertSameSets(ann, ben)
  const told = [ann, ben].flatMap(({ live }) => live.record.filter(({ what }) => what === 'notify'))
  equal(told.filter(({ said }) => JSON.stringify(said).includes('just before you')).length, 1)
})

test('whoever fills a pad just after a collaborator filled it reads where their sample is', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const sample = (who: Musician, name: string) => who.computer.writeFile(`${name}.wav`, name)
  const chains = ['Kick', 'Snare'].map((name) => ({
    name,
    devices: [{ className: 'OriginalSimpler', name, path: sample(ann, name) }],
  }))
  const id = await ann.do.load({ track, device: 'Drum Rack', chains })
  await settle(70)
  await ann.do.dropSample({ id, inner: '0.0', path: sample(ann, 'Boom') })
  await clock.runAsync(800)
  const clap = sample(ben, 'Clap')
  await ben.do.dropSample({ id, inner: '0.0', path: clap })
  await settle()
  assertSameSets(ann, ben)
  equal(codes(ann).length, 0)
  deepEqual(codes(ben), ['change_undone'])
  const where = /drop “(.+)” on it again/.exec(ben.problems[0]!.message)?.[1]
  equal(normalize(where!), clap)

  // The same contents as before come once more.
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  await clock.finish(ann.session.undo.redoStep())
  await clock.runAsync(800)
  await ben.do.dropSample({ id, inner: '0.0', path: sample(ben, 'Tom') })
  await settle()
  assertSameSets(ann, ben)
  deepEqual(codes(ben), ['change_undone', 'change_undone'])
})

/** Until the returned function is called, no preset gets into the musician's Live. */
function keepOut(t: TestContext, who: Musician, how: 'unread' | 'failed' | 'busy'): () => void {
  const { bridge } = who.session
  const apply = bridge.apply.bind(bridge)
  const { mock } = t.mock.method(bridge, 'apply', async (commands: LiveCommand[]) => {
    const at = commands.findIndex((command) => 'preset' in command)
    if (at < 0) return apply(commands)
    if (how === 'unread')
      return apply(commands.with(at, { ...commands[at], preset: '/none.adg' } as LiveCommand))
    await who.do.refuse({ kind: commands[at]!.c, code: how })
    return apply([commands[at]!])
  })
  return () => mock.restore()
}

for (const [name, how, isNew] of [
  ['of which Live loads nothing', 'unread', false],
  ['that came empty', 'unread', true],
  ['that Live refuses to load', 'failed', false],
  ['that Live is too busy to load', 'busy', false],
] as const) {
  test(`a change inside a rack ${name} never replaces a collaborator's`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const load = () => addRack(ann, track, REVERB)
    const former = isNew ? null : await load()
    await settle(70)
    const letIn = keepOut(t, ben, how)
    const id = former ?? (await load())
    if (former) await addReverb(ann, id)
    await clock.runAsync('150 s')
    await ben.do.addChain({ id, chain: { name: 'B', devices: [] } })
    await clock.runAsync('30 s')
    const devices = inside(ann, id).length
    deepEqual([devices, ann.live.set.get(id).inside!.chains!.length], [isNew ? 1 : 2, 1])
    ok(codes(ben).includes('unshared_contents'))

    letIn()
    await ann.do.set({ id, props: { 'p:1': 64 } })
    await settle()
    assertSameSets(ann, ben)
    equal(inside(ben, id).length, devices)
    const told = ben.live.record.filter(({ what }) => what === 'notify')
    ok(isNew || JSON.stringify(told).includes('your change to it was undone'))
  })
}

test('a knob in a rack that was rearranged keeps what it was turned to since', async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle(70)
  const knob = (): string => `n:${textOf(ben.live.set.get(id).props._nsig)}:0.0:Reverb:4`
  await ann.do.set({ id, props: { [knob()]: 1 } })
  await settle()
  await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
  await settle(70)
  await ann.do.set({ id, props: { [knob()]: 2 } })
  await settle()
  // Ben's Live is given the rack's values again, and some of them have keys from before.
  await ann.do.set({ id, props: { 'p:1': 64 } })
  await settle()
  equal(ann.live.set.get(id).props[knob()], 2)
  assertSameSets(ann, ben)
})

test('a macro that a collaborator turns brings no former sound back, and holds up nobody who picks one beside it', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const plugins: string[] = []
  for (const device of PLUGINS) plugins.push(await ann.do.load({ track, device, plugin: true }))
  await ann.do.turnKnob({ id: plugins[0]!, knob: 7, value: 0.25, configure: true })
  const id = await ann.do.rackUp({ devices: plugins })
  await ann.do.mapMacro({ id, inner: '0.0', knob: 1, macro: 0, min: 0, max: 1 })
  await settle(70)
  await ben.do.set({ id, props: { 'p:1': 120 } })
  await settle()
  equal(commands(ann, 'pstate').length, 0)
  await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await settle(10)
  const loads = commands(ben, 'pstate').length
  for (const value of [20, 40, 60, 80]) {
    await ann.do.set({ id, props: { 'p:1': value } })
    for (const volume of [0.25, 0.5, 0.75]) {
      await clock.runAsync('4 s')
      await ben.do.set({ id: ben.live.set.get(id).parent!, props: { volume } })
    }
  }
  await ann.do.set({ id, props: { 'p:1': 100 } })
  await clock.runAsync('1 s')
  await ben.do.pickSound({ id, inner: '0.1', sound: 'gongs' })
  await clock.runAsync('5 s')
  ok(Buffer.from(inside(ann, id)[1]!.sound!).includes('gongs'))
  await settle()
  deepEqual([commands(ben, 'pstate').length, codes(ben)], [loads, []])
  assertSameSets(ann, ben)
})

test('a knob that was mapped to another macro stays when somebody returns with the former mapping', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  const map = (macro: number) =>
    ann.do.mapMacro({ id, inner: '0.0', knob: 4, macro, min: 1, max: 9 })
  await map(0)
  await settle(70)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  await map(1)
  await ann.do.set({ id, props: { 'p:1': 12 } })
  await ann.do.set({ id, props: { 'p:2': 127 } })
  await settle(70)
  await ben.restartLive()
  await clock.finish(ben.join())
  await settle(70)
  const knob = `n:${textOf(ann.live.set.get(id).props._nsig)}:0.0:Reverb:4`
  equal(ann.session.client.doc.get(id)!.props[knob], 9)
  assertSameSets(ann, ben)
})

/** Ben picks a sound for the second of two equal plug-ins while Ann rearranges their rack, and keeps it. */
async function pickInFormerRack(
  t: TestContext,
  rearrange: (ann: Musician, id: string) => Promise<unknown>,
  hasLeft = false,
) {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, GLASS, GLASS)
  await settle(70)
  ben.computer.network.cut()
  await clock.runAsync('20 s')
  await ben.do.pickSound({ id, inner: '0.1', sound: 'bells' })
  await rearrange(ann, id)
  await settle()
  if (hasLeft) await clock.finish(ann.leave())
  ben.computer.network.restore()
  await settle(30)
  ben.session.sync.conflicts.keep('mine', 'all')
  await settle(30)
  if (hasLeft) await clock.finish(ann.join())
  await settle(30)
  assertSameSets(ann, ben)
  const bells = inside(ann, id).map(({ sound }) => Buffer.from(sound ?? '').includes('bells'))
  return { ann, id, bells }
}

for (const hasLeft of [false, true]) {
  test(`a sound picked offline in a rack that is rearranged meanwhile can be kept${hasLeft ? ', also once whoever did that has left' : ''}`, async (t) => {
    const { ann, id, bells } = await pickInFormerRack(t, addReverb, hasLeft)
    deepEqual(bells, [false, false, true])
    // The other workers would take a sound of the former layout for the present one.
    const { props } = ann.session.client.doc.get(id)!
    const layouts = Object.keys(props).flatMap((key) =>
      props[key] === null ? [] : (parseNestedSoundKey(key)?.sig ?? []),
    )
    deepEqual([...new Set(layouts)], [ann.live.set.get(id).props._nsig])
  })
}

for (const [picker, mover] of [
  ['ben', 'ann'],
  ['ann', 'ben'],
] as const) {
  test(`a sound that ${picker} picks in a rack as ${mover} rearranges it is no conflict, once Ben is online again`, async (t) => {
    const { settle, track, ...people } = await duo(t)
    const { ann, ben } = people
    const id = await addRack(ann, track, GLASS, REVERB)
    await settle(70)
    ben.computer.network.cut()
    await people[picker].do.pickSound({ id, inner: '0.0', sound: 'bells' })
    await people[mover].do.moveInner({ id, from: '0.0', to: '0.1' })
    await settle()
    ben.computer.network.restore()
    await settle(30)
    deepEqual(statuses(ben), [])
    ok(Buffer.from(inside(ann, id)[1]!.sound!).includes('bells'))
    assertSameSets(ann, ben)
  })
}

test('a sound picked offline for a plug-in that is deleted meanwhile goes to no other', async (t) => {
  const { bells } = await pickInFormerRack(t, (ann, id) => ann.do.eraseInner({ id, at: '0.1' }))
  deepEqual(bells, [false])
})

const swapInner = (who: Musician, id: string) => who.do.moveInner({ id, from: '0.0', to: '0.2' })

/** A rack with the plug-ins Glass and Smoke, of which Smoke plays gongs. Both keep their files on drives. */
async function rackOnDrives(t: TestContext) {
  const person = { live: { plugins: PLUGINS }, drive: true }
  const group = await band(t, { people: { ann: person, ben: person }, onDisk: true })
  const { ann, ben, settle } = group
  const track = ann.live.set.tree.order('tracks')[0]!
  const id = await addRack(ann, track, GLASS, { ...GLASS, name: 'Smoke' })
  await ann.do.pickSound({ id, inner: '0.1', sound: 'gongs' })
  await settle(70)
  const assertSounds = (who: Musician, glass: RegExp): void => {
    for (const { name, sound } of inside(who, id))
      if (sound) match(Buffer.from(sound).toString('latin1'), name === 'Glass' ? glass : /gongs/)
  }
  const assertHeard = (glass: RegExp): void => {
    assertSameSets(ann, ben)
    assertSounds(ann, glass)
  }
  return { ...group, id, assertSounds, assertHeard }
}

for (const [name, rearrange, isKept] of [
  ['lasts', addReverb, true],
  ['is undone and the person told, if plug-ins changed places', swapInner, false],
] as const) {
  test(`a sound picked just after a collaborator rearranged the rack ${name}`, async (t) => {
    const { ann, ben, id, settle, clock, assertHeard } = await rackOnDrives(t)
    await rearrange(ben, id)
    await clock.runAsync(800)
    await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
    await settle()
    assertHeard(isKept ? /bells/ : /first patch/)
    const told = ann.live.record.filter(({ what }) => what === 'notify')
    equal(JSON.stringify(told).includes('your change to it was undone'), !isKept)
  })
}

test('a sound lasts that was picked while a collaborator rearranged the rack twice', async (t) => {
  const { ann, ben, id, settle, clock, assertHeard } = await rackOnDrives(t)
  await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
  await clock.runAsync(1200)
  await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await clock.runAsync(2500)
  await addReverb(ben, id)
  await settle(70)
  assertHeard(/bells/)
})

for (const hasRead of [false, true])
  test(`what somebody adds to a rack that Live ${hasRead ? 'has just read' : 'still reads'} is shared`, async (t) => {
    const habits = { firstRead: 4000 }
    const { ann, ben, settle, clock, track } = await duo(t, { ben: { habits } })
    const id = await addRack(ann, track, REVERB)
    const { tree, unread } = ben.live.set
    await clock.until(() => tree.get(id)?.inside?.chains?.length === 1)
    if (hasRead) await clock.until(() => !unread.get(id)?.has('settings'))
    else await clock.runAsync(600)
    await ben.do.addInner({ id, at: '0.1', device: GLASS })
    await settle()
    equal(inside(ann, id).length, 2)
    assertSameSets(ann, ben)
  })

for (const [name, rearrange, isBusy, isRestarted] of [
  ['changes places in a rack that a busy Live saves late', swapInner, true, false],
  ['changes places in a rack while the drive is away', swapInner, false, false],
  ['changes places while the drive is away and Live is restarted', swapInner, false, true],
  ['gets another place while the drive is away', addReverb, false, false],
] as const) {
  test(`a plug-in that ${name} takes along what a collaborator picks meanwhile`, async (t) => {
    const { ann, ben, id, settle, clock, assertHeard } = await rackOnDrives(t)
    if (isBusy) await ben.do.refuse({ kind: 'device export', code: 'busy', times: 3 })
    else ben.drive!.setPlugged(false)
    await clock.runAsync('5 s')
    await rearrange(ben, id)
    await clock.runAsync('15 s')
    await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
    if (isRestarted) {
      await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
      await clock.finish(ben.restartLive({ plugins: PLUGINS }))
    }
    await clock.runAsync('90 s')
    ben.drive!.setPlugged(true)
    await settle(70)
    assertHeard(/bells/)
  })
}

for (const [name, rearrange, isKilled] of [
  ['changed places', swapInner, false],
  ['changed places', swapInner, true],
  ['got another place', addReverb, false],
] as const) {
  test(`of two sounds picked for a plug-in that ${name} without the drive, both are kept${isKilled ? ', also when the app is killed' : ''}`, async (t) => {
    const { ann, ben, id, settle, clock, assertHeard } = await rackOnDrives(t)
    ben.drive!.setPlugged(false)
    await rearrange(ben, id)
    await clock.runAsync('15 s')
    await ben.do.pickSound({ id, inner: '0.1', sound: 'bells' })
    await clock.runAsync('15 s')
    await ann.do.pickSound({ id, inner: '0.0', sound: 'chimes' })
    await clock.runAsync('90 s')
    if (isKilled) await clock.finish(ben.kill())
    ben.drive!.setPlugged(true)
    if (isKilled) await clock.finish(ben.join())
    await settle(70)
    deepEqual(statuses(ben), ['open'])
    conflictsOf(ben).keep('theirs', 'all')
    await settle()
    assertHeard(/chimes/)
    conflictsOf(ben).restore(1)
    await settle()
    assertHeard(/bells/)
  })
}

for (const [side, isKilled] of [
  ['mine', false],
  ['theirs', false],
  ['mine', true],
] as const) {
  const when = isKilled ? 'before the app was killed without the drive' : 'offline'
  test(`plug-ins that changed places ${when} don't get each other's sounds when keeping ${side}`, async (t) => {
    const { ann, ben, id, settle, clock, assertSounds, assertHeard } = await rackOnDrives(t)
    if (isKilled) ben.drive!.setPlugged(false)
    else await clock.finish(ben.leave())
    await swapInner(ben, id)
    await clock.runAsync('15 s')
    await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
    await settle()
    if (isKilled) await clock.finish(ben.kill())
    ben.drive!.setPlugged(true)
    await clock.finish(ben.join())
    await settle()
    assertSounds(ann, /bells/)
    assertSounds(ben, /first patch/)
    conflictsOf(ben).keep(side, 'all')
    await settle()
    assertHeard(side === 'mine' ? /first patch/ : /bells/)
  })
}

test("plug-ins that changed places keep their sounds when Live can't save their rack", async (t) => {
  const { ben, id, settle, clock, assertSounds, assertHeard } = await rackOnDrives(t)
  await ben.do.refuse({ kind: 'device export', code: 'busy', times: 15 })
  await swapInner(ben, id)
  await clock.runAsync('12 min')
  assertSounds(ben, /first patch/)
  await ben.do.pickSound({ id, inner: '0.1', sound: 'bells' })
  await clock.runAsync('1 min')
  await addReverb(ben, id)
  await settle()
  assertHeard(/bells/)
})

/** Ann's rack with a Max device before a plug-in. Ben's Live loads it without the Max device. */
async function rackInPart(t: TestContext) {
  const group = await duo(t, { ben: { lacks: ['max-racks'] } })
  const { ann, settle, track } = group
  const path = ann.computer.writeFile('Shaper.amxd', 'patch')
  const devices = [{ className: 'MxDeviceAudioEffect', name: 'Shaper', path }, GLASS]
  const id = await addRack(ann, track, ...devices)
  await settle(70)
  return { ...group, id }
}

test("a Live that has a rack without its Max device leaves the session the sounds of the rack's plug-ins", async (t) => {
  const { ann, id, settle } = await rackInPart(t)
  await ann.do.pickSound({ id, inner: '0.1', sound: 'bells' })
  await settle(70)
  const { _nsig } = ann.live.set.get(id).props
  const sound = nestedSoundKey(textOf(_nsig)!, '0.1', 's')
  ok(isFileRef(ann.session.client.doc.get(id)!.props[sound]))
})

for (const when of ['away', 'after a restart of the app', 'after a restart of Live'] as const) {
  test(`a change ${when} in a rack that came without its Max device takes that from nobody`, async (t) => {
    const { ann, ben, id, settle, clock } = await rackInPart(t)
    let here = ben.session.sync.ids.toLive(id)
    if (when === 'after a restart of Live') {
      await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
      await ben.restartLive()
      await settle(70)
      here = ben.session.sync.ids.toLive(id)
    } else await clock.finish(ben.leave())
    if (when === 'after a restart of the app') await clock.finish(ben.join())
    await addReverb(ben, here)
    if (when === 'away') await clock.finish(ben.join())
    await settle(70)
    const names = (who: Musician, rack: string) => inside(who, rack).map(({ name }) => name)
    deepEqual(
      [names(ann, id), names(ben, here)],
      [
        ['Shaper', 'Glass'],
        ['Reverb', 'Glass'],
      ],
    )
  })
}

for (const whose of ["the app's", "Live's"]) {
  test(`a rack that came without its Max device has it for the others when it is deleted and brought back by ${whose} Undo`, async (t) => {
    const { ann, ben, id, settle, clock } = await rackInPart(t)
    await ben.do.erase({ id: ben.session.sync.ids.toLive(id) })
    await clock.runAsync('2 s')
    if (whose === "Live's") await ben.do.undo()
    else await clock.finish(ben.session.undo.undoStep())
    await settle(70)
    const names = inside(ann, ann.session.sync.ids.toLive(id)).map(({ name }) => name)
    deepEqual(names, ['Shaper', 'Glass'])
  })
}

for (const isAway of [true, false]) {
  test(`an updated script loads the Max device that a rack came without, ${isAway ? 'also after a return' : 'when Live is restarted'}`, async (t) => {
    const { ben, id, settle, clock } = await rackInPart(t)
    await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
    if (isAway) await clock.finish(ben.leave())
    await ben.restartLive({ lacks: [] })
    if (isAway) await clock.finish(ben.join())
    await settle(70)
    const names = inside(ben, ben.session.sync.ids.toLive(id)).map(({ name }) => name)
    deepEqual(names, ['Shaper', 'Glass'])
  })
}

test("a new chain doesn't take the zones of one that was deleted in its place", async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const id = await ann.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: [
      { name: 'A', devices: [] },
      { name: 'B', devices: [] },
    ],
  })
  await ann.do.set({ id, props: { 'c:1:z.sel_min': 33 } })
  await settle(70)
  await ben.do.eraseChain({ id, chain: '1' })
  await settle()
  assertSameSets(ann, ben)

  // A Live that never had the former chain.
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  await ann.restartLive()
  await settle(70)
  const here = ann.session.sync.ids.toLive(id)
  await ann.do.addChain({ id: here, chain: { name: 'C', devices: [] } })
  await settle()
  equal(ann.live.set.get(here).props['c:1:z.sel_min'], 0)
  assertSameSets(ann, ben)
})

test('a rack whose plug-in is missing is changed though Live faults on saving it', async (t) => {
  const { ann, ben, settle, track } = await duo(t, {
    ben: { plugins: [], habits: { exportFaults: true } },
  })
  const simpler = {
    className: 'OriginalSimpler',
    name: 'Simpler',
    path: ann.computer.writeFile('Kick.wav', 'a kick'),
  }
  const chains = [{ name: 'A', devices: [simpler, { className: 'PluginDevice', name: 'Glass' }] }]
  const id = await ann.do.load({ track, device: 'Instrument Rack', chains })
  await ann.do.pickSound({ id, inner: '0.1', sound: 'bells' })
  for (let n = 0; n < 3; n++) {
    await settle(70)
    await ben.do.addInner({ id, at: '0.1', device: REVERB })
  }
  await settle()
  const devices = inside(ann, id)
  deepEqual(
    devices.map(({ name }) => name),
    ['Simpler', 'Reverb', 'Reverb', 'Reverb', 'Glass'],
  )
  ok(Buffer.from(devices[4]!.sound!).includes('bells'))
  assertSameSets(ann, ben)
})

test("a rack that settled after its load still follows a collaborator's change after a return", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, {
    ben: { habits: { loadSettles: true } },
  })
  const id = await addRack(ann, track, REVERB)
  await settle()
  await ann.do.addInner({ id, at: '0.1', device: REVERB })
  await settle(30)
  await clock.finish(ben.leave())
  await ann.do.addInner({ id, at: '0.2', device: REVERB })
  await clock.runAsync('10 s')
  await clock.finish(ben.join())
  await settle()
  equal(inside(ben, id).length, 3)
  assertSameSets(ann, ben)
})

test("racks of a Set that the session's version replaces have its chains and devices", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const onTrack = await addRack(ann, track, REVERB)
  const onMain = await addRack(ann, 'master', REVERB)
  const larger = await addRack(ann, track, REVERB)
  await ann.do.addChain({ id: larger, chain: { name: 'B', devices: [REVERB] } })
  await settle()
  await clock.finish(ben.leave({ discard: true }))
  await ann.do.addChain({ id: onTrack, chain: { name: 'B', devices: [REVERB] } })
  await ann.do.eraseChain({ id: larger, chain: '1' })
  await ann.do.addInner({ id: onMain, at: '0.1', device: REVERB })
  await settle()
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)
})

for (const [name, other] of [
  ['ann', 'ben'],
  ['ben', 'ann'],
] as const) {
  test(`a rack in an older Set that ${name}'s Live opens again gets the session's devices`, async (t) => {
    const { track, settle, ...people } = await duo(t)
    const id = await addRack(people.ann, track, REVERB)
    await settle(70)
    await people[name].do.save({ path: join(people[name].computer.homeDir, 'Song.als') })
    await settle(3)
    await addReverb(people.ann, id)
    await settle(70)
    await people[name].restartLive()
    await settle(70)
    equal(inside(people[other], id).length, 2)
    assertSameSets(people.ann, people.ben)
  })
}

test('a device that is added inside a rack comes to a viewer who was away, also for a second time', async (t) => {
  const { ann, add, track, settle, clock } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  const vic = await add('vic', { role: 'viewer' })
  await clock.finish(vic.join())
  for (const count of [1, 2, 2, 3]) {
    await settle(30)
    await clock.finish(vic.leave())
    if (inside(ann, id).length < count) await addReverb(ann, id)
    await settle()
    await clock.finish(vic.join())
    await settle()
    assertSameSets(ann, vic)
  }
})

test('a device that is added inside a rack while somebody has Live closed is there when they open it', async (t) => {
  const { ann, ben, track, settle, clock } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle(30)
  const setFile = join(ben.computer.homeDir, 'Song.als')
  await ben.do.save({ path: setFile })
  await settle(3)
  await clock.finish(ben.computer.stopLive())
  await addReverb(ann, id)
  await clock.runAsync('30 s')
  await clock.finish(ben.computer.startLive({ plugins: PLUGINS, setFile }))
  await settle(30)
  equal(inside(ann, id).length, 2)
  assertSameSets(ann, ben)
})

for (const ms of [0, 40, 80, 120])
  test(`automation in a rack outlasts who leaves ${ms} ms after their Live was to load its new contents`, async (t) => {
    const { ann, ben, track, settle, clock } = await duo(t)
    const id = await addRack(ann, track, REVERB)
    await settle(30)
    const target = `${id}:c:${textOf(ann.live.set.get(id).props._nsig)}:0:pan`
    await ann.do.draw({ id: track, target, points: [[0, 0.2]] })
    await settle(30)
    const loads = () => commands(ben, 'set').filter(({ preset }) => preset)
    const before = loads().length
    await addReverb(ann, id)
    await clock.until(() => loads().length > before)
    await clock.runAsync(ms)
    await clock.finish(ben.leave())
    await clock.finish(ben.join())
    await settle()
    const lanes = [...ann.live.set.tree.allLanes()].filter((lane) => lane.target.includes(':c:'))
    equal(lanes.length, 1)
    assertSameSets(ann, ben)
  })

test('what somebody does to automation in a rack at home stands, though a friend had just changed the rack', async (t) => {
  const { ann, ben, track, settle, clock } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle(30)
  const lanes = () => [...ann.live.set.tree.allLanes()].filter(({ target }) => /:c:/.test(target))
  const draw = (who: Musician, rack: string, points: number[][] | null) => {
    const { parent, props } = who.live.set.get(rack)
    const target = `${rack}:c:${textOf(props._nsig)}:0:pan`
    return who.do.draw({ id: parent!, target, points })
  }
  const inBens = ben.session.sync.ids.toLive(id)
  await draw(ann, id, [[0, 0.2]])
  await settle(30)
  for (const points of [[[0, 0.7]], null]) {
    await addReverb(ann, id)
    await clock.runAsync('3 s')
    await clock.finish(ben.leave())
    await draw(ben, inBens, points)
    await clock.runAsync('2 s')
    await clock.finish(ben.join())
    await settle()
    deepEqual(
      lanes().flatMap((lane) => lane.points.slice(1)),
      points ?? [],
    )
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
  }
})

test("the name of a plug-in in a rack that a conflict's version lacked is told again", async (t) => {
  const { ann, track, settle } = await duo(t)
  const id = await addRack(ann, track, GLASS)
  await settle(30)
  const key = nestedSoundKey(textOf(ann.live.set.get(id).props._nsig)!, '0.0', 'n')
  const name = () => ann.session.client.doc.get(id)!.props[key]
  equal(name(), 'Glass')
  ann.session.client.submit([{ op: 'set', id, props: { [key]: null } }])
  equal(name() ?? null, null)
  await settle()
  equal(name(), 'Glass')
})

test('the sound of a plug-in whose maker left before sharing it is shared by whoever gets its rack', async (t) => {
  const { ann, ben, track, clock, settle } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle()
  const sounds = () =>
    Object.keys(ben.session.client.doc.get(id)!.props).filter((key) => /^np:.*:0\.1:s$/.test(key))
  await ann.do.addInner({ id, at: '0.1', device: GLASS })
  await clock.until(() => inside(ben, id).length === 2)
  await clock.finish(ann.kill())
  equal(sounds().length, 0)
  await settle(30)
  equal(sounds().length, 1)
})

test('devices that changed places in a rack just before the app was killed do so for everybody', async (t) => {
  const { ann, ben, track, settle, clock } = await duo(t)
  const id = await addRack(ann, track, GLASS, REVERB)
  await settle(70)
  await swapInner(ben, id)
  await clock.runAsync(500)
  await ben.kill()
  await clock.finish(ben.join())
  await settle(70)
  deepEqual(
    inside(ann, id).map(({ name }) => name),
    ['Reverb', 'Glass'],
  )
  assertSameSets(ann, ben)
})

test("a rack in a Set whose work was merged before gets the session's devices when it is opened again", async (t) => {
  const { ann, ben, track, settle, clock } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  await ben.do.save({})
  await ben.do.set({ id: 'master', props: { volume: 0.5 } })
  await clock.finish(ben.join())
  await addReverb(ann, id)
  await settle()
  await comeBackAsSaved(ben)
  await settle()
  assertSameSets(ann, ben)
})

for (const [rearranged, side] of [
  ['mine', 'mine'],
  ['mine', 'theirs'],
  ['theirs', 'mine'],
  ['theirs', 'theirs'],
] as const) {
  test(`the sounds of a rack rearranged in ${rearranged} go with its contents when a return keeps ${side}`, async (t) => {
    const { ann, ben, track, settle, clock } = await duo(t)
    const id = await addRack(ann, track, { className: 'PluginDevice', name: 'Smoke' })
    await settle(70)
    await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
    await settle(3)
    const docId = ann.session.sync.ids.toDoc(id)
    const racks = { ann: id, ben: ben.session.sync.ids.toLive(docId) }
    await clock.finish(ben.leave())
    const [picks, rearranges] = rearranged === 'mine' ? [ann, ben] : [ben, ann]
    const rackOf = ({ name }: Musician) => racks[name as keyof typeof racks]
    await picks.do.pickSound({ id: rackOf(picks), inner: '0.0', sound: 'bells' })
    await rearranges.do.addInner({ id: rackOf(rearranges), at: '0.0', device: REVERB })
    await settle(70)
    await clock.finish(ben.join())
    await settle(70)
    const hears = (who: Musician) =>
      inside(who, rackOf(who)).some(({ sound }) => Buffer.from(sound ?? '').includes('bells'))
    deepEqual([hears(ann), hears(ben)], [rearranged === 'mine', rearranged === 'theirs'])
    ben.session.sync.conflicts.keep(side, 'all')
    await settle(70)
    assertSameSets(ann, ben)
    const { props } = ann.session.client.doc.get(docId)!
    const sounds = Object.keys(props).filter((key) => /^np:.*:s$/.test(key) && props[key])
    const isNew = side === rearranged
    deepEqual(
      [sounds.map((key) => key.split(':')[2]), inside(ann, id)[0]!.name, hears(ann)],
      isNew ? [['0.1'], 'Reverb', false] : [['0.0'], 'Smoke', true],
    )
  })
}

for (const side of ['mine', 'theirs'] as const) {
  test(`a sound picked in one's own version of a disputed rack stays when keeping ${side}`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await addRack(ann, track, GLASS)
    await settle(70)
    await clock.finish(ben.leave())
    await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
    for (const name of ['C', 'D']) await ben.do.addChain({ id, chain: { name, devices: [] } })
    await settle()
    await clock.finish(ben.join())
    await settle()
    const plugin = { id, inner: '0.0' }
    await ben.do.openWindow(plugin)
    await ben.do.pickSound({ ...plugin, sound: 'gongs' })
    await ben.do.openWindow({ ...plugin, open: false })
    await settle()
    ben.session.sync.conflicts.keep(side, 'all')
    await settle()
    assertSameSets(ann, ben)
    match(Buffer.from(inside(ann, id)[0]!.sound!).toString('latin1'), /gongs/)
  })
}

test("one's own sound in a disputed rack is heard again after theirs, also once the app was restarted", async (t) => {
  // Each sound is checked before it enters Live.
  const person = { live: { plugins: PLUGINS }, render: true, session: { content: {} } }
  const { ann, ben, settle, clock } = await band(t, { people: { ann: person, ben: person } })
  const id = await addRack(ann, ann.live.set.tree.order('tracks')[0]!, GLASS)
  await settle(70)
  await clock.finish(ben.leave())
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await addReverb(ben, id)
  await ben.do.pickSound({ id, inner: '0.1', sound: 'gongs' })
  await settle()
  await clock.finish(ben.join())
  await settle()
  await clock.finish(ben.kill())
  await clock.finish(ben.join())
  await ann.do.addInner({ id, at: '0.0', device: GLASS })
  await settle()
  for (const isOwn of [true, false, true]) {
    const glass = inside(ben, id).find(({ name }) => name === 'Glass')!
    equal(Buffer.from(glass.sound!).includes('gongs'), isOwn)
    ben.session.sync.conflicts.ab(1)
    await settle(30)
  }
})

test("one's own sound in a disputed rack is kept also after a collaborator has rearranged theirs", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, GLASS)
  await settle()
  await clock.finish(ben.leave())
  await addReverb(ann, id)
  await ben.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
  await settle()
  await clock.finish(ben.join())
  await settle()
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await settle()
  conflictsOf(ben).keep('mine', 'all')
  await settle(30)
  match(Buffer.from(inside(ann, id)[0]!.sound!).toString('latin1'), /gongs/)
  assertSameSets(ann, ben)
})

test("while a rack is disputed, the session keeps the sounds in a collaborator's version of it", async (t) => {
  const { ann, ben, id, settle } = await rackOnDrives(t)
  ben.drive!.setPlugged(false)
  await addReverb(ben, id)
  await ann.do.eraseInner({ id, at: '0.1' })
  await settle(5)
  await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await settle(5)
  ben.drive!.setPlugged(true)
  await settle(70)
  deepEqual(statuses(ben), ['open'])
  const sound = nestedSoundKey(textOf(ann.live.set.get(id).props._nsig), '0.0', 's')
  ok(isFileRef(ann.session.client.doc.get(id)!.props[sound]))
})

test('whoever returns while their version of a rack is disputed brings no sound of it', async (t) => {
  const { ann, ben, id, settle } = await rackOnDrives(t)
  ben.drive!.setPlugged(false)
  await ben.do.addInner({ id, at: '0.0', device: GLASS })
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await settle(5)
  ben.drive!.setPlugged(true)
  await settle(70)
  await ben.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
  await settle()
  const before = ann.session.client.confirmedDoc.get(id)!.props
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle()
  await comeBackAsSaved(ben, { plugins: PLUGINS })
  await settle()
  deepEqual([statuses(ben), ann.session.client.confirmedDoc.get(id)!.props], [['open'], before])
  ben.session.sync.conflicts.keep('mine', 'all')
  await settle(70)
  assertSameSets(ann, ben)
  match(Buffer.from(inside(ann, id)[0]!.sound!).toString('latin1'), /gongs/)
})

/** Ben's older Live can't load Ann's rack, and he has put something else into what he has in its place. */
async function rackOfNewerLive(t: TestContext) {
  const group = await duo(t, { ben: { liveVersion: '12.0.5' } })
  const { ann, ben, settle, track } = group
  const id = await addRack(ann, track, { ...GLASS, name: 'Smoke' })
  await settle()
  const docId = ann.session.sync.ids.toDoc(id)
  const theirs = ben.session.sync.ids.toLive(docId)
  await ben.do.addChain({ id: theirs, chain: { name: 'B', devices: [GLASS] } })
  await settle()
  return { ...group, id, docId, theirs }
}

test("what an older Live's person put into a rack that it can't load is asked about, whichever Lives they get", async (t) => {
  const { ann, ben, settle, id } = await rackOfNewerLive(t)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  for (const plugins of [[], PLUGINS]) {
    await comeBackAsSaved(ben, { liveVersion: '12.4.1', plugins })
    await settle()
    deepEqual([statuses(ben), inside(ann, id)[0]!.name], [['open'], 'Smoke'])
    await ben.do.save({})
  }
  conflictsOf(ben).keep('mine', 'all')
  await settle(70)
  equal(inside(ann, id)[0]!.name, 'Glass')
  assertSameSets(ann, ben)
})

test("what an older Live's person put into a rack that it can't load stays with them, unasked, while they have that Live", async (t) => {
  const { ann, ben, clock, settle, docId, theirs } = await rackOfNewerLive(t)
  const { preset } = ann.session.client.doc.get(docId)!.props
  await clock.finish(ben.leave())
  await ben.do.pickSound({ id: theirs, inner: '0.0', sound: 'bells' })
  await clock.finish(ben.join())
  await settle(70)
  deepEqual([statuses(ben), ann.session.client.doc.get(docId)!.props.preset], [[], preset])
  match(Buffer.from(inside(ben, theirs)[0]!.sound!).toString('latin1'), /bells/)
})

test('who rearranges a rack at home leaves a plug-in that they lack its sound', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { plugins: [] } })
  const id = await addRack(ann, track, GLASS)
  await settle()
  await ann.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
  await settle()
  const theirs = ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(id))
  await clock.finish(ben.leave())
  await addReverb(ben, theirs)
  await clock.finish(ben.join())
  await settle(30)
  deepEqual(
    inside(ann, id).map(({ name }) => name),
    ['Reverb', 'Glass'],
  )
  match(Buffer.from(inside(ann, id)[1]!.sound!).toString('latin1'), /gongs/)
})

test('the sound of a plug-in in a rack is in copies by who lacks it, and stays when they delete the rack and undo that', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { plugins: [] } })
  const id = await addRack(ann, track, REVERB, GLASS)
  await settle()
  await ann.do.pickSound({ id, inner: '0.1', sound: 'gongs' })
  await settle()
  const theirs = (docId: string) => ben.session.sync.ids.toLive(docId)
  await ben.do.erase({ id: theirs(id) })
  await clock.runAsync('2 s')
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  await ben.do.duplicate({ id: theirs(id) })
  await ben.do.duplicate({ id: theirs(track) })
  await settle()
  const second = theirs(track)
  await clock.finish(ben.leave())
  await ben.do.duplicate({ id: second })
  await clock.finish(ben.join())
  await settle(30)
  const sounds = [...ann.live.set.tree.all()]
    .filter(({ inside: it }) => it?.chains)
    .map((rack) => Buffer.from(inside(ann, rack.id)[1]!.sound!).includes('gongs'))
  deepEqual(sounds, [true, true, true, true, true, true])
})

test("who installs a plug-in that they lacked in a rack gets the session's sound of it, unasked", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { plugins: [] } })
  const id = await addRack(ann, track, GLASS)
  await settle()
  await ann.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive({ plugins: PLUGINS }))
  const theirs = [...ben.live.set.tree.all()].find(({ inside: it }) => it?.chains)!.id
  await addReverb(ben, theirs)
  await ben.do.save({})
  await clock.finish(ben.join())
  await settle(30)
  deepEqual(statuses(ben), [])
  for (const [who, rack] of [
    [ann, id],
    [ben, theirs],
  ] as const)
    match(Buffer.from(inside(who, rack)[1]!.sound!).toString('latin1'), /gongs/)
})

test("a Live that can't load a rack's new contents shares no sound of the former ones that nobody picked", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { plugins: [] } })
  const id = await addRack(ann, track, GLASS)
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  await ann.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
  await ann.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
  await settle()
  await clock.finish(ben.restartLive({ liveVersion: '12.0.5', plugins: PLUGINS }))
  await clock.finish(ben.join())
  await settle(30)
  match(Buffer.from(inside(ann, id)[0]!.sound!).toString('latin1'), /gongs/)
})

for (const work of [
  ['sound', 'reverb'],
  ['reverb', 'sound'],
])
  test(`a ${work.join(' and a ')} from a train without a line are kept together in a disputed rack`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await addRack(ann, track, GLASS)
    await settle()
    await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
    await settle()
    ben.computer.network.cut()
    await ann.do.addInner({ id, at: '0.1', device: { className: 'Delay', name: 'Delay' } })
    for (const what of work) {
      if (what === 'sound') await ben.do.pickSound({ id, inner: '0.0', sound: 'gongs' })
      else await ben.do.addInner({ id, at: '0.1', device: REVERB })
      await clock.runAsync('20 s')
    }
    ben.computer.network.restore()
    await settle(70)
    conflictsOf(ben).keep('mine', 'all')
    await settle(70)
    const [glass, reverb] = inside(ann, id)
    match(Buffer.from(glass!.sound!).toString('latin1'), /gongs/)
    equal(reverb?.name, 'Reverb')
    assertSameSets(ann, ben)
    conflictsOf(ann).restore(1)
    await settle(70)
    match(Buffer.from(inside(ann, id)[0]!.sound!).toString('latin1'), /bells/)
    assertSameSets(ann, ben)
  })

test("one's own version of a disputed rack, rearranged while away, is shared without sounds for former places", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track)
  await settle(70)
  await clock.finish(ben.leave())
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await ben.do.addInner({ id, at: '0.0', device: GLASS })
  await settle()
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), ['open'])
  await clock.finish(ben.leave())
  await ben.do.addInner({ id, at: '0.0', device: REVERB })
  await clock.finish(ben.join())
  // Ann's app would clear them after a while, but not while its storage folder is missing.
  await clock.runAsync('1 s')
  const { props } = ann.session.client.doc.get(id)!
  const sounds = Object.keys(props).filter((key) => /^np:.*:s$/.test(key) && props[key])
  deepEqual([statuses(ben), sounds.map((key) => key.split(':')[2])], [['mine'], ['0.1']])
  await settle(70)
  assertSameSets(ann, ben)
})

test("a return that is killed once the session has a rack's new contents leaves no conflict behind", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, GLASS)
  await settle(70)
  await clock.finish(ben.leave())
  await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await ben.restartLive()
  const setters = settersOf(ann, 'preset')
  await clock.finish(ben.join())
  await clock.until(() => setters.length > 0)
  await clock.finish(ben.kill())
  await clock.finish(ben.join())
  await settle(70)
  deepEqual(ben.session.sync.conflicts.list(), [])
  equal(inside(ann, id).length, 2)
  assertSameSets(ann, ben)
})

test("a rack follows a collaborator's change after a return from a file that Live had open before", async (t) => {
  const { ann, ben, settle, track } = await duo(t, {
    ben: { habits: { loadSettles: true } },
  })
  const id = await addRack(ann, track, REVERB)
  await settle(70)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await ben.restartLive()
  await settle()
  await addReverb(ann, id)
  await settle()
  await comeBackAsSaved(ben)
  await settle()
  assertSameSets(ann, ben)
})

/** Ben adds a second chain to Ann's rack, and saves before the others have it. */
async function savedWithNewChain(t: TestContext, device: typeof REVERB) {
  const group = await duo(t)
  const { ann, ben, settle, clock, track } = group
  const id = await addRack(ann, track, device)
  await settle(70)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle(3)
  await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
  await clock.runAsync(300)
  await ben.do.save({})
  return { ...group, id }
}

test("a dispute about a rack that was decided doesn't come back with the Set as it was saved before", async (t) => {
  const { ann, ben, settle, clock, id } = await savedWithNewChain(t, REVERB)
  await clock.finish(ben.leave())
  await addReverb(ann, id)
  await ben.do.set({ id, props: { 'p:1': 64 } })
  await settle(3)
  await clock.finish(ben.join())
  await settle(5)
  conflictsOf(ben).keep('theirs', 'all')
  await settle()
  deepEqual(statuses(ben), ['theirs'])
  await comeBackAsSaved(ben)
  await settle()
  deepEqual(statuses(ben), ['theirs'])
  assertSameSets(ann, ben)
})

test('whoever decided a dispute about a rack just before a save gets what the others did since', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle(70)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  for (const who of [ann, ben])
    await who.do.addChain({ id, chain: { name: who.name, devices: [REVERB] } })
  await settle(3)
  await clock.finish(ben.join())
  await settle(5)
  deepEqual(statuses(ben), ['open'])
  await addReverb(ben, id)
  await clock.runAsync(300)
  await ben.do.save({})
  await settle(70)
  await ann.do.eraseChain({ id, chain: '0' })
  await settle()
  await comeBackAsSaved(ben)
  await settle()
  assertSameSets(ann, ben)
})

test('a chain that was saved as it was made comes no second time with that save', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle(70)
  await ben.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await ben.do.save({})
  await clock.finish(ben.kill())
  await ben.do.addChain({ id, chain: { name: 'C', devices: [] } })
  await settle()
  await clock.finish(ben.join())
  await settle(70)
  await comeBackAsSaved(ben)
  await settle(70)
  deepEqual(statuses(ben), [])
  equal(ann.live.set.get(id).inside!.chains!.length, 3)
  assertSameSets(ann, ben)
})

for (const settles of [false, true]) {
  test(`a chain that was saved with the Set${settles ? ', while its rack settled after a load' : ''}, and gave way to a collaborator's, isn't asked about at a return`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t, {
      ben: { habits: { loadSettles: settles } },
    })
    const id = await addRack(ann, track, REVERB)
    await settle(70)
    await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
    await settle(3)
    if (settles) {
      await addReverb(ann, id)
      await clock.until(() => inside(ben, id).length === 2)
    }
    await addReverb(ann, id)
    await clock.runAsync(1000)
    await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
    await clock.runAsync(300)
    await ben.do.save({})
    await settle(70)
    await clock.finish(ben.leave())
    await ben.restartLive()
    await clock.finish(ben.join())
    await settle()
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
  })
}

for (const what of ['chain', 'sound'])
  test(`a ${what} that was taken back just after a save doesn't come back with that save`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await addRack(ann, track, GLASS)
    await settle(70)
    await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
    await settle(3)
    const pick = (sound: string) => ben.do.pickSound({ id, inner: '0.0', sound })
    if (what === 'sound') await pick('bells')
    else await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
    await clock.runAsync(300)
    await ben.do.save({})
    if (what === 'sound') await pick('gongs')
    else await ben.do.eraseChain({ id, chain: '1' })
    await settle(70)
    const before = JSON.stringify(ann.live.set.get(id).inside)
    await comeBackAsSaved(ben)
    await settle()
    deepEqual(statuses(ben), [])
    equal(JSON.stringify(ann.live.set.get(id).inside), before)
    assertSameSets(ann, ben)
  })

test('a sound that is picked at home in a rack as it was before its last change stays', async (t) => {
  const { ben, settle, clock, id } = await savedWithNewChain(t, GLASS)
  await ben.do.eraseChain({ id, chain: '1' })
  await settle(70)
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  const reopened = named(ben, 'Audio Effect Rack')
  await ben.do.pickSound({ id: reopened, inner: '0.0', sound: 'bells' })
  await clock.finish(ben.join())
  await settle(70)
  deepEqual(statuses(ben), ['open'])
  match(Buffer.from(inside(ben, reopened)[0]!.sound!).toString('latin1'), /bells/)
})

test('a chain that is added just after a save makes nothing in that save a question', async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const id = await addRack(ann, track, GLASS)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle(70)
  await ben.do.save({})
  await ben.do.addChain({ id, chain: { name: 'B', devices: [REVERB] } })
  await settle(70)
  await comeBackAsSaved(ben)
  await settle()
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('a plug-in that somebody put into a rack while away leaves them nothing to undo', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle(70)
  await clock.finish(ben.leave())
  await ben.do.addInner({ id, at: '0.1', device: GLASS })
  await clock.finish(ben.join())
  await settle(70)
  equal(inside(ann, id).length, 2)
  equal(ben.session.undo.state().canUndo, false)
})

test('a chain that is added at the last moment before Live is saved and closed reaches the others', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB, REVERB)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await settle(70)
  await ann.do.eraseInner({ id, at: '0.1' })
  await clock.until(() => inside(ben, id).length === 1)
  await ben.do.addChain({ id, chain: { name: 'B', devices: [GLASS] } })
  await ben.do.save({})
  await comeBackAsSaved(ben)
  await settle(70)
  deepEqual(
    inside(ann, id).map(({ name }) => name),
    ['Reverb', 'Glass'],
  )
  assertSameSets(ann, ben)
})

for (const again of [false, true]) {
  test(`a chain that was shared only after the Set was saved is no conflict with ${again ? 'what its maker did meanwhile' : "a collaborator's later change"}`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await addRack(ann, track, { className: 'PluginDevice', name: 'Smoke' })
    await settle(70)
    await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
    await settle(3)
    const { bridge } = ben.session
    const save = bridge.exportDevice.bind(bridge)
    bridge.exportDevice = async (...device) => {
      bridge.exportDevice = save
      const file = await save(...device)
      if (again) clock.after(30, () => void addReverb(ben, id))
      return file
    }
    const path = ben.computer.writeFile('Samples/kick.wav', 'kick')
    const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path }]
    await ben.do.addChain({ id, chain: { name: 'B', devices } })
    await clock.runAsync(300)
    await ben.do.save({})
    await clock.runAsync('6 s')
    await clock.finish(ben.leave())
    await ben.restartLive()
    if (!again) await ann.do.eraseChain({ id, chain: '0' })
    await settle(5)
    await clock.finish(ben.join())
    await settle(70)
    deepEqual(ben.session.sync.conflicts.list(), [])
    assertSameSets(ann, ben)
  })
}

test('a sound picked offline in a rack that the app shared just before it was killed is no conflict', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle(70)
  const setters = settersOf(ann, 'preset')
  await ben.do.addInner({ id, at: '0.0', device: GLASS })
  await clock.until(() => setters.length > 0)
  await clock.runAsync(1300)
  await clock.finish(ben.kill())
  await ben.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await clock.finish(ben.join())
  await settle(70)
  deepEqual(ben.session.sync.conflicts.list(), [])
  ok(Buffer.from(inside(ann, id)[0]!.sound!).includes('bells'))
  assertSameSets(ann, ben)
})

test('a change inside a rack is undone also after a restart of Live', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle()
  await ann.do.addInner({ id, at: '0.0', device: { className: 'Delay', name: 'Delay' } })
  await settle()
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  await clock.finish(ann.restartLive())
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  const rack = ann.session.sync.ids.toLive(id)
  deepEqual(
    inside(ann, rack).map(({ name }) => name),
    ['Reverb'],
  )
  assertSameSets(ann, ben)
})

test("a restarted Live gets a rack's contents when a change that it never got is taken back", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await addRack(ann, track, REVERB)
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await ann.do.addInner({ id, at: '0.0', device: GLASS })
  await settle()
  await ben.restartLive()
  await settle()
  const release = ben.session.sync.hold()
  await addReverb(ann, id)
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  release()
  await settle()
  assertSameSets(ann, ben)
})

test("a rack that came empty, as Live was too busy to save it, isn't shared back empty", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const setters = settersOf(ann, 'preset')
  await ann.do.refuse({ kind: 'device export', code: 'busy', times: 3 })
  const id = await addRack(ann, track, REVERB)
  await clock.runAsync('2 min')
  await settle()
  deepEqual([setters, codes(ben)], [['ann'], []])
  equal(inside(ann, id).length, 1)
  assertSameSets(ann, ben)
})

test('who lacks a rack as their Live is too old for it is told once, and why', async (t) => {
  const { ann, ben, settle, track } = await duo(t, { ben: { liveVersion: '12.0.20' } })
  const chains = [{ name: 'A', devices: [REVERB] }]
  await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  const said = ben.problems.filter(({ message }) => message.includes('Audio Effect Rack'))
  equal(said.length, 1)
  match(said[0]!.message, /saved it in a newer format .* Update Live/)
})

test('a knob in a rack follows those whose Live lists it alike, whoever else is there', async (t) => {
  const { ann, ben, add, settle, clock, track } = await duo(t)
  const cat = await add('cat', { live: { liveVersion: '12.0.5' } })
  await clock.finish(cat.join())
  // The others' Lives load an older Live's rack.
  const saturator = { className: 'Saturator', name: 'Saturator' }
  const theirs = await addRack(cat, cat.session.sync.ids.toLive(track), saturator)
  await settle(70)
  const docId = cat.session.sync.ids.toDoc(theirs)
  const racks = [ann, ben, cat].map(({ live, session }) =>
    live.set.get(session.sync.ids.toLive(docId)),
  )
  const keyOf = (rack: (typeof racks)[0], n: number) =>
    Object.keys(rack.props).find((key) => key.endsWith(`:Saturator:${n}`))!
  const turn = (who: Musician, n: number, value: number) => {
    const rack = racks[[ann, ben, cat].indexOf(who)]!
    return who.do.set({ id: rack.id, props: { [keyOf(rack, n)]: value } })
  }
  const values = () => [1, 2].map((n) => racks.map((rack) => rack.props[keyOf(rack, n)]))

  await turn(cat, 1, 0.1)
  await turn(ann, 2, 0.2)
  await settle()
  const apart = [
    [0, 0, 0.1],
    [0.2, 0.2, 0],
  ]
  deepEqual(values(), apart)
  await clock.finish(cat.leave())
  await settle()
  deepEqual(values(), apart)
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  deepEqual(values(), apart)
  await turn(ben, 1, 0.3)
  await settle()
  deepEqual(values()[0], [0.3, 0.3, 0.1])
})

test('the Player inside a rack never travels', async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const chains = [
    { name: 'A', devices: [REVERB, { className: 'PluginDevice', name: 'Vantoro Player FX' }] },
  ]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle()
  deepEqual(
    inside(ben, id).map(({ name }) => name),
    ['Reverb'],
  )
})

test(
  'racks that real Lives saved arrive whole, and are not shared back',
  withReal('adg'),
  async (t) => {
    const { ann, ben, settle } = await duo(t)
    const setters = settersOf(ann, 'preset')
    for (const { path } of realFiles('adg')) {
      await ann.do.loadPreset({ track: await ann.do.addTracks({}), path })
    }
    await settle(70)
    assertSameSets(ann, ben)
    deepEqual(setters, [])
  },
)

const SEEDS = (process.env.CONTENT_SEEDS ?? '34 37 109').split(' ').map(Number)

for (const seed of SEEDS) {
  test(`random work on sounds, racks, loops and samples ends equal and quiet, seed ${seed}`, async (t) => {
    const { ann, ben, settle, clock, random } = await duo(t, {}, seed)
    for (let round = 0; round < 5; round++) {
      for (let step = 0; step < 8; step++) {
        const { live, computer } = random.pick([ann, ben])
        await clock.finish(randomContentEdit(live, random, join(computer.homeDir, 'Samples')))
        await clock.runAsync(random.pick([50, 700, 2000, 9000]))
      }
      await settle(70)
      assertSameSets(ann, ben)
    }
  })
}

test('devices that were grouped on a Mac are whole for friends once that is undone, as whoever did that reads', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: {}, ben: onMac({ live: {} }) },
  })
  const track = await ann.do.addTracks({})
  const chains = [{ name: 'Kick', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  await ann.do.load({ track, device: 'Drum Rack', chains })
  await ann.do.load({ track, device: 'Delay' })
  await settle()
  const before = describeSet(ann.live)
  await ben.do.rackUp({ devices: ben.live.set.tree.order(`devices:${track}`) })
  await settle()
  match(ben.problems.at(-1)!.message, /Undo in Vantoro's window gives them back what they had/)
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  deepEqual(describeSet(ann.live), before)
})
