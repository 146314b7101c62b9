import { deepEqual, equal, notEqual, ok } from 'node:assert/strict'
import { once } from 'node:events'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { WebSocket } from 'ws'
import type { JsonObject } from '@vantoro/core'
import { becomes, eventually, studioFor } from './studio.ts'

async function duo(t: TestContext) {
  const studio = studioFor(t)
  const sample = join(studio.folder, 'Kick [1].wav')
  writeFileSync(sample, 'boom')
  const ann = await studio.enter('Ann', (fl) => {
    const [kick, lead] = [fl.addChannel('Kick'), fl.addChannel('Lead', 'Nova', 2)]
    fl.set(`ch.${kick}.sample`, [sample, ''])
    fl.set(`nt.1.${lead}`, [[0, 60]])
    fl.set('cl.0.t1', [[0, kick, 96]])
    fl.set('mx.1.fx0', 'Echo')
    fl.set('mx.1.fx0p3', 0.25)
  })
  const ben = await studio.enter('Ben', (fl) => {
    fl.addChannel('Old', 'Other', 2)
    fl.set(`nt.2.${fl.addChannel('Kick')}`, [[5, 36]])
    fl.set('cl.0.t2', [[0, 2, 96]])
  })
  const [kick, lead] = ben.fl.project.rack
  await eventually(() => ok(ben.fl.get(`ch.${kick}.sample`)))
  await studio.settle()
  return {
    studio,
    ann,
    ben,
    kick: kick!,
    lead: lead!,
    sampleAtBen: () => (ben.fl.get(`ch.${kick}.sample`) as string[])[0]!,
  }
}

test("the guest's project becomes the host's, and rack edits cross without an echo", async (t) => {
  const { studio, ann, ben, kick, lead, sampleAtBen } = await duo(t)
  deepEqual(ben.fl.channels(), ['Kick', 'Lead'])
  deepEqual(
    [`nt.1.${lead}`, 'cl.0.t1', 'mx.1.fx0p3', `nt.2.${kick}`, 'cl.0.t2'].map((key) =>
      ben.fl.get(key),
    ),
    [[[0, 60]], [[0, kick, 96]], 0.25, [], []],
  )
  deepEqual(
    [basename(sampleAtBen()), readFileSync(sampleAtBen(), 'utf8')],
    ['Kick _1_.wav', 'boom'],
  )

  const { seq } = ann.session.client
  const { writes } = ben.fl
  ben.fl.moveChannel(ben.fl.addChannel('Hat'), 0)
  ben.fl.deleteChannel(kick)
  await studio.settle()
  deepEqual(
    [ann.fl.channels(), ann.session.client.seq - seq, ben.fl.writes],
    [['Hat', 'Lead'], 3, writes],
  )
  ann.fl.moveChannel('Ann2', 0)
  await becomes(() => ben.fl.channels(), ['Lead', 'Hat'])
})

test('a held knob snaps back, and a quick return to the old value stays', async (t) => {
  const { studio, ann, ben, kick } = await duo(t)
  ann.fl.set('ch.Ann1.vol', 0.1)
  ann.fl.set('ch.Ann1.vol', 0.78)
  await studio.settle()
  await eventually(() =>
    ok(ben.session.info().activity.some(({ text }) => text === "changed Kick's volume")),
  )
  ben.fl.set(`ch.${kick}.vol`, 0.9)
  await studio.settle()
  deepEqual([ann.fl.channels('vol')[0], ben.fl.channels('vol')[0]], [0.78, 0.78])
  ok(ben.fl.notices.includes("Ann is changing Kick's volume: yours was undone"))
})

