import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { NO_CHAIN, pause, textOf } from '@vantoro/core'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { PLUGINS, codes, duo, settersOf } from './contents.testing.ts'

/** Each chain's device, with a mark when it is muted. */
function chains({ live }: Musician, id: string): string[] {
  const { props, inside } = live.set.get(id)
  return inside!.chains!.map(
    ({ devices }, place) => devices[0]!.name + (props[`c:${place}:mute`] ? ' muted' : ''),
  )
}

const mute = (who: Musician, id: string, place: number, on = true) =>
  who.do.set({ id, props: { [`c:${place}:mute`]: on } })
const eraseFirst = (who: Musician, id: string) => who.do.eraseChain({ id, chain: '0' })

/** A rack with a reverb, a muted plug-in, a delay and a compressor beside each other. */
async function rackOfFour(t: TestContext, benPlugins = PLUGINS) {
  const group = await duo(t, { ben: { plugins: benPlugins, habits: { exportFaults: true } } })
  const { ann, ben, settle, track } = group
  for (const { computer } of [ann, ben]) computer.network.latency = [40, 60]
  const devices = ['Reverb', 'Glass', 'Delay', 'Compressor'].map((name) => ({
    className: { Glass: 'PluginDevice', Compressor: 'Compressor2' }[name] ?? name,
    name,
  }))
  const id = await ann.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: devices.map((device) => ({ name: device.name, devices: [device] })),
  })
  await mute(ann, id, 1)
  await settle(70)
  return { ...group, id }
}

type Exported = ReturnType<Musician['session']['bridge']['exportDevice']>

/** Live's next export of a device is `work`, which calls `save` for the file. */
function atNextExport(
  { session: { bridge } }: Musician,
  work: (save: () => Exported) => Exported,
): void {
  const save = bridge.exportDevice.bind(bridge)
  bridge.exportDevice = (...device) => {
    bridge.exportDevice = save
    return work(() => save(...device))
  }
}

test('nobody hears another chain muted while a collaborator deletes the one before', async (t) => {
  const { ann, ben, clock, id } = await rackOfFour(t)
  await eraseFirst(ann, id)
  const heard = new Set<string>()
  for (let looks = 0; looks < 100; looks++) {
    await clock.runAsync(50)
    heard.add(chains(ben, id).join())
  }
  deepEqual([...heard], ['Reverb,Glass muted,Delay,Compressor', 'Glass muted,Delay,Compressor'])
})

for (const ms of [0, 900, 1600, 4000]) {
  test(`a chain that is muted ${ms} ms after another one was deleted is muted for everybody`, async (t) => {
    const { ann, ben, clock, settle, id } = await rackOfFour(t)
    await eraseFirst(ann, id)
    await clock.runAsync(ms)
    await mute(ben, id, chains(ben, id).indexOf('Delay'))
    await settle(70)
    deepEqual(chains(ann, id), ['Glass muted', 'Delay muted', 'Compressor'])
    assertSameSets(ann, ben)
  })
}

test("a new chain isn't muted in place of the deleted one that a collaborator muted before hearing of it", async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  ben.computer.network.latency = [400, 400]
  const shares = settersOf(ann, 'preset')
  await ann.do.eraseChain({ id, chain: '3' })
  const devices = [{ className: 'Echo', name: 'Echo' }]
  await ann.do.addChain({ id, chain: { name: 'Echo', devices } })
  await clock.until(() => shares.length > 0)
  await mute(ben, id, 3)
  await settle(70)
  deepEqual(chains(ann, id), ['Reverb', 'Glass muted', 'Delay', 'Echo'])
  assertSameSets(ann, ben)
})

test("a chain's new name stays when a collaborator deletes the one before without knowing it", async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  ann.computer.network.latency = [1000, 1000]
  await eraseFirst(ann, id)
  await clock.runAsync(1500)
  await ben.do.set({ id, props: { 'c:2:name': 'Space' } })
  await settle(70)
  equal(ann.live.set.get(id).props['c:1:name'], 'Space')
  assertSameSets(ann, ben)
})

