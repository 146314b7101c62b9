import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { Doc } from '@vantoro/core'
import type { BatchRecord } from '@vantoro/core'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { ENDED, RELAY, RelayProgram } from './program.ts'
import { RawPeer, track } from './raw-peer.ts'

async function start(t: TestContext, dir: string): Promise<RelayProgram> {
  const relay = await RelayProgram.start(dir, '--log-level', 'debug')
  t.after(() => relay.process.kill('SIGKILL'))
  return relay
}

const rename = (b: string, name: string): object => ({
  t: 'ops',
  b,
  ops: [{ op: 'set', id: 't001', props: { name } }],
})

test('host, editor and viewer work in one session', async (t) => {
  const relay = await start(t, temporaryFolder(t))
  const { room, editorKey, viewerKey, ownerKey } = await relay.createSession()
  const who = (name: string): object => ({ identity: { name, kind: 'bot' } })
  const host = await RawPeer.join(relay.url, room.id, editorKey, {
    owner: ownerKey,
    ...who('Hana'),
  })
  const editor = await RawPeer.join(relay.url, room.id, editorKey, who('Ben'))
  const viewer = await RawPeer.join(relay.url, room.id, viewerKey, who('Cleo'))
  assert.deepEqual(
    viewer.welcome.peers.map(({ name, role, host }) => [name, role, host]),
    [
      ['Hana', 'editor', true],
      ['Ben', 'editor', undefined],
    ],
  )

  host.say({ t: 'ops', b: 'host-1', ops: [track('t001')] })
  await editor.next('batch')
  for (let i = 0; i < 20; i++) {
    host.say(rename(`host-a${i}`, `h${i}`))
    editor.say({ t: 'ops', b: `editor-${i}`, ops: [track(`e${i}00`)] })
  }
  viewer.say(rename('viewer-1', 'mine'))
  assert.equal((await viewer.next('reject')).code, 'read_only')
  for (const peer of [host, editor, viewer]) {
    await peer.until((message) => message.t === 'batch' && message.seq === 41)
    assert.deepEqual(peer.all('batch'), host.all('batch'))
  }

  // The knob that Hana just turned is hers for a moment.
  editor.say(rename('editor-x', 'Bass'))
  assert.equal((await editor.next('ack')).dropped?.[0]?.reason, 'Hana is editing this')

  viewer.say({ t: 'presence', focus: { trackId: 't001' } })
  assert.deepEqual((await host.next('peer-focus')).focus, { trackId: 't001' })

  const metrics = await (await fetch(`${relay.url}/metrics`)).text()
  assert.match(metrics, /^kestrin_batches_total 41$/m)
  if (process.platform === 'win32') return
  // As Ctrl+C under npm: the terminal and npm both send it.
  relay.process.kill('SIGINT')
  await host.next('error')
  assert.equal(await relay.end('SIGINT'), 0)
  for (const peer of [host, editor, viewer]) assert.equal(await peer.closed, 1012)
  assert.match(relay.output, /Only this computer reaches this relay, at http/)
})

test('a relay killed during edits resumes where it was', async (t) => {
  const dir = temporaryFolder(t)
  const killed = await start(t, dir)
  const { room, editorKey } = await killed.createSession()
  const ann = await RawPeer.join(killed.url, room.id, editorKey)
  const ben = await RawPeer.join(killed.url, room.id, editorKey)
  ann.say({ t: 'ops', b: 'first', ops: [track('t001')] })
  await ben.next('batch')
  let sent = 0
  const edit = (times: number): void => {
    for (const end = sent + times; sent < end; sent++) {
      const tempo = { op: 'set', id: 'song', props: { tempo: 60 + (sent % 99) } }
      ann.say({ t: 'ops', b: `ann-${sent}`, ops: [tempo] })
      ben.say(rename(`ben-${sent}`, `${sent}`))
    }
  }
  // From such a snapshot on, the log has lost its beginning.
  while (!/"snapshot saved","room":"[^"]+","seq":(5[1-9]|6\d)\d\d/.test(killed.output)) {
    edit(50)
    await ben.until((message) => message.t === 'batch' && message.seq === 1 + 2 * sent)
  }
  edit(800)
  await killed.end('SIGKILL')
  await ben.closed
  const told = ben.all('batch')
  assert.ok(told.length < 2 * sent, 'it was in the middle')

  const relay = await start(t, dir)
  const join = (lastSeq: number | null): Promise<RawPeer> =>
    RawPeer.join(relay.url, room.id, editorKey, { lastSeq })
  const { epoch, seq, catchup } = (await join(told.at(-1000)!.seq)).welcome
  assert.equal(epoch, ben.welcome.epoch)
  assert.ok(seq >= told.at(-1)!.seq)
  const known: BatchRecord[] = told.slice(-999).map(({ t: _, ...record }) => record)
  known.forEach((record, i) => assert.deepEqual(catchup?.[i], record))

  const old = await join(10)
  assert.ok(!old.welcome.catchup)
  assert.equal(Doc.fromSnapshot(old.welcome.snapshot!).checksum(), old.welcome.sum)
  const last = told.at(-1)!
  old.say({ t: 'ops', b: last.b, ops: last.ops })
  assert.deepEqual(await old.next('ack'), { t: 'ack', b: last.b, seq: last.seq, duplicate: true })
  old.say({ t: 'ops', b: 'after', ops: [track('t002')] })
  assert.equal((await old.next('batch')).seq, seq + 1)
})

test('a relay goes on when nobody reads its log any more', async (t) => {
  const relay = await start(t, temporaryFolder(t))
  relay.process.stdout!.destroy()
  for (let i = 0; i < 3; i++) assert.ok((await relay.createSession()).room.id)
  assert.equal(await relay.end('SIGTERM'), ENDED)
})

test('a relay that can not have its data folder says why', async (t) => {
  const dir = temporaryFolder(t)
  const first = await start(t, dir)
  const second = await start(t, dir)
  assert.equal(await second.ended, 1)
  assert.equal(
    second.output,
    `Another relay (process ${first.process.pid}) is already using ${dir}. Stop it first, or give this one its own data folder.\n`,
  )
  assert.equal(await first.end('SIGTERM'), ENDED)
  assert.equal(readdirSync(dir).includes('relay.lock'), ENDED === null)

  const db = new DatabaseSync(join(dir, 'kestrin.sqlite'))
  db.exec("UPDATE meta SET value = '7' WHERE key = 'schema'")
  db.close()
  const older = await start(t, dir)
  assert.equal(await older.ended, 1)
  assert.match(older.output, /^The relay's data was written by a newer relay/)
})

test('a relay on an older Node says which one it needs', () => {
  const older = 'data:text/javascript,delete globalThis.AsyncDisposableStack'
  const { status, stderr } = spawnSync(process.execPath, ['--import', older, RELAY], {
    encoding: 'utf8',
  })
  assert.equal(status, 1)
  assert.match(stderr, /^The relay needs Node 24/m)
})
