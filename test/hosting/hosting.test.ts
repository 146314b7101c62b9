import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import {
  RelayApi,
  checkSession,
  offlineReason,
  offlineText,
  probeRelay,
  sha256File,
} from '../../app/engine/storage/index.ts'

const FILE_BYTES = 64 * 1024 * 1024

async function startHost(t: TestContext, home: string, port = '0') {
  const program = join(import.meta.dirname, 'host.ts')
  const env = { ...process.env, KESTRIN_HOME: home }
  const host = spawn(process.execPath, [program, port], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  t.after(() => host.kill('SIGKILL'))
  const [url] = (await once(createInterface({ input: host.stdout }), 'line')) as [string]
  return { host, url }
}

test('a guest joins by the link, and picks up where it was when the host comes back', async (t) => {
  const home = await mkdtemp(join(tmpdir(), 'vantoro-'))
  const { host, url } = await startHost(t, home)
  const api = new RelayApi(url)
  const { room, editorKey: key } = await api.createRoom('Night Drive')
  assert.equal((await checkSession({ server: url, room: room.id, key })).name, 'Night Drive')
  const guest = api.syncClient({ room: room.id, key, identity: { name: 'Ben', kind: 'live' } })
  t.after(async () => {
    guest.close()
    await rm(home, { recursive: true })
  })
  guest.connect()
  await guest.whenSynced()

  const take = join(home, 'take.wav')
  await writeFile(take, Buffer.alloc(FILE_BYTES, 'take'))
  const sha256 = await sha256File(take)
  await api.uploadBlob(room.id, key, sha256, take, FILE_BYTES)
  const copy = join(home, 'copy.wav')
  const offline = new Promise((resolve) => guest.once('status', resolve))
  // The first bytes may not be on the disk yet.
  const progress = (bytes: number): void => {
    if (bytes > 2 ** 21) host.kill('SIGKILL')
  }
  await assert.rejects(api.downloadBlob(room.id, key, sha256, copy, { progress }))
  const { size } = await stat(`${copy}.part`)
  assert.ok(size > 0 && size < FILE_BYTES, `${size} bytes came`)

  assert.equal(await offline, 'offline')
  const reason = offlineReason(guest.lastClose!.code, await probeRelay(url), null, 1, null, false)
  assert.equal(
    offlineText(reason, url),
    "The host's computer doesn't answer: it may be asleep, or Vantoro was closed there.",
  )

  const again = await startHost(t, home, new URL(url).port)
  guest.checkConnection("the computer's network changed")
  await guest.whenSynced()
  const lengths: number[] = []
  await api.downloadBlob(room.id, key, sha256, copy, { progress: (bytes) => lengths.push(bytes) })
  assert.ok(lengths[0]! > size)
  assert.equal(await sha256File(copy), sha256)
  again.host.kill('SIGKILL')
  await once(again.host, 'exit')
})
