import { deepEqual, equal, ok } from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { textOf } from '@vantoro/core'
import { pluginIdOf } from '../../app/engine/context/index.ts'
import { assertSameSets, describeSet, differencesBetween } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { codes, commands, duo, settersOf } from './contents.testing.ts'

test('a new sound is loaded on the other side, whose old one is kept, and never a second time', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  for (const sound of ['bells', 'gongs']) {
    await ann.do.pickSound({ id, sound })
    await settle()
    assertSameSets(ann, ben)
  }
  const loads = commands(ben, 'pstate')
  ok(readFileSync(String(loads[0]!.backup), 'latin1').endsWith('the first patch'))
  deepEqual(codes(ben), ['plugin_state_taken'])

  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  equal(commands(ben, 'pstate').length, loads.length)
})

test("a collaborator's new plug-in is news, the sound that it came with isn't, and the next one is", async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const news: string[] = []
  ben.session.on('activity', ({ items }) => news.push(...items.map(({ text }) => text)))
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await ann.do.pickSound({ id, sound: 'bells' })
  await settle()
  deepEqual(news, [
    'added “Glass” to track “1-MIDI”',
    'changed the sound of “Glass” on track “1-MIDI”',
  ])
})

const PLUGIN = { device: 'Glass', plugin: true }
const IN_RACK = {
  device: 'Audio Effect Rack',
  chains: [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass' }] }],
}

const PLACES = [
  ['on a track', PLUGIN, {}],
  ['in a rack', IN_RACK, { inner: '0.0' }],
] as const

for (const [where, device, inner] of PLACES) {
  test(`whoever has just picked a sound in a plug-in ${where} that others delete is told that it went, and nobody else`, async (t) => {
    const { ann, ben, track, clock, settle } = await duo(t)
    const picked = await ann.do.load({ track, ...device })
    const left = await ann.do.load({ track, ...device })
    await settle(70)
    await ben.do.pickSound({ id: picked, ...inner, sound: 'bells' })
    await clock.runAsync('1 s')
    await ann.do.erase({ id: picked })
    await settle()
    deepEqual([codes(ann), codes(ben)], [[], ['change_undone']])

    await ben.do.play({})
    await ben.do.pickSound({ id: left, ...inner, sound: 'by itself' })
    await clock.runAsync('10 s')
    await ann.do.erase({ id: left })
    await settle()
    equal(codes(ben).length, 1)
  })
}

test("whose plug-in changes by itself as the song plays doesn't read that a collaborator has undone it", async (t) => {
  const { ann, ben, track, clock, settle } = await duo(t)
  const id = await ann.do.load({ track, ...IN_RACK })
  await settle(70)
  await ben.do.play({})
  await ben.do.pickSound({ id, inner: '0.0', sound: 'by itself' })
  await clock.runAsync('10 s')
  await ann.do.addInner({ id, at: '0.1', device: { className: 'Reverb', name: 'Reverb' } })
  await settle()
  const told = ben.live.record.filter(({ what }) => what === 'notify')
  ok(!JSON.stringify(told).includes('undone'))
})

test('a sound that changes while the song plays is shared 10 s after the stop', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  const setters = settersOf(ben, 'pluginState')
  await ann.do.play({})
  await ann.do.pickSound({ id, sound: 'by itself' })
  await clock.runAsync('25 s')
  await ann.do.stop()
  await clock.runAsync('9 s')
  deepEqual(setters, [])
  await clock.runAsync('4 s')
  deepEqual(setters, ['ann'])
})

for (const [where, device, inner] of PLACES) {
  test(`a sound that is picked in the window of a plug-in ${where} is shared as the song plays, though that is closed at once`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await ann.do.load({ track, ...device })
    await settle(70)
    await ben.do.play({})
    await ben.do.openWindow({ id, ...inner })
    await ben.do.pickSound({ id, ...inner, sound: 'bells' })
    await ben.do.openWindow({ id, ...inner, open: false })
    await clock.runAsync('8 s')
    assertSameSets(ann, ben)
  })
}