test('people are shown, a switch decides what travels, another project pauses', async (t) => {
  const { studio, ann, ben, lead } = await duo(t)
  ann.fl.select('Ann2')
  await becomes(() => ben.fl.heads.map(({ name, chtok }) => [name, chtok]), [['Ann', lead]])
  deepEqual(ann.fl.people, [{ name: 'Ben', color: 0xffa94d }])
  ann.fl.set('metro', 1)
  await studio.settle()
  equal(ben.fl.get('metro'), undefined)
  ben.session.setSwitch('metronome', true)
  await studio.settle()
  equal(ann.session.info().activity[0]?.text, 'turned the metronome for everyone on')
  ann.fl.set('metro', 0)
  await becomes(() => ben.fl.get('metro'), 0)

  ben.fl.openProject('Other')
  await studio.settle()
  ann.fl.set('tempo', 99)
  await studio.settle()
  deepEqual(
    [ben.session.info().fl, ben.fl.get('tempo'), ann.fl.channels()],
    ['paused', 140, ['Kick', 'Lead']],
  )
})

test("edits into a dying connection arrive, unless another's came first", async (t) => {
  const { studio, ann, ben } = await duo(t)
  const { client } = ben.session
  client.drop()
  client.submit([{ op: 'set', id: 'session', props: { tempo: 90, swing: 5 } }])
  ann.session.client.submit([{ op: 'set', id: 'session', props: { tempo: 100 } }])
  await studio.settle()
  for (const { fl } of [ann, ben]) deepEqual([fl.get('tempo'), fl.get('swing')], [100, 5])
  ok(
    ben.fl.notices.includes(
      'Back in the session: the tempo was changed by somebody else meanwhile, theirs stays',
    ),
  )
})

test("a person's own hold from before a lost connection does not undo their next edit", async (t) => {
  const { studio, ann, ben } = await duo(t)
  ben.fl.set('tempo', 90)
  await studio.settle()
  for (const tempo of [91, 92]) {
    ben.session.client.drop()
    ben.fl.set('tempo', tempo)
    await studio.settle()
    for (const { fl } of [ann, ben]) equal(fl.get('tempo'), tempo)
  }
})

test('what arrived before a connection was lost is not sent again over later changes', async (t) => {
  const { studio, ann, ben } = await duo(t)
  const { client } = ann.session
  // No echo reaches Ann's client from here on.
  Reflect.get(client, 'socket').removeAllListeners('message')
  for (const name of ['Hat', 'Clap']) ann.fl.addChannel(name)
  await becomes(() => ben.fl.channels(), ['Kick', 'Lead', 'Hat', 'Clap'])
  const [, , hat, clap] = ben.fl.project.rack
  ben.fl.moveChannel(hat!, 0)
  ben.fl.deleteChannel(clap!)
  await ben.flushed()
  await becomes(() => ben.session.client.idle, true)
  client.drop()
  await studio.settle()
  for (const { fl } of [ann, ben]) deepEqual(fl.channels(), ['Hat', 'Kick', 'Lead'])
})

test("the host's project survives FL quitting before the upload, and FL rejoins later", async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => {
    fl.addChannel('Kick')
    fl.crashesAt = 'read'
  })
  ok(ann.session.info().activity[0]?.text.startsWith("FL Studio couldn't take"))
  ann.fl.crashesAt = undefined
  await ann.open()
  const ben = await studio.enter('Ben')
  ann.fl.close()
  ben.fl.addChannel('Bass')
  await ann.open()
  await becomes(() => ann.fl.channels(), ['Kick', 'Bass'])
})

test('a channel deleted just before FL was opened again stays deleted', async (t) => {
  const { ann, ben, kick } = await duo(t)
  const socket = Reflect.get(ben.session.client, 'socket') as unknown as WebSocket
  socket.pause()
  ben.fl.deleteChannel(kick)
  await ben.flushed()
  ben.fl.close()
  const opened = ben.open()
  await becomes(() => ben.session.info().fl, 'syncing')
  await ben.flushed()
  await ben.session.bridge?.settled()
  deepEqual(ben.fl.channels(), ['Lead'])
  socket.resume()
  await opened
  for (const { fl } of [ann, ben]) await becomes(() => fl.channels(), ['Lead'])
})