test('a chain that was deleted and came back at once is muted for everybody', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await eraseFirst(ben, id)
  await clock.runAsync(50)
  ben.live.set.takeBack('undo')
  await clock.runAsync('1 s')
  await mute(ann, id, 0)
  await settle(70)
  deepEqual(chains(ben, id), ['Reverb muted', 'Glass muted', 'Delay', 'Compressor'])
  assertSameSets(ann, ben)
})

test('a chain that is gone for a moment while Live saves the rack stays for everybody', async (t) => {
  const { ann, ben, settle, id } = await rackOfFour(t)
  atNextExport(ann, async (save) => {
    void eraseFirst(ann, id)
    const file = await save()
    ann.live.set.takeBack('undo')
    return file
  })
  await ann.do.moveChain({ id, chain: '3', to: 2 })
  await settle(70)
  deepEqual(chains(ben, id), ['Reverb', 'Glass muted', 'Compressor', 'Delay'])
  assertSameSets(ann, ben)
})

for (const undoes of [false, true]) {
  test(`a chain that is deleted while the rack is being shared keeps its name until that is shared too${undoes ? ', also when what is shared was undone' : ''}`, async (t) => {
    const { ann, ben, clock, id } = await rackOfFour(t)
    const shares = settersOf(ben, 'preset')
    atNextExport(ann, async (save) => {
      const file = await save()
      if (undoes) ann.live.set.takeBack('undo')
      await pause(clock, 500)
      void ann.do.eraseChain({ id, chain: '3' })
      return file
    })
    await ann.do.addInner({ id, at: '0.1', device: { className: 'Echo', name: 'Echo' } })
    const name = () => ben.session.client.doc.get(id)!.props['c:3:name']
    await clock.until(() => shares.length === 1)
    equal(name(), 'Compressor')
    await clock.until(() => shares.length === 2)
    equal(name(), NO_CHAIN)
  })
}

test('a chain that is deleted while the rack is being shared, just before the app is killed, is gone for everybody', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  const shares = settersOf(ben, 'preset')
  atNextExport(ann, async (save) => {
    const file = await save()
    void eraseFirst(ann, id)
    return file
  })
  await eraseFirst(ann, id)
  await clock.until(() => shares.length === 1)
  await clock.finish(ann.kill())
  await clock.finish(ann.join())
  await settle(70)
  deepEqual(chains(ben, id), ['Delay', 'Compressor'])
  assertSameSets(ann, ben)
})

test('a chain that is moved back while the rack is being shared keeps its mute', async (t) => {
  const { ann, ben, settle, id } = await rackOfFour(t)
  atNextExport(ann, async (save) => {
    const file = await save()
    void ann.do.moveChain({ id, chain: '0', to: 1 })
    return file
  })
  await ann.do.moveChain({ id, chain: '1', to: 0 })
  await settle(70)
  deepEqual(chains(ben, id), ['Reverb', 'Glass muted', 'Delay', 'Compressor'])
  assertSameSets(ann, ben)
})

test("a chain that is moved just as a collaborator's chains are loaded changes no mute, and its person is told", async (t) => {
  const { ann, ben, settle, id } = await rackOfFour(t)
  const { bridge } = ben.session
  const apply = bridge.apply.bind(bridge)
  bridge.apply = async (commands) => {
    if (commands.some((command) => 'preset' in command))
      await ben.do.moveChain({ id, chain: '1', to: 2 })
    return apply(commands)
  }
  await ann.do.moveChain({ id, chain: '3', to: 0 })
  await settle(70)
  deepEqual(chains(ben, id), ['Compressor', 'Reverb', 'Glass muted', 'Delay'])
  const told = ben.live.record.map(({ said }) => JSON.stringify(said) ?? '')
  equal(told.filter((text) => text.includes('just before you')).length, 1)
  assertSameSets(ann, ben)
})