for (const how of ['window open', 'window closed', 'beside a fader']) {
  test(`a sound that is picked just as a collaborator's was loaded is shared too, ${how}`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await ann.do.load({ track, device: 'Glass', plugin: true })
    await settle()
    if (how === 'window open') await ben.do.openWindow({ id })
    await ann.do.pickSound({ id, sound: 'bells' })
    await clock.until(() => commands(ben, 'pstate').length > 0)
    await clock.runAsync(500)
    if (how === 'beside a fader') {
      await clock.runAsync('1 s')
      await ben.do.set({ id: ben.live.set.get(id).parent!, props: { volume: 0.5 } })
    }
    await ben.do.pickSound({ id, sound: 'gongs' })
    await settle(30)
    assertSameSets(ann, ben)
    ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('gongs'))
  })
}

test("a sound picked outside a plug-in's window is shared after a collaborator's knob, and beside automation", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = (await ann.do.load({ track, device: 'Glass', plugin: true })) as string
  await ann.do.turnKnob({ id, knob: 7, value: 0.25, configure: true })
  await settle(70)
  await ann.do.turnKnob({ id, knob: 7, value: 0.5 })
  await clock.runAsync('6 s')
  await ben.do.pickSound({ id, sound: 'gongs' })
  await settle(30)
  ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('gongs'))

  const points = [
    [0, 0.5],
    [4, 0.75],
  ]
  await ann.do.draw({ id: track, target: `${id}:1`, points })
  await settle(70)
  await ben.do.pickSound({ id, sound: 'waves' })
  await settle(30)
  ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('waves'))
  assertSameSets(ann, ben)
})

for (const [noticed, inRack] of [
  [0, false],
  [1000, false],
  [0, true],
  [1000, true],
] as const)
  test(`a sound that moves a knob which Live lists is heard by all${inRack ? ', inside a rack too' : ''}, with its new state told after ${noticed} ms`, async (t) => {
    const habits = { soundKnobs: noticed }
    const { ann, ben, settle, track } = await duo(t, { ann: { habits }, ben: { habits } })
    const plugin = await ann.do.load({ track, device: 'Glass', plugin: true })
    await ann.do.turnKnob({ id: plugin, knob: 7, value: 0.25, configure: true })
    const id = inRack ? await ann.do.rackUp({ devices: [plugin] }) : plugin
    const signature = textOf(ann.live.set.get(id).props._nsig)
    const [inner, key] = inRack ? ['0.0', `n:${signature}:0.0:PluginDevice:1`] : [undefined, 'p:1']
    await settle(70)
    for (const [who, sound] of [
      [ben, 'gongs'],
      [ann, 'bells'],
    ] as const) {
      await who.do.pickSound({ id, ...(inner && { inner }), sound })
      await settle(30)
      for (const { live } of [ann, ben]) {
        const { inside } = live.set.get(id)
        const { sound: heard } = inside!.chains?.[0]!.devices[0] ?? inside!
        ok(Buffer.from(heard!).includes(sound))
      }
      await ann.do.set({ id, props: { [key]: 0.5 } })
      await settle(30)
      assertSameSets(ann, ben)
    }
  })

test("a knob that goes on after it was turned in the plug-in's window loads nothing for a collaborator", async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.turnKnob({ id, knob: 7, value: 0.25, configure: true })
  await settle(70)
  const loads = commands(ben, 'pstate').length
  await ann.do.openWindow({ id })
  await ann.do.set({ id, props: { 'p:1': 0.5 } })
  await ann.do.openWindow({ id, open: false })
  await settle(30)
  for (const value of [0.75, 0.25, 0.5, 0.75]) {
    await ann.do.set({ id, props: { 'p:1': value } })
    await clock.runAsync(3000)
  }
  await settle(30)
  equal(commands(ben, 'pstate').length, loads)
  assertSameSets(ann, ben)
})

test("a plug-in's knob that is dragged in Live's own panel for long moves for everyone until it is let go", async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.turnKnob({ id, knob: 7, value: 0.25, configure: true })
  await settle(70)
  const values = Array.from({ length: 300 }, (_, step) => (step + 1) / 512)
  await clock.finish(ben.live.do.drag({ id, key: 'p:1', values }))
  await clock.runAsync(500)
  equal(ann.live.set.get(id).props['p:1'], values.at(-1))
})

test('plug-ins that rewrite what they are given fall quiet', async (t) => {
  for (const habit of ['soundRewrites', 'soundOther', 'soundNoise']) {
    const habits = { [habit]: true }
    const { ann, ben, settle, close, track } = await duo(t, { ann: { habits }, ben: { habits } })
    const id = await ann.do.load({ track, device: 'Glass', plugin: true })
    await settle(70)
    const setters = settersOf(ben, 'pluginState')
    await ann.do.pickSound({ id, sound: 'bells' })
    await settle(400)
    deepEqual(setters, ['ann'], habit)
    ok(Buffer.from(ben.live.set.get(id).inside!.sound!).includes('bells'), habit)
    await close()
  }
})

