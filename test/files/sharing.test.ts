// Two engines share files through a relay program, each in a process of its own.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { FileRef } from '@vantoro/core'
import { sha256File, wroteWhole } from '../../app/engine/storage/index.ts'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { RelayProgram } from '../relay/program.ts'
import { EngineProcess } from './engine-process.ts'
import { CountingProxy } from './counting-proxy.ts'

const MIB = 1024 * 1024
const TAKE = 64 * MIB
/** On its way when a connection breaks, and lost. */
const IN_FLIGHT = 16 * MIB

async function start(t: TestContext) {
  const folder = temporaryFolder(t)
  const startRelay = async (): Promise<RelayProgram> => {
    const relay = await RelayProgram.start(join(folder, 'relay'))
    t.after(() => relay.process.kill('SIGKILL'))
    return relay
  }
  const relay = await startRelay()
  const { room, editorKey: key } = await relay.createSession()
  const startEngine = async (
    name: string,
  ): Promise<{ engine: EngineProcess; line: CountingProxy }> => {
    const line = await CountingProxy.to(relay.url)
    const engine = new EngineProcess({
      url: line.url,
      room: room.id,
      key,
      home: join(folder, name),
    })
    t.after(() => engine.stop())
    return { engine, line }
  }
  const take = join(folder, 'take.wav')
  const content = Buffer.alloc(TAKE, 'take')
  for (let at = 0; at < TAKE; at += MIB) content.writeDoubleLE(at, at)
  writeFileSync(take, content)
  await wroteWhole(take)
  return { relay, startRelay, take, ann: await startEngine('ann'), ben: await startEngine('ben') }
}

/** Fetched as soon as it is announced, while it is still being sent. */
const announced = (engine: EngineProcess): Promise<FileRef> =>
  new Promise((resolve) => engine.once('ready', resolve))

test('a relay that is killed halfway costs a transfer only what was in flight', async (t) => {
  const { relay, startRelay, take, ann, ben } = await start(t)
  ben.line.passes = () => {
    if (ben.line.received > TAKE / 3) relay.process.kill('SIGKILL')
    return true
  }
  const sharing = ann.engine.share(take)
  const ref = await announced(ann.engine)
  const fetching = ben.engine.fetch(ref)
  await relay.ended
  const before = ben.line.received
  ben.line.passes = () => true
  const { url } = await startRelay()
  for (const { line } of [ann, ben]) line.port = Number(new URL(url).port)
  assert.equal(await sha256File(await fetching), ref.sha256)
  assert.deepEqual(await sharing, ref)
  assert.ok(before < TAKE, 'the relay ended too late')
  assert.ok(ben.line.received < TAKE + IN_FLIGHT, `${ben.line.received / MIB} MiB received`)
})

test('after a change of network a transfer abandons the stalled connection', async (t) => {
  const { take, ann, ben } = await start(t)
  const ref = await ann.engine.share(take)
  const hung = new Promise<void>((resolve) => {
    ben.line.passes = () => {
      if (ben.line.received < TAKE / 3) return true
      resolve()
      return false
    }
  })
  const fetching = ben.engine.fetch(ref)
  await hung
  ben.line.passes = () => true
  const changes = setInterval(() => void ben.engine.retryNow(), 500)
  t.after(() => clearInterval(changes))
  assert.equal(await sha256File(await fetching), ref.sha256)
  assert.ok(ben.line.received < TAKE + IN_FLIGHT, `${ben.line.received / MIB} MiB received`)
})