test("a new chain isn't muted in place of the deleted one that a collaborator muted as the new one was loaded", async (t) => {
  const { ann, ben, settle, id } = await rackOfFour(t)
  const { bridge } = ben.session
  const apply = bridge.apply.bind(bridge)
  bridge.apply = async (commands) => {
    if (commands.some((command) => 'preset' in command)) await mute(ben, id, 3)
    return apply(commands)
  }
  await ann.do.eraseChain({ id, chain: '3' })
  const devices = [{ className: 'Echo', name: 'Echo' }]
  await ann.do.addChain({ id, chain: { name: 'Echo', devices } })
  await settle(70)
  deepEqual(chains(ann, id), ['Reverb', 'Glass muted', 'Delay', 'Echo'])
  assertSameSets(ann, ben)
})

test("a chain that is muted before a collaborator's second change of the rack is loaded stays muted", async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  const inFirst = () => ben.live.set.get(id).inside!.chains![0]!.devices.length
  await ann.do.addInner({ id, at: '0.1', device: { className: 'Reverb', name: 'Reverb' } })
  await clock.until(() => inFirst() === 2)
  const { bridge } = ben.session
  const apply = bridge.apply.bind(bridge)
  bridge.apply = async (commands) => {
    if (commands.some((command) => 'preset' in command)) {
      await mute(ben, id, 0)
      await pause(clock, 100)
    }
    return apply(commands)
  }
  await ann.do.moveChain({ id, chain: '1', to: 0 })
  await settle(70)
  deepEqual(chains(ann, id), ['Glass muted', 'Reverb muted', 'Delay', 'Compressor'])
  assertSameSets(ann, ben)
})

test('what a Live is yet to take of a chain stays when its person rearranges the rack', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await clock.finish(ben.leave())
  await mute(ann, id, 2)
  await settle()
  await clock.finish(ben.join())
  await eraseFirst(ben, id)
  await settle(70)
  deepEqual(chains(ann, id), ['Glass muted', 'Delay muted', 'Compressor'])
  assertSameSets(ann, ben)
})

test('chains that are moved before one leaves, and again at home, keep what is said of them', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await ben.do.moveChain({ id, chain: '0', to: 3 })
  await clock.runAsync(500)
  await clock.finish(ben.leave())
  await ben.do.moveChain({ id, chain: '2', to: 0 })
  await clock.finish(ben.join())
  await settle(70)
  deepEqual(chains(ann, id), ['Compressor', 'Glass muted', 'Delay', 'Reverb'])
  assertSameSets(ann, ben)
})

for (const isOwner of [true, false]) {
  test(`a mute from offline finds its chain, whichever side ${isOwner ? 'moved' : 'kept'} the chains`, async (t) => {
    const { ann, ben, clock, settle, id } = await rackOfFour(t)
    const [mover, other] = isOwner ? [ann, ben] : [ben, ann]
    ann.computer.network.cut()
    await clock.runAsync('20 s')
    await mute(other, id, 2)
    await mover.do.moveChain({ id, chain: '3', to: 0 })
    await clock.runAsync('3 min')
    ann.computer.network.restore()
    await settle(70)
    deepEqual(chains(ben, id), ['Compressor', 'Reverb', 'Glass muted', 'Delay muted'])
    assertSameSets(ann, ben)
  })
}

test('undo of a mute means the same chain after a collaborator moved it', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await mute(ann, id, 1, false)
  await settle()
  await eraseFirst(ben, id)
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  deepEqual(
    [ann, ben].map((who) => chains(who, id)[0]),
    ['Glass muted', 'Glass muted'],
  )
})

test('undo of a name means the same chain when a collaborator moved it before hearing of the name', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  const shares = settersOf(ben, 'preset')
  ann.computer.network.latency = [400, 400]
  await ben.do.moveChain({ id, chain: '1', to: 2 })
  await clock.until(() => shares.length > 0)
  await ann.do.set({ id, props: { 'c:1:name': 'Bells' } })
  await settle(70)
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  const { props } = ann.live.set.get(id)
  deepEqual([props['c:1:name'], props['c:2:name']], ['Delay', 'Glass'])
  assertSameSets(ann, ben)
})

