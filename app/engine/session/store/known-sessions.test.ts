import { deepEqual, equal } from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { Doc } from '@vantoro/core'
import type { VersionRecord } from '@vantoro/relay'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { KnownSessions, commonPast, relationOf } from './known-sessions.ts'

const session = (room: string, seq: number, at = seq) => ({
  room,
  seq,
  at,
  doc: Doc.empty().snapshotView(),
})

function rooms(t: TestContext) {
  const dir = temporaryFolder(t)
  const computer = thisComputer({ homeDir: dir, env: {} })
  return (room: string) => new KnownSessions({ dir: join(dir, room), computer })
}

test('two sessions of a song parted at the last state that both have', async (t) => {
  const of = rooms(t)
  // "tue" began as "mon" was at 10, "wed" as "mon" was at 30; then "tue" got all of "wed" up to 5.
  const [mon, tue, wed] = [of('mon'), of('tue'), of('wed')]
  await tue.note(session('mon', 10))
  await wed.note(session('mon', 30))
  const parted = async (now: [string, number], from: KnownSessions, to: KnownSessions) => {
    const past = await commonPast(session(...now), from, to)
    return past && [past.room, past.seq]
  }
  deepEqual(await parted(['mon', 8], mon, tue), ['mon', 8])
  deepEqual(await parted(['mon', 12], mon, tue), ['mon', 10])
  deepEqual(await parted(['tue', 3], tue, mon), ['mon', 10])
  deepEqual(await parted(['wed', 5], wed, tue), ['mon', 10])
  equal(await parted(['mon', 8], mon, of('another-song')), null)
  await tue.note(session('wed', 5, 40))
  await tue.takeOver(wed)
  deepEqual(await parted(['wed', 7], wed, tue), ['wed', 5])
  const now = await tue.rooms()
  deepEqual([now.size, now.get('mon')?.seq, now.get('wed')?.seq], [2, 30, 5])

  // "old" begins as "tue" was at 2, saved under another name.
  await tue.note({ ...session('thu', 6), since: 3 })
  const old = of('old')
  await old.takeOver(tue, 2, { isMade: true })
  deepEqual(new Set((await old.rooms()).keys()), new Set(['mon', 'wed']))
  const relation = async (one: KnownSessions, other: KnownSessions) =>
    relationOf(await one.withItself(), await other.withItself())
  const sketch = of('sketch')
  await sketch.note({ ...session('mon', 5), isMade: true })
  deepEqual(
    await Promise.all([old, tue, sketch, of('another-song')].map((one) => relation(one, mon))),
    ['made', 'same', 'made', undefined],
  )
  equal(await relation(old, sketch), 'made')
})

test('a later record counts only if it has something that was done since the first', async (t) => {
  const songOf = (tracks: string) => {
    const doc = Doc.empty()
    for (const name of tracks) {
      const [id, props] = [`track-${name}`, { kind: 'midi', name }]
      doc.apply({ op: 'create', id, type: 'track', parent: 'song', order: 'a0', props })
    }
    return doc.snapshotView()
  }
  const now = { ...session('mon', 5), doc: songOf('abc') }
  const cases: [tracks: string, seq: number, partedAt: number][] = [
    ['a', 9, 2],
    ['ax', 9, 2],
    ['ax', 4, 2],
    ['ab', 4, 4],
    ['abx', 9, 5],
  ]
  for (const [tracks, seq, partedAt] of cases) {
    const of = rooms(t)
    const tue = of('tue')
    await tue.note({ ...session('mon', 2), doc: songOf('a') })
    await tue.note({ ...session('mon', seq), doc: songOf(tracks) })
    equal((await commonPast(now, of('mon'), tue))?.seq, partedAt, `${tracks} at ${seq}`)
  }
})

test('everybody in a session gets to know the same, whatever else lies among it', async (t) => {
  const of = rooms(t)
  const [files, versions] = [new Map<string, string>(), [] as VersionRecord[]]
  const unreadable = new Set<string>()
  const junk = join(temporaryFolder(t), 'junk')
  writeFileSync(junk, 'no record')
  const at = (author?: string) => ({
    key: 'key',
    ...(author && { author }),
    api: {
      listVersions: async () => ({ versions }),
      async uploadBlob(_room: string, _key: string, sha256: string, path: string) {
        equal(createHash('sha256').update(readFileSync(path)).digest('hex'), sha256)
        files.set(sha256, path)
      },
      async addVersion(roomId: string, _key: string, version: object) {
        const record = { roomId, id: '', createdAt: 0, size: 1, ...version } as VersionRecord
        versions.unshift(record)
        return { version: record }
      },
      async downloadBlob(_room: string, _key: string, sha256: string, to: string) {
        // As if something held it.
        if (!unreadable.delete(sha256)) copyFileSync(files.get(sha256)!, to)
      },
    },
  })
  files.set('junk', junk)
  const foreign = {
    roomId: 'now',
    id: '',
    createdAt: 0,
    size: 1,
    author: '',
    seq: 9,
    sha256: 'junk',
  }
  versions.push({ ...foreign, name: 'known-odd-9.json.gz' }, { ...foreign, name: 'Live Set.als' })
  const ann = of('now')
  await ann.note(session('before', 7))
  await ann.exchange(at())
  equal(versions.length, 2, 'a viewer shares nothing')
  await ann.exchange(at('Ann'))
  await ann.exchange(at('Ann'))
  equal(versions.length, 3)
  const another = () => {
    const computer = thisComputer({ homeDir: junk, env: {} })
    return new KnownSessions({ dir: join(temporaryFolder(t), 'now'), computer })
  }
  const ben = another()
  unreadable.add(versions[0]!.sha256)
  await ben.exchange(at('Ben'))
  equal(await ben.load('before'), null)
  await ben.exchange(at('Ben'))
  deepEqual([await ben.load('before'), versions.length], [session('before', 7), 3])

  // A changed app lists that record under any number of names.
  const [{ sha256 }] = versions as [VersionRecord]
  for (let n = 0; n < 100; n++)
    versions.unshift({ ...foreign, sha256, name: `known-odd${n}-9.json.gz` })
  const cat = another()
  await cat.exchange(at('Cat'))
  const held = await cat.rooms()
  deepEqual([held.size, held.has('before')], [32, true])
})