test('a plug-in inside a rack takes its sound along to another chain', async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const chains = [
    { name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass' }] },
    { name: 'B', devices: [{ className: 'PluginDevice', name: 'Smoke' }] },
  ]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  for (const step of [
    () => ann.do.pickSound({ id, inner: '0.0', sound: 'bells' }),
    () => ann.do.moveInner({ id, from: '0.0', to: '1.1' }),
    () => ben.do.pickSound({ id, inner: '1.1', sound: 'gongs' }),
  ]) {
    await settle(70)
    await step()
    await settle()
    assertSameSets(ann, ben)
  }
  ok(Buffer.from(ann.live.set.get(id).inside!.chains![1]!.devices[1]!.sound!).includes('gongs'))
})

test("a Live that is started again with an older save takes a rack's newer sound, and follows the rack", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const chains = [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass' }] }]
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(30)
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await ann.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await settle(30)
  await clock.finish(ben.restartLive())
  await clock.runAsync('90 s')
  await settle()
  assertSameSets(ann, ben)
  ok(Buffer.from(ann.live.set.get(id).inside!.chains![0]!.devices[0]!.sound!).includes('bells'))
  await ann.do.addInner({ id, at: '0.1', device: { className: 'Reverb', name: 'Reverb' } })
  await settle()
  assertSameSets(ann, ben)
})

test("an older save's plug-in isn't taken for another one, and its loop isn't kept to itself", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const glass = await ann.do.load({ track, device: 'Glass', plugin: true })
  const looper = await ann.do.load({ track, device: 'Looper' })
  await settle()
  // Live goes down before the recording is reported.
  ben.computer.loopback.cut()
  void ben.live.do.recordLoop({ id: looper, audio: 'a take' })
  void ben.live.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await ann.do.erase({ id: glass })
  await ann.do.move({ id: await ann.do.load({ track, device: 'Smoke', plugin: true }), index: 0 })
  await clock.runAsync('5 s')
  await clock.finish(ben.restartLive())
  ben.computer.loopback.restore()
  await clock.runAsync('30 s')
  await settle()
  assertSameSets(ann, ben)
  ok(ann.live.set.get(looper).inside!.loop)
  const plugins = ({ live }: Musician) => [...live.set.tree.all()].map(pluginIdOf).filter(Boolean)
  deepEqual(plugins(ben), plugins(ann))
})

test("a Looper's recording and a Max device's curves arrive, and so does clearing them", async (t) => {
  const { ann, ben, settle, track } = await duo(t)
  const looper = await ann.do.load({ track, device: 'Looper' })
  const shaper = await ann.do.loadMax({ track, name: 'Shaper' })
  await settle()
  const setters = [settersOf(ann, 'loop'), settersOf(ann, 'blob')]
  for (const [who, text] of [
    [ann, '{"curve":[1,2]}'],
    [ben, '{"curve":[3]}'],
    [ann, ''],
  ] as const) {
    await settle(70)
    await who.do.recordLoop({ id: looper, ...(text && { audio: text }) })
    await who.do.drawData({ id: shaper, data: text })
    await settle()
    assertSameSets(ann, ben)
    equal(Buffer.from(ben.live.set.get(shaper).inside!.blob!).toString(), text)
    equal(ben.live.set.get(looper).inside!.loop !== undefined, text !== '')
  }
  for (const names of setters) deepEqual(names, ['ann', 'ben', 'ann'])
  // Live's own Undo takes back what the app cleared, too.
  while (!ben.live.set.get(looper).inside!.loop) ben.live.set.takeBack('undo')
  await settle()
  assertSameSets(ann, ben)
})

test('what a patch writes of the data it was given is never shared back', async (t) => {
  for (const patchData of [true, 'own']) {
    const { ann, ben, settle, close, track } = await duo(t, { ben: { habits: { patchData } } })
    const setters = settersOf(ann, 'blob')
    const id = await ann.do.loadMax({ track, name: 'Shaper' })
    await ann.do.drawData({ id, data: '{"curve":[1,2]}' })
    await settle(30)
    ok(!setters.includes('ben'))
    deepEqual(
      JSON.parse(Buffer.from(ben.live.set.get(id).inside!.blob!).toString().replace('\0', '')),
      { curve: [1, 2] },
    )
    await close()
  }
})