test('undo of a replaced chain brings its name back although a collaborator has renamed the new one', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await ben.do.eraseChain({ id, chain: '3' })
  const devices = [{ className: 'Echo', name: 'Echo' }]
  await ben.do.addChain({ id, chain: { name: 'Echo', devices } })
  await settle()
  await ann.do.set({ id, props: { 'c:3:name': 'Space' } })
  await settle()
  await clock.finish(ben.session.undo.undoStep())
  await settle(70)
  deepEqual(
    [chains(ann, id)[3], ann.live.set.get(id).props['c:3:name']],
    ['Compressor', 'Compressor'],
  )
  assertSameSets(ann, ben)
})

test("chains that can't be shared are still heard as the others mute them", async (t) => {
  const { ann, ben, settle, id } = await rackOfFour(t, [])
  await eraseFirst(ben, id)
  await settle(70)
  deepEqual(chains(ann, id), ['Reverb', 'Glass muted', 'Delay', 'Compressor'])
  await mute(ann, id, 3)
  await mute(ben, id, 1)
  await settle()
  deepEqual(chains(ann, id), ['Reverb', 'Glass muted', 'Delay muted', 'Compressor muted'])
  deepEqual(chains(ben, id), ['Glass muted', 'Delay muted', 'Compressor muted'])
})

/** Draws the delay's time, and the volume of the chain beside it. */
async function automate(who: Musician, id: string, ...points: [number, number][]): Promise<void> {
  const { parent, props } = who.live.set.get(id)
  const [glass, delay] = ['Glass', 'Delay'].map((name) =>
    chains(who, id).findIndex((chain) => chain.startsWith(name)),
  )
  const layout = textOf(props._nsig)
  for (const target of [`n:${layout}:${delay}.0:Delay:3`, `c:${layout}:${glass}:volume`])
    await who.do.draw({ id: parent!, target: `${id}:${target}`, points })
}

function assertThreePoints({ live }: Musician, id: string): void {
  const lanes = live.set.tree
    .lanesOf(live.set.get(id).parent!)
    .filter(({ target }) => target.startsWith(id))
  deepEqual(
    lanes.map(({ points }) => points.filter(([time = 0]) => time >= 0).length),
    [3, 3],
  )
}

for (const ms of [20, 400, 1500]) {
  test(`automation in a rack that is redrawn ${ms} ms after the rack was rearranged is kept`, async (t) => {
    const { ann, ben, clock, settle, id } = await rackOfFour(t)
    await automate(ann, id, [0, 0.1], [8, 0.9])
    await settle(20)
    await eraseFirst(ann, id)
    await clock.runAsync(ms)
    await automate(ben, id, [0, 0.1], [4, 0.3], [8, 0.9])
    await settle(70)
    assertSameSets(ann, ben)
    assertThreePoints(ann, id)
  })
}

for (const isAway of [true, false]) {
  test(`automation in a rack outlasts the return of who left ${isAway ? 'before' : 'just after'} a collaborator rearranged it`, async (t) => {
    const { ann, ben, clock, settle, id } = await rackOfFour(t)
    await automate(ann, id, [0, 0.1], [8, 0.9])
    await settle(20)
    if (isAway) await clock.finish(ben.leave())
    await eraseFirst(ann, id)
    await clock.runAsync(300)
    if (!isAway) await clock.finish(ben.leave())
    await automate(ben, id, [0, 0.1], [4, 0.3], [8, 0.9])
    await clock.runAsync('20 s')
    await clock.finish(ben.join())
    await settle(70)
    assertSameSets(ann, ben)
    assertThreePoints(ann, id)
  })
}

test("a rack's automation stands when Live crashes just after something was added to the rack", async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await automate(ann, id, [0, 0.1], [4, 0.3], [8, 0.9])
  await settle(20)
  await ann.do.save({ path: ann.computer.writeFile('Song Project/Song.als', '') })
  await clock.runAsync('5 s')
  const devices = [{ className: 'Echo', name: 'Echo' }]
  await ann.do.addChain({ id, chain: { name: 'Echo', devices } })
  await clock.runAsync(800)
  await clock.finish(ann.restartLive())
  await settle(70)
  assertSameSets(ann, ben)
  assertThreePoints(ben, id)
})