test('channels made while the host is away outlast opening FL again', async (t) => {
  const { ann, ben } = await duo(t)
  await ann.session.stop()
  await becomes(() => ben.session.client.online, false)
  const bass = ben.fl.addChannel('Bass', 'Nova', 2)
  ben.fl.set(`nt.1.${bass}`, [[0, 36]])
  await ben.flushed()
  ben.fl.close()
  await becomes(() => ben.session.info().fl, 'waiting')
  ben.open().catch(() => {})
  await becomes(() => ben.session.info().fl, 'syncing')
  await ben.flushed()
  await ben.session.bridge?.settled()
  deepEqual([ben.fl.channels(), ben.fl.get(`nt.1.${bass}`)], [['Kick', 'Lead', 'Bass'], [[0, 36]]])
})

test('a sample that could not travel before FL was opened again still reaches everybody', async (t) => {
  const { studio, ann, ben, kick } = await duo(t)
  const chosen = join(studio.folder, 'Snare.wav')
  writeFileSync(chosen, 'crack')
  ben.transfersFail = true
  ben.fl.set(`ch.${kick}.sample`, [chosen, ''])
  await becomes(() => ben.log.some((line) => line.includes('could not be shared')), true)
  ben.fl.close()
  await becomes(() => ben.session.info().fl, 'waiting')
  await ben.open()
  ben.transfersFail = false
  ben.session.client.drop()
  for (const { fl } of [ben, ann])
    await becomes(() => basename((fl.channels('sample') as string[][])[0]![0]!), 'Snare.wav')
})

test('hostile files, paths, operations and frames do no harm', async (t) => {
  const { studio, ann, ben, sampleAtBen } = await duo(t)
  const { address, room, client } = ann.session
  const put = await fetch(`http://${address}/rooms/${room}/files/${'0'.repeat(64)}`, {
    method: 'PUT',
    body: 'x',
  })
  equal(put.status, 400)
  await becomes(() => readdirSync(join(studio.folder, 'files', room)).length, 1)

  const { id, props } = structuredClone(client.doc.children('session', 'channel')[0]!)
  const socket = new WebSocket(`ws://${address}`)
  await once(socket, 'open')
  const send = (...ops: unknown[]): void =>
    socket.send(JSON.stringify({ t: 'ops', ops, share: true }))
  socket.send(JSON.stringify({ t: 'hello', room, name: { toString: 1 } }))
  send(
    null,
    7,
    { op: 'set', id, props: 3 },
    { op: 'delete', id: 'session' },
    { op: 'set', id, props: {}, order: '!' },
  )
  socket.send(
    `{"t":"ops","ops":[{"op":"set","id":"session","props":{"tempo":${'['.repeat(9e3)}${']'.repeat(9e3)}}}]}`,
  )
  const path = sampleAtBen()
  for (const [swing, factory] of [
    '\\\\server\\share',
    '%FLStudioFactoryData%/../secret',
  ].entries()) {
    send(
      { op: 'set', id, props: { sample: { factory } } },
      { op: 'set', id: 'session', props: { swing } },
    )
    await becomes(() => ben.fl.get('swing'), swing)
    await studio.settle()
    equal(sampleAtBen(), path)
  }
  send({ op: 'set', id, props: { sample: { ...(props.sample as JsonObject), name: '..' } } })
  await eventually(() => notEqual(sampleAtBen(), path))
  equal(basename(sampleAtBen()), 'sample')
  socket.send('{')
  equal((await once(socket, 'close'))[0], 1003)
  ben.fl.moveChannel(ben.fl.addChannel('Hat'), 1)
  await becomes(() => [ann.fl.get('tempo'), ann.fl.channels()], [140, ['Kick', 'Hat', 'Lead']])
})

test('a value that is settled twice is written once, so the next edit stays', async (t) => {
  const { studio, ann, ben } = await duo(t)
  const stop = ben.fl.on('request', (kind) => {
    if (kind !== 'write') return
    stop()
    // A refusal that arrives while FL's answer is still on its way.
    ben.session.client.emit('refused', 'held by Ann', 'session', ['tempo'], 'Ann')
    studio.time += 1000
    ben.fl.set('tempo', 91)
  })
  ann.fl.set('tempo', 90)
  await becomes(() => [ann.fl.get('tempo'), ben.fl.get('tempo')], [91, 91])
})