test("Max data that is drawn while Live is busy taking the session's is shared", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { slowApplyTicks: 30 } })
  const id = await ann.do.loadMax({ track, name: 'Shaper' })
  await settle(70)
  await ann.do.drawData({ id, data: '{"curve":[1]}' })
  await clock.until(() => ben.live.set.get(id).inside!.blob?.length)
  // An edit keeps others off what it changed for a second.
  await clock.runAsync('1 s')
  await ben.do.drawData({ id, data: '{"curve":[2]}' })
  await settle(70)
  assertSameSets(ann, ben)
  equal(Buffer.from(ann.live.set.get(id).inside!.blob!).toString(), '{"curve":[2]}')
})

test("Max data that is drawn over the session's before Live has first read its device is shared", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { habits: { firstRead: 2000 } } })
  void ben.do.hang({ ms: 3000 })
  const id = await ann.do.loadMax({ track, name: 'Shaper' })
  await ann.do.drawData({ id, data: '{"curve":[1]}' })
  await clock.until(() => ben.live.set.tree.get(id)?.inside?.blob?.length)
  await ben.do.drawData({ id, data: '{"curve":[2]}' })
  await settle(70)
  assertSameSets(ann, ben)
  equal(Buffer.from(ann.live.set.get(id).inside!.blob!).toString(), '{"curve":[2]}')
})

test('Max data that is drawn or cleared right after its device arrived is shared', async (t) => {
  for (const [data, hangs] of [
    ['{"curve":[1,3]}', true],
    ['', false],
  ] as const) {
    const { ann, ben, clock, settle, close, track } = await duo(t)
    const id = await ann.do.loadMax({ track, name: 'Shaper' })
    await ann.do.drawData({ id, data: '{"curve":[1,2]}' })
    await clock.runAsync('15 s')
    if (hangs) void ben.do.hang({ ms: 3000 })
    await ben.do.drawData({ id, data })
    await settle(30)
    assertSameSets(ann, ben)
    equal(Buffer.from(ann.live.set.get(id).inside!.blob!).toString(), data)
    await close()
  }
})

test('Max data that is cleared just before Live is saved and started again stays cleared', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.loadMax({ track, name: 'Steps' })
  await ann.do.drawData({ id, data: '[4, 2]' })
  await settle(70)
  await ben.do.drawData({ id, data: '' })
  await clock.runAsync('1 s')
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.restartLive())
  await settle(60)
  equal(ann.live.set.get(id).inside!.blob!.length, 0)
  assertSameSets(ann, ben)
})

test("Max data that is taken back with the app's Undo right after its device arrived is shared", async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.loadMax({ track, name: 'Shaper' })
  await ann.do.drawData({ id, data: '{"curve":[1,2]}' })
  await clock.runAsync('15 s')
  await ben.do.drawData({ id, data: '{"curve":[1,3]}' })
  await clock.runAsync('3 s')
  equal((await clock.finish(ben.session.undo.undoStep())).live, true)
  await settle(30)
  assertSameSets(ann, ben)
  equal(Buffer.from(ann.live.set.get(id).inside!.blob!).toString(), '{"curve":[1,2]}')
})

test('a copied plug-in and a picked sound that are undone at once come back with a Redo, also with an edit of others on top', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.pickSound({ id, sound: 'bells' })
  await settle()
  const { tree } = ann.live.set
  const sounds = (): unknown =>
    tree
      .order(`devices:${track}`)
      .map((one) => Buffer.from(tree.get(one)!.inside!.sound!).toString('latin1').slice(16, 21))
  const edits: [edit: () => Promise<unknown>, undone: string[], redone: string[]][] = [
    [() => ann.do.duplicate({ id }), ['bells'], ['bells', 'bells']],
    [() => ann.do.pickSound({ id, sound: 'gongs' }), ['bells', 'bells'], ['gongs', 'bells']],
  ]
  for (const [place, [edit, undone, redone]] of edits.entries()) {
    await edit()
    await ben.do.set({ id: 'song', props: { tempo: 90 + place } })
    await clock.runAsync('200 ms')
    for (const [way, expected] of [
      ['undoStep', undone],
      ['redoStep', redone],
    ] as const) {
      const { done, message } = await clock.finish(ann.session.undo[way]())
      ok(done, message)
      await settle()
      deepEqual(sounds(), expected)
    }
    assertSameSets(ann, ben)
  }
})