test("what is recorded of a knob in a rack stays when a collaborator's change of the rack is loaded meanwhile", async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  const { tree } = ann.live.set
  const beats = (): number[] => {
    const lane = tree
      .lanesOf(tree.get(id)!.parent!)
      .find(({ target }) => target.endsWith('Delay:3'))
    return (lane?.points ?? []).map(([beat]) => beat!).filter((beat) => beat >= 0)
  }
  await eraseFirst(ben, id)
  for (let beat = 0; beat < 60; beat++) {
    await automate(ann, id, ...[...beats(), beat].map((one): [number, number] => [one, 0.5]))
    await clock.runAsync(100)
  }
  await settle(70)
  assertSameSets(ann, ben)
  equal(chains(ann, id).length, 3)
  // Only what is drawn at the very moment of the load may be missing.
  ok(beats().includes(0) && beats().length > 50, beats().join())
})

test('automation that is drawn in a rack reaches everyone while somebody takes out again what they had tried there', async (t) => {
  const { ann, ben, clock, settle, id, track } = await rackOfFour(t)
  const draw = (chain: number) => {
    const target = `${id}:c:${textOf(ann.live.set.get(id).props._nsig)}:${chain}:pan`
    return ann.do.draw({ id: track, target, points: [[0, 0.2]] })
  }
  await draw(1)
  for (const at of ['0.1', '0.2']) {
    await settle(30)
    await ben.do.addInner({ id, at, device: { className: 'Delay', name: 'Delay' } })
  }
  for (const at of ['0.2', '0.1']) {
    await settle(30)
    await ben.do.eraseInner({ id, at })
  }
  await clock.runAsync(1100)
  await draw(0)
  await settle(70)
  for (const { live } of [ann, ben]) {
    const targets = live.set.tree.allLanes().map(({ target }) => target)
    for (const chain of [0, 1]) ok(targets.some((target) => target.endsWith(`:${chain}:pan`)))
  }
})

test('a sound that is picked in a rack reaches everyone although somebody deleted a chain of it and took that back', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await eraseFirst(ann, id)
  await clock.runAsync(600)
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  await ben.do.pickSound({ id, inner: '1.0', sound: 'bells' })
  await settle(70)
  assertSameSets(ann, ben)
  ok(Buffer.from(ann.live.set.get(id).inside!.chains![1]!.devices[0]!.sound!).includes('bells'))
})

test('a sound that is picked in a rack just after somebody added to it stays when that is undone', async (t) => {
  const { ann, ben, clock, settle, id } = await rackOfFour(t)
  await ann.do.addInner({ id, at: '0.1', device: { className: 'Echo', name: 'Echo' } })
  await clock.runAsync('1 s')
  await ben.do.pickSound({ id, inner: '1.0', sound: 'bells' })
  await settle(8)
  ok((await clock.finish(ann.session.undo.undoStep())).done)
  await settle(70)
  assertSameSets(ann, ben)
  ok(Buffer.from(ann.live.set.get(id).inside!.chains![1]!.devices[0]!.sound!).includes('bells'))
})

for (const isAlone of [true, false]) {
  test(`Undo right after a chain was deleted brings it back with the automation of all, ${isAlone ? 'alone' : 'beside a collaborator'}`, async (t) => {
    const { ann, ben, clock, settle, id, track } = await rackOfFour(t)
    const before = chains(ann, id)
    const layout = textOf(ann.live.set.get(id).props._nsig)
    const targets = [1, 2].map((chain) => `${id}:c:${layout}:${chain}:pan`)
    for (const [beat, target] of targets.entries())
      await ann.do.draw({ id: track, target, points: [[beat, 0.5]] })
    await settle(20)
    await eraseFirst(ann, id)
    // Live's own Undo would take this back first.
    if (!isAlone) await ben.do.set({ id: 'master', props: { pan: 0.5 } })
    await clock.runAsync(600)
    const { message } = await clock.finish(ann.session.undo.undoStep())
    await settle()
    const inside = 'changed what is inside “Audio Effect Rack” on track “1-MIDI”'
    equal(message, `Undid: ${isAlone ? 'Delete Chain' : inside}.`)
    deepEqual(chains(ann, id), before)
    const lanes = () =>
      ann.live.set.tree.lanesOf(track).flatMap(({ points, target }) => (points[1] ? target : []))
    deepEqual(lanes().sort(), targets)
    assertSameSets(ann, ben)

    // What the session never had can't be done again without Live's own Redo.
    await ben.do.set({ id: 'master', props: { pan: 0.25 } })
    await clock.runAsync(300)
    equal((await clock.finish(ann.session.undo.redoStep())).done, !isAlone)
    await settle()
    deepEqual([chains(ann, id).length, lanes().length], [isAlone ? 4 : 3, 2])
    assertSameSets(ann, ben)
  })
}

