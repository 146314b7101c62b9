import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { deflateSync } from 'node:zlib'
import { WarmHost } from '../../app/engine/render/index.ts'
import type { WarmAudio, WarmPicture } from '../../app/engine/render/index.ts'
import { firstState, frame, peakOf, stateOf } from '../../stand-ins/render/index.ts'
import { simulatedStudio } from './studio.testing.ts'

async function setUp(t: TestContext) {
  const studio = await simulatedStudio(t)
  const host = new WarmHost({ computer: studio.ann })
  const module = studio.install({ name: 'Nova' })
  const open = async () =>
    (await host.open({ plugins: [{ format: 'vst3', module, role: 'instrument' }] })).inst
  return { ...studio, host, open }
}

test('an instance is played, streams its sound, and its editor changes its state', async (t) => {
  const { clock, host, open } = await setUp(t)
  const inst = await clock.finish(open())
  assert.deepEqual(await host.getState(inst, 0), firstState('Nova'))
  await host.events(inst, [{ kind: 'note', at: 100, pitch: 60, length: 9000, velocity: 127 }])
  assert.equal(
    (await host.render(inst, 256)).audio.findIndex((sample) => sample !== 0),
    200,
  )
  await assert.rejects(host.render(inst + 1, 1), /no instance/)

  const pieces: WarmAudio[] = []
  const pictures: WarmPicture[] = []
  host.on('audio', (piece) => pieces.push(piece))
  host.on('frame', (picture) => pictures.push(picture))
  const { w, h } = await host.openEditor(inst, 0)
  await host.capture(inst, 0, 30)
  assert.equal(await host.stream(inst, true), 256)
  await clock.runAsync(100)
  await host.mouse(inst, 0, 'down', w / 2 + 0.3, 5)
  await clock.runAsync(100)
  assert.ok(pieces[0]!.pos === 256 && peakOf(pieces[0]!.audio) > 0)
  assert.deepEqual(
    pictures.map((picture) => [picture.h, picture.bgra.length / 4 / w]),
    [
      [h, h],
      [24, 24],
    ],
  )
  assert.deepEqual(await host.params(inst, 0), [{ id: 1, name: 'Knob 1', value: 0.5 }])
  assert.deepEqual(await host.resize(inst, 0, 40, 30), { w: 40, h: 30 })
  assert.equal((await host.snap(inst, 0)).bgra.length, 40 * 30 * 4)
  await host.seek(inst, 5)
  assert.equal(await host.stream(inst, false), 5)
  const refused = 'fault="refuseState"'
  for (const sound of [refused, deflateSync(Buffer.from(`\ufeff${refused}`, 'utf16le'))]) {
    assert.equal(await host.setState(inst, 0, stateOf(sound)), false)
  }
  assert.deepEqual([await host.sandboxAdd([]), (await host.sandboxStats()).on], [0, false])
  await clock.finish(host.quit())
})

test('a program that dies is started again five times a minute, and then by the next request', async (t) => {
  const { ann, clock, host } = await setUp(t)
  let restarts = 0
  host.on('restarted', () => restarts++)
  await clock.finish(host.start())
  for (let exits = 0; exits < 6; exits++) {
    host.kill()
    await clock.runAsync('1 s')
  }
  assert.deepEqual([restarts, ann.render.running.length], [5, 0])
  assert.equal((await clock.finish(host.memory())).instances, 0)
  assert.equal(host.pid, ann.render.running[0]!.pid)
})

test('quit ends a program that hangs, fails what waited, and starts nothing', async (t) => {
  const { ann, clock, host, open } = await setUp(t)
  await host.quit()
  assert.equal(ann.render.started.length, 0)
  ann.render.settings.faults = ['open:hang']
  const waiting = assert.rejects(open(), /the render program ended \(code null\)/)
  await clock.runAsync('1 s')
  await clock.finish(host.quit(), 5001)
  await waiting
  await clock.runAsync('1 s')
  assert.deepEqual([ann.render.started.length, ann.render.running], [1, []])
})

test("a plug-in can't fake the host's own events", async (t) => {
  const { ann, clock, host } = await setUp(t)
  const heard: string[] = []
  for (const event of ['exit', 'restarted', 'dirty'] as const)
    host.on(event, () => heard.push(event))
  await clock.finish(host.start())
  for (const event of ['exit', 'restarted', 'dirty'])
    ann.render.running[0]!.stdout.write(frame({ event }))
  await host.memory()
  assert.deepEqual(heard, ['dirty'])
})