/** A collaborator has changed the master's pan meanwhile. */
function assertTakenBack({ live }: Musician, before: ReturnType<typeof describeSet>): void {
  const changed = differencesBetween(before, describeSet(live))
  deepEqual(
    changed.filter((line) => !line.startsWith('master pan')),
    [],
  )
}

test('an Undo takes back what came last, also of what is shared only since', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const glass = { className: 'PluginDevice', name: 'Glass' }
  const rack = (name: string) => ({
    track,
    device: 'Audio Effect Rack',
    chains: [{ name, devices: [glass] }],
  })
  const id = await ann.do.load(rack('A'))
  await settle(70)
  for (const [turn, work] of [
    () => ann.do.pickSound({ id, inner: '0.0', sound: 'gongs' }),
    () => ann.do.addChain({ id, chain: { name: 'B', devices: [glass] } }),
    () => ann.do.load(rack('C')),
    () => ann.do.set({ id: track, props: { frozen: true } }),
  ].entries()) {
    const before = describeSet(ann.live)
    await work()
    const worked = describeSet(ann.live)
    await clock.runAsync('700 ms')
    await ann.do.set({ id: 'song', props: { tempo: 90 } })
    await clock.runAsync('200 ms')
    await ben.do.set({ id: 'master', props: { pan: turn / 10 } })
    for (const wanted of [worked, before]) {
      await clock.finish(ann.session.undo.undoStep())
      await settle()
      assertTakenBack(ann, wanted)
    }
    assertSameSets(ann, ben)
  }
})

test('an Undo that comes at once takes back what is yet to be shared, also with an edit of others on top', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const other = ann.live.set.tree.order('tracks')[1]!
  const take = (name: string) => ann.computer.writeFile(`${name}.wav`, name, 0)
  const simpler = await ann.do.load({ track, device: 'Simpler' })
  await ann.do.dropSample({ id: simpler, path: take('kick') })
  const looper = await ann.do.load({ track, device: 'Looper' })
  const devices = [{ className: 'Reverb', name: 'Reverb' }]
  const rack = await ann.do.load({
    track: other,
    device: 'Audio Effect Rack',
    chains: [{ name: '', devices }],
  })
  await settle(70)
  for (const [turn, work] of [
    () => ann.do.dropSample({ id: simpler, path: take('snare') }),
    () => ann.do.addInner({ id: rack, at: '0.1', device: { className: 'Echo', name: 'Echo' } }),
    () => ann.do.recordLoop({ id: looper, audio: 'hum' }),
  ].entries()) {
    const before = describeSet(ann.live)
    await work()
    await ben.do.set({ id: 'master', props: { pan: (turn + 1) / 10 } })
    await clock.runAsync('300 ms')
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assertTakenBack(ann, before)
    assertSameSets(ann, ben)
  }
})

test('sounds that were picked one after another are taken back as quickly as one presses', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  const before = describeSet(ann.live)
  for (const sound of ['bells', 'gongs']) {
    await ann.do.pickSound({ id, sound })
    await clock.runAsync('8 s')
  }
  for (let presses = 0; presses < 2; presses++) {
    const { message } = await clock.finish(ann.session.undo.undoStep())
    equal(message, 'Undid: changed the sound of “Glass” on track “1-MIDI”.')
    // What Live has just taken back is yet to be shared.
    await ben.do.set({ id: 'master', props: { pan: 0 } })
    await clock.runAsync('60 ms')
  }
  await settle()
  deepEqual(differencesBetween(before, describeSet(ann.live)), [])
  assertSameSets(ann, ben)
})

test('sounds that were undone with their plug-in come back as quickly as one presses Redo', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  for (const sound of ['bells', 'gongs']) {
    await clock.runAsync('8 s')
    await ann.do.pickSound({ id, sound })
  }
  await settle()
  const before = describeSet(ann.live)
  // The plug-in goes before Live has told of the sound that it had at first.
  for (const pause of ['4 s', '300 ms', '20 s']) {
    await clock.finish(ann.session.undo.undoStep())
    await clock.runAsync(pause)
  }
  for (let presses = 0; presses < 3; presses++) {
    const { done, message } = await clock.finish(ann.session.undo.redoStep())
    ok(done, message)
    await clock.runAsync('900 ms')
  }
  await settle()
  deepEqual(differencesBetween(before, describeSet(ann.live)), [])
  assertSameSets(ann, ben)
})