/** What the musician automates in the rack, by its chains' names. */
function automated({ live, session }: Musician, docId: string): string[] {
  const id = session.sync.ids.toLive(docId)
  const { props } = live.set.get(id)
  const lanes = [...live.set.tree.allLanes()].filter(({ points }) => points.length > 1)
  return lanes
    .map(({ target }) => target.split(':'))
    .map(([, , , path = '', ...knob]) =>
      [textOf(props[`c:${path.split('.')[0]}:name`]), ...knob].join(' '),
    )
    .sort()
}

test('Undo of a rearranged rack leaves what a collaborator has automated in it since', async (t) => {
  const { ann, ben, clock, settle, id, track } = await rackOfFour(t)
  await eraseFirst(ann, id)
  await settle(5)
  const layout = textOf(ben.live.set.get(id).props._nsig)
  for (const target of [`n:${layout}:1.0:Delay:3`, `c:${layout}:0:pan`]) {
    const owner = ben.session.sync.ids.toLive(track)
    await ben.do.draw({ id: owner, target: `${id}:${target}`, points: [[4, 0.5]] })
  }
  await settle(5)
  for (const step of ['undoStep', 'redoStep'] as const) {
    ok((await clock.finish(ann.session.undo[step]())).done)
    await settle(20)
    for (const one of [ann, ben]) deepEqual(automated(one, id), ['Delay Delay 3', 'Glass pan'])
    assertSameSets(ann, ben)
  }
})

for (const seconds of [1, 6]) {
  test(`what is automated in a rack ${seconds} s after a collaborator changed it stays so, though Live is yet to load that`, async (t) => {
    const { ann, ben, clock, settle, track } = await duo(t)
    const simpler = (name: string, bytes: number) => {
      const path = ann.computer.writeFile(`${name}.wav`, Buffer.alloc(bytes, name))
      return { name, devices: [{ className: 'OriginalSimpler', name, path }] }
    }
    const layers = [simpler('Low', 2000), simpler('High', 2000)]
    const id = await ann.do.load({ track, device: 'Instrument Rack', chains: layers })
    await settle(70)
    ben.computer.network.bytesPerSecond = 400_000
    await ann.do.moveChain({ id, chain: '1', to: 0 })
    await ann.do.addChain({ id, chain: simpler('Mid', 4_000_000) })
    await clock.runAsync(seconds * 1000)
    const docId = ann.session.sync.ids.toDoc(id)
    const theirs = ben.session.sync.ids.toLive(docId)
    const rack = ben.live.set.get(theirs)
    deepEqual(
      rack.inside!.chains!.map(({ name }) => name),
      ['Low', 'High'],
    )
    const layout = textOf(rack.props._nsig)
    const owner = ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(track))
    for (const target of [`n:${layout}:1.0:OriginalSimpler:7`, `c:${layout}:0:volume`])
      await ben.do.draw({ id: owner, target: `${theirs}:${target}`, points: [[4, 0.5]] })
    await settle(120)
    for (const one of [ann, ben])
      deepEqual(automated(one, docId), ['High OriginalSimpler 7', 'Low volume'])
  })
}

function panOf(who: Musician, id: string, chain: string): string {
  const { props } = who.live.set.get(id)
  const place = Object.keys(props).find((key) => /^c:\d+:name$/.test(key) && props[key] === chain)!
  return `${id}:c:${textOf(props._nsig)}:${place.split(':')[1]}:pan`
}

