/*
 * Checks which copies tidy removes: of two that are older than its default of one day, the one
 * that a session's ledger still names stays, as does a recent one.
 */
import assert from 'node:assert/strict'
import { utimesSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { DAY_MS } from '@vantoro/core'
import { TestPeer } from './peer.testing.ts'
import { ShareCopies } from './share-copies.ts'

test('a copy that any session still has to upload outlasts the others', async (t) => {
  const peer = new TestPeer(t)
  const copies = new ShareCopies(peer.ctx, join(peer.dir, 'loops/out'))
  const written = ['owed', 'uploaded', 'new'].map((name) => copies.write(name, Buffer.from(name)))
  const [owed, uploaded, fresh] = await Promise.all(written)
  const then = new Date(peer.clock.now() - 3 * DAY_MS)
  // The copy's own folder is backdated, not the file in it, because tidy goes by the age of the
  // entries in the "out" folder.
  for (const path of [owed!, uploaded!]) utimesSync(dirname(path), then, then)
  const ledger = join(peer.ctx.computer.dataDir, 'sessions/song/owed.json').slice(peer.home.length)

  // The ledger names the file, while tidy compares the folder around it.
  peer.write(ledger, JSON.stringify({ at: { abc: owed } }))
  await copies.tidy()
  assert.deepEqual(
    peer.list('cache/loops/out').toSorted(),
    [owed!, fresh!].map((path) => dirname(path).slice(copies.folder.length + 1)).toSorted(),
  )
})