test('two sounds can be compared by Undo and Redo, however quickly, also with an edit of others between', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  for (const sound of ['bells', 'gongs']) {
    await ann.do.pickSound({ id, sound })
    await settle()
  }
  for (const [turn, [step, sound]] of [
    ['undoStep', 'bells'] as const,
    ['redoStep', 'gongs'] as const,
    ['undoStep', 'bells'] as const,
  ].entries()) {
    const { done, message } = await clock.finish(ann.session.undo[step]())
    ok(done, message)
    await clock.runAsync('600 ms')
    ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes(sound))
    if (turn === 1) await ben.do.set({ id: 'master', props: { pan: 0.1 } })
    await clock.runAsync('600 ms')
  }
  await settle()
  assertSameSets(ann, ben)
})

for (const [where, place] of Object.entries<{ inner?: string }>({
  'a plug-in': {},
  'a plug-in inside a rack': { inner: '0.0' },
}))
  test(`whoever has clicked through presets of ${where} gets their own sound back by Undo`, async (t) => {
    const { ann, ben, clock, settle, track } = await duo(t)
    const chains = [{ name: '', devices: [{ className: 'PluginDevice', name: 'Glass' }] }]
    const id = await ann.do.load(
      place.inner
        ? { track, device: 'Audio Effect Rack', chains }
        : { track, device: 'Glass', plugin: true },
    )
    await settle(70)
    await ann.do.pickSound({ id, ...place, sound: 'her own' })
    await settle()
    const before = describeSet(ann.live)
    // The next one is picked just as Live saves the one before.
    for (const sound of ['bells', 'gongs']) {
      await ann.do.pickSound({ id, ...place, sound })
      await clock.runAsync('1.5 s')
    }
    await settle()
    for (let presses = 0; presses < 2; presses++) {
      const { done, message } = await clock.finish(ann.session.undo.undoStep())
      ok(done, message)
      await settle()
    }
    assertTakenBack(ann, before)
    assertSameSets(ann, ben)
  })

test('a preset that is undone at once goes with its sound, also with an edit of others on top', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  const before = describeSet(ann.live)
  await ann.do.hotSwap({ id, preset: { name: 'Lead', sound: 'bells' } })
  await ben.do.set({ id: 'master', props: { pan: 0.1 } })
  await clock.runAsync('700 ms')
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertTakenBack(ann, before)
  assertSameSets(ann, ben)
})

test('what Live has just taken back in a device is no edit when the change before that is taken back, too', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const devices = [{ className: 'PluginDevice', name: 'Glass' }]
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  const chains = [{ name: '', devices }]
  const rack = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(70)
  let pan = 0
  for (const change of [
    (sound: string) => ann.do.pickSound({ id, sound }),
    (sound: string) => ann.do.pickSound({ id: rack, inner: '0.0', sound }),
    (name: string) => ann.do.addChain({ id: rack, chain: { name, devices } }),
  ]) {
    const before = describeSet(ann.live)
    await change('bells')
    await settle()
    const first = describeSet(ann.live)
    // Live's own Undo can't reach what lies below this.
    await ben.do.set({ id: 'master', props: { pan: (pan += 0.1) } })
    await settle()
    await change('gongs')
    await settle()
    // What Live takes back meanwhile is shared only after the song.
    await ann.do.play({})
    for (let presses = 0; presses < 2; presses++) await clock.finish(ann.session.undo.undoStep())
    await ann.do.stop()
    await settle()
    assertTakenBack(ann, before)
    await clock.finish(ann.session.undo.redoStep())
    await settle()
    assertTakenBack(ann, first)
    assertSameSets(ann, ben)
    await clock.finish(ann.session.undo.undoStep())
    await settle()
  }
})

test('the Undo of what is new in a rack leaves its other plug-ins their sounds, also with an edit of others on top', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const devices = [{ className: 'PluginDevice', name: 'Glass' }]
  const chains = ['A', 'B'].map((name) => ({ name, devices }))
  const id = await ann.do.load({ track, device: 'Audio Effect Rack', chains })
  await settle(70)
  for (const inner of ['0.0', '1.0']) await ann.do.pickSound({ id, inner, sound: `bells ${inner}` })
  await settle()
  const before = describeSet(ann.live)
  for (const [i, add] of [
    () => ann.do.addChain({ id, chain: { name: 'C', devices } }),
    () => ann.do.addInner({ id, at: '0.1', device: devices[0]! }),
  ].entries()) {
    await add()
    await settle()
    await ben.do.set({ id: 'master', props: { pan: (i + 1) / 10 } })
    await settle()
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assertTakenBack(ann, before)
    assertSameSets(ann, ben)
  }
})