const drawPan = (who: Musician, id: string, track: string, chain: string, beat: number) =>
  who.do.draw({ id: track, target: panOf(who, id, chain), points: [[beat, 0.5]] })

test('new automation in a rack that a collaborator has just changed can be undone and redone', async (t) => {
  const { ann, ben, clock, settle, id, track } = await rackOfFour(t)
  await eraseFirst(ben, id)
  await clock.runAsync('5 s')
  await drawPan(ann, id, track, 'Delay', 4)
  await clock.runAsync('4 s')
  for (const [step, left] of [
    ['undoStep', []],
    ['redoStep', ['Delay pan']],
  ] as const) {
    const { done, live } = await clock.finish(ann.session.undo[step]())
    deepEqual([done, live], [true, true])
    await settle(10)
    for (const one of [ann, ben]) deepEqual(automated(one, id), left)
  }
})

test('automation in a rack is undone and redone also after a collaborator changed the rack', async (t) => {
  const { ann, ben, clock, settle, id, track } = await rackOfFour(t)
  await drawPan(ann, id, track, 'Reverb', 8)
  await settle(5)
  await drawPan(ann, id, track, 'Delay', 4)
  await settle(5)
  await eraseFirst(ben, id)
  await settle(20)
  for (const [step, left] of [
    ['undoStep', []],
    ['redoStep', ['Delay pan']],
  ] as const) {
    ok((await clock.finish(ann.session.undo[step]())).done)
    await settle(10)
    for (const one of [ann, ben]) deepEqual(automated(one, id), left)
  }
  await ann.do.draw({ id: track, target: panOf(ann, id, 'Delay'), points: [] })
  await settle(20)
  await eraseFirst(ben, id)
  await settle(20)
  // Nothing tells where that had been.
  match(
    (await clock.finish(ann.session.undo.undoStep())).message,
    /changed since, by somebody else/,
  )
})

test('automation stays with its chain as two people change the rack in turn, and goes with it', async (t) => {
  const { ann, ben, clock, settle, id, track } = await rackOfFour(t)
  for (const chain of ['Delay', 'Compressor']) await drawPan(ann, id, track, chain, 4)
  await settle(5)
  const echo = { className: 'Echo', name: 'Echo' }
  for (const work of [
    () => ann.do.addChain({ id, chain: { name: 'Echo', devices: [echo] } }),
    () => ben.do.addInner({ id, at: '0.1', device: echo }),
    () => ann.do.eraseChain({ id, chain: '3' }),
    () => eraseFirst(ben, id),
  ]) {
    await work()
    await clock.runAsync('5 s')
  }
  await settle(20)
  for (const one of [ann, ben]) deepEqual([automated(one, id), codes(one)], [['Delay pan'], []])
  assertSameSets(ann, ben)
})

test('automation of a pad follows it among others like it, and after it was deleted and came back at once', async (t) => {
  const { ann, ben, clock, settle, track } = await duo(t)
  const pad = (name: string) => {
    const path = ann.computer.writeFile(`${name}.wav`, name)
    return { name, devices: [{ className: 'OriginalSimpler', name, path }] }
  }
  const pads = ['Kick', 'Snare', 'Hat'].map(pad)
  const id = await ann.do.load({ track, device: 'Drum Rack', chains: pads })
  await settle(70)
  const [rack, owner] = [id, track].map((one) =>
    ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(one)),
  ) as [string, string]
  await drawPan(ann, id, track, 'Hat', 4)
  await settle(20)
  await ben.do.moveChain({ id: rack, chain: '2', to: 0 })
  await settle(20)
  await eraseFirst(ann, id)
  await clock.runAsync(500)
  await clock.finish(ann.session.undo.undoStep())
  await settle(20)
  await drawPan(ben, rack, owner, 'Hat', 8)
  await settle(20)
  for (const one of [ann, ben]) {
    deepEqual(automated(one, ann.session.sync.ids.toDoc(id)), ['Hat pan'])
    ok([...one.live.set.tree.allLanes()].some(({ points }) => points.at(-1)![0] === 8))
  }
  assertSameSets(ann, ben)
})
