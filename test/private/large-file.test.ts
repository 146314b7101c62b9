import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { RelayApi } from '../../app/engine/storage/index.ts'
import { hashOf } from '../files/transfer.ts'
import { download, startProcesses, upload } from './processes.ts'

const SIZE = 500_000_000

test('a guest syncs and moves 500 MB through a passage, and no process holds the file', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-private-'))
  const session = await startProcesses(folder)
  t.after(async () => {
    await session.stop()
    rmSync(folder, { recursive: true, force: true })
  })
  const api = new RelayApi(session.address)
  const client = api.syncClient({
    room: session.room,
    key: session.key,
    identity: { name: 'Ben', kind: 'live' },
  })
  client.connect()
  await client.whenSynced()
  client.close()

  const name = hashOf(SIZE)
  const before = await session.peaks()
  assert.ok((await upload(api, session, name, SIZE)) < 300)
  // Without flow control, much of the file would arrive while the reader waits.
  assert.equal(await download(api, session, name, () => sleep(2000)), name)
  const grown = (await session.peaks()).map((peak, i) => Math.round((peak - before[i]!) / 1e6))
  t.diagnostic(`passage, host and guest grew by ${grown.join(', ')} MB`)
  // Most of it is garbage that waits for its collection.
  assert.ok(Math.max(...grown) < 200)
})