test("a sound that Undo can't reach while the song plays isn't lost as the one before is taken back", async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await ann.do.pickSound({ id, sound: 'bells' })
  await settle()
  await ann.do.play({})
  await ann.do.pickSound({ id, sound: 'gongs' })
  await clock.runAsync('5 s')
  await ben.do.set({ id: 'master', props: { pan: 0.1 } })
  await clock.runAsync('3 s')
  for (let presses = 0; presses < 2; presses++) await clock.finish(ann.session.undo.undoStep())
  await ann.do.stop()
  await settle()
  ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('gongs'))
  assertSameSets(ann, ben)
})

test('Max data that is drawn twice at once, and once taken back, ends alike everywhere', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.loadMax({ track, name: 'Shaper' })
  await settle(70)
  await ann.do.drawData({ id, data: '{"curve":[1]}' })
  await clock.runAsync(10)
  await ann.do.drawData({ id, data: '{"curve":[2]}' })
  await settle()
  await ann.do.undo()
  await settle(30)
  assertSameSets(ann, ben)
  equal(Buffer.from(ben.live.set.get(id).inside!.blob!).toString(), '{"curve":[1]}')
})

test("Max data that is drawn while Live refuses a collaborator's is shared", async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const id = await ann.do.loadMax({ track, name: 'Shaper' })
  await settle(70)
  void ben.do.hang({ ms: 3000 })
  await ben.do.refuse({ kind: 'blobset' })
  await ann.do.drawData({ id, data: '{"curve":[1,2]}' })
  await clock.runAsync('1 s')
  await ben.do.drawData({ id, data: '{"curve":[3]}' })
  await settle(30)
  assertSameSets(ann, ben)
  equal(Buffer.from(ann.live.set.get(id).inside!.blob!).toString(), '{"curve":[3]}')
})

test('devices that one Live lost with their former track are made again with all they held', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const former = await ann.do.addTracks({})
  const looper = await ann.do.load({ track: former, device: 'Looper' })
  const shaper = await ann.do.loadMax({ track: former, name: 'Shaper' })
  const plugin = await ann.do.load({ track: former, device: 'Glass', plugin: true })
  await ann.do.recordLoop({ id: looper, audio: 'a take' })
  await ann.do.drawData({ id: shaper, data: '{"curve":[1]}' })
  await ann.do.pickSound({ id: plugin, sound: 'bells' })
  await settle(70)
  const held = () => [looper, shaper, plugin].map((id) => ({ ...ben.live.set.get(id).inside }))
  const before = held()
  void ann.do.hang({ ms: 1500 })
  for (const id of [looper, shaper, plugin])
    await ben.do.move({ id, track: ben.session.sync.ids.toLive(track) })
  await clock.runAsync(500)
  await ann.do.erase({ id: former })
  await settle(30)
  assertSameSets(ann, ben)
  deepEqual(held(), before)
})

test('a plug-in that was paused for rewriting its sound takes and gives sounds again', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle()
  await ben.do.habit({ name: 'soundRewrites', setting: true })
  await ann.do.pickSound({ id, sound: 'bells' })
  // Were nobody at work in this Live, it would be plain whose doing that is.
  const values = Array.from({ length: 900 }, (_, step) => step / 900)
  const pan = { id: ben.session.sync.ids.toLive(track), key: 'pan', values }
  await clock.finish(ben.live.do.drag(pan))
  await settle(60)
  ok(codes(ben).includes('plugin_state'))
  await ben.do.habit({ name: 'soundRewrites', setting: false })
  await ann.do.pickSound({ id, sound: 'gongs' })
  await settle()
  assertSameSets(ann, ben)
  await ben.do.openWindow({ id })
  await ben.do.pickSound({ id, sound: 'chimes' })
  await clock.runAsync('5 min')
  ok(Buffer.from(ann.live.set.get(id).inside!.sound!).includes('chimes'))
})

test('a Looper that Undo took away comes back with what was recorded in it', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Looper' })
  await settle()
  await ann.do.recordLoop({ id, audio: 'riff' })
  await settle()
  const { undo } = ann.session
  for (const press of ['undoStep', 'undoStep', 'redoStep', 'redoStep'] as const) {
    await clock.finish(undo[press]())
    await settle()
  }
  for (const { live } of [ann, ben]) {
    const looper = [...live.set.tree.all()].find(({ props }) => props.name === 'Looper')
    ok(Buffer.from(looper?.inside?.loop ?? '').includes('riff'))
  }
})

test("an instrument that an older Live can't load makes way for a new one there, and comes back with Undo", async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t, { ben: { liveVersion: '12.0.5' } })
  await ann.do.load({ track, device: 'Drum Sampler' })
  await settle()
  const shown = () => ann.live.set.tree.children(track, 'device').map(({ props }) => props.name)
  const there = ben.session.sync.ids.toLive(track)
  await ben.do.load({ track: there, device: 'Operator', kind: 'instrument' })
  await settle()
  deepEqual(shown(), ['Operator'])
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  deepEqual(shown(), ['Drum Sampler'])
})

test("a clip whose groove an older Live can't load follows everything else there, without a groove", async (t) => {
  const { ann, ben, settle, track } = await duo(t, { ben: { liveVersion: '12.0.5' } })
  const props = { view: 'arrangement', start: 0, length: 4 }
  const clip = await ann.do.addClips({ track, props, notes: [] })
  await settle()
  const { ids } = ben.session.sync
  const old = await ben.do.add({ type: 'groove', props: { name: 'Old Swing' } })
  await ben.do.set({ id: ids.toLive(clip), props: { grooveId: old } })
  await settle()
  const groove = await ann.do.add({ type: 'groove', props: { name: 'New Swing' } })
  await ann.do.set({ id: clip, props: { grooveId: groove } })
  await settle()
  await ann.do.rename({ id: clip, name: 'Beat' })
  await settle()
  const [hers, his] = [ann.live.set.get(clip).props, ben.live.set.get(ids.toLive(clip)).props]
  deepEqual([hers.groove, his.name, his.groove], ['New Swing', 'Beat', null])
})

test('a groove arrives as its file', async (t) => {
  const { ann, ben, settle } = await duo(t)
  await ann.do.add({ type: 'groove', props: { name: 'My Swing' } })
  await settle()
  assertSameSets(ann, ben)
  ok(JSON.stringify(commands(ben, 'create').at(-1)).includes('My Swing.agr'))
})

for (const kind of ['data', 'sound']) {
  test(`a collaborator's ${kind} that waited for a change here goes in when that is taken back`, async (t) => {
    const { ann, ben, clock, settle, track } = await duo(t)
    const id = await (kind === 'data'
      ? ann.do.loadMax({ track, name: 'Shaper' })
      : ann.do.load({ track, device: 'Glass', plugin: true }))
    const give = (who: typeof ann, text: string) =>
      kind === 'data' ? who.do.drawData({ id, data: text }) : who.do.pickSound({ id, sound: text })
    await settle(70)
    await give(ann, '[1]')
    await settle(70)
    ben.computer.network.freeze()
    await give(ann, '[2]')
    await clock.runAsync('5 s')
    await give(ben, '')
    ben.computer.network.restore()
    await clock.runAsync(200)
    await give(ben, '[1]')
    await settle(70)
    assertSameSets(ann, ben)
  })
}

for (const [knob, name] of ['on switch', 'first knob'].entries()) {
  test(`a patch that is undone right after a fader is undone for everybody, with the plug-in's ${name} automated`, async (t) => {
    const { ann, ben, settle, clock, track } = await duo(t)
    const id = await ann.do.load({ track, device: 'Glass', plugin: true })
    await ann.do.turnKnob({ id, knob: 7, value: 0.25, configure: true })
    await settle(70)
    const points: [number, number][] = [0, 64].map((beat) => [beat, 1])
    await ann.do.draw({ id: track, target: `${id}:${knob}`, points })
    await ann.do.pickSound({ id, sound: 'bells' })
    await settle()
    await ann.do.set({ id: track, props: { volume: 0.3 } })
    await settle()
    for (let steps = 0; steps < 2; steps++)
      equal((await clock.finish(ann.session.undo.undoStep())).done, true)
    await settle()
    ok(!Buffer.from(ben.live.set.get(id).inside!.sound!).includes('bells'))
    assertSameSets(ann, ben)
  })
}
