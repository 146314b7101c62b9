import { deepEqual, equal, rejects } from 'node:assert/strict'
import { mkdirSync, readFileSync, readdirSync, rmdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { LiveSet } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { matchSet, recordOf } from './match-set.ts'
import { SessionRecords } from './records.ts'
import type { HostedRecord, JoinedRecord } from './records.ts'

const common = (room: string) => ({ room, name: room, server: 'http://relay', usedAt: 1 })
const hosted = (room: string, more?: Partial<HostedRecord>): HostedRecord => ({
  ...common(room),
  editorKey: 'e',
  viewerKey: 'v',
  createdAt: 1,
  ...more,
})
const joined = (room: string, more?: Partial<JoinedRecord>): JoinedRecord => ({
  ...common(room),
  link: `http://relay/r/${room}#k=key`,
  ...more,
})

function recordsIn(t: TestContext) {
  const dataDir = temporaryFolder(t)
  const clock = { ...systemClock, after: (_: number, run: () => void) => systemClock.after(0, run) }
  return {
    dataDir,
    file: join(dataDir, 'hosted.json'),
    records: new SessionRecords({ dataDir, clock }),
  }
}

test('changes at the same time all count, the newest record first and the oldest pushed out', async (t) => {
  const { records, file } = recordsIn(t)
  const rooms = Array.from({ length: 31 }, (_, n) => `room-${n}`)
  await Promise.all([
    ...rooms.map((room) => records.joined.merge(joined(room, { host: 'Ann', set: '/a.als' }))),
    records.joined.merge(joined('room-5'), { set: undefined }),
    records.hosted.replace(hosted('room-1', { set: '/a.als' })),
    records.hosted.replace(hosted('room-1')),
  ])
  const all = await records.load()
  deepEqual([all.joined.length, all.joined.at(-1)?.room], [30, 'room-1'])
  deepEqual([all.joined[0], all.hosted], [joined('room-5', { host: 'Ann' }), [hosted('room-1')]])
  if (process.platform !== 'win32') equal(statSync(file).mode & 0o777, 0o600)
})

test('records that are not valid are skipped', async (t) => {
  const { records, file, dataDir } = recordsIn(t)
  const key = { x: 'x'.repeat(43), d: 'd'.repeat(43) }
  const good = hosted('good', { private: { key } })
  const bad = [
    null,
    { ...good, usedAt: '1' },
    { ...good, set: 3 },
    { ...good, private: { key: { ...key, d: 'd' } } },
  ]
  writeFileSync(file, JSON.stringify({ sessions: [...bad, good] }))
  writeFileSync(
    join(dataDir, 'joined.json'),
    JSON.stringify({ sessions: [joined('room', { link: 'nonsense' })] }),
  )
  deepEqual(await records.load(), { hosted: [good], joined: [] })
})

test("a damaged file is set aside, and one that can't be read is never written over", async (t) => {
  const { records, file, dataDir } = recordsIn(t)
  writeFileSync(file, '{"sessions": [{"ownerKey": "precious"')
  await records.hosted.replace(hosted('new'))
  const aside = readdirSync(dataDir).find((name) => name !== 'hosted.json')!
  equal(readFileSync(join(dataDir, aside), 'utf8'), '{"sessions": [{"ownerKey": "precious"')

  mkdirSync(join(dataDir, 'joined.json'))
  await rejects(records.joined.merge(joined('new')), { code: 'EISDIR', syscall: 'read' })
  deepEqual(await records.load(), { hosted: [hosted('new')], joined: [] })
})

test('records that can be read only a moment later are not taken for absent', async (t) => {
  const { file, dataDir } = recordsIn(t)
  mkdirSync(file)
  const after: Clock['after'] = (_, run) => {
    rmdirSync(file)
    writeFileSync(file, JSON.stringify({ sessions: [hosted('room')] }))
    return systemClock.after(0, run)
  }
  const records = new SessionRecords({ dataDir, clock: { ...systemClock, after } })
  deepEqual((await records.load()).hosted, [hosted('room')])
})

test('a Set is matched to its session by its mark, its place and its last save', async () => {
  const stamp = (size: number, mtimeMs = 1) => ({ mtimeMs, size })
  const files: Record<string, number> = {
    '/': 0,
    '/A.als': 1,
    '/B.als': 2,
    '/x.als': 3,
    '/y.als': 3,
    '/other/x.als': 3,
    '/renamed.als': 9,
    '/other/gone.als': 3,
    '/gone v2.als': 3,
  }
  const records = {
    hosted: [
      hosted('a', { set: '/A.als', saved: stamp(1) }),
      hosted('gone', { set: '/gone.als', saved: stamp(9) }),
      hosted('away', { set: '/Volumes/Stick/x.als', saved: stamp(3, 1999) }),
      hosted('old', { liveMajor: 11 }),
      hosted('first', { set: '/C.als', usedAt: 1 }),
    ],
    joined: [
      joined('b', { set: '/B.als', saved: stamp(2) }),
      joined('a'),
      joined('unsaved'),
      joined('next', { set: '/C.als', usedAt: 2 }),
    ],
    kept: [hosted('kept', { set: '/x.als' }), hosted('kept gone', { set: '/gone.als' })],
  }
  const cases: [set: LiveSet, plan: string, room?: string, more?: string][] = [
    [{}, 'start'],
    [{ room: 'unknown', path: '/x.als' }, 'start'],
    [{ room: 'a', path: '/a.ALS' }, 'resume', 'a'],
    [{ path: '/B.als' }, 'rejoin', 'b'],
    [{ room: 'a', path: '/B.als' }, 'rejoin', 'b'],
    [{ room: 'unsaved', path: '/B.als' }, 'rejoin', 'unsaved'],
    [{ room: 'a', path: '/x.als' }, 'copy', 'a', '/A.als'],
    [{ room: 'a' }, 'copy', 'a', '/A.als'],
    [{ room: 'gone', path: '/renamed.als' }, 'resume', 'gone', '/renamed.als'],
    [{ room: 'gone', path: '/other/gone.als' }, 'resume', 'gone', '/other/gone.als'],
    [{ room: 'gone', path: '/gone v2.als' }, 'resume', 'gone', '/gone v2.als'],
    [{ room: 'gone', path: '/x.als' }, 'copy', 'gone', '/gone.als'],
    [{ room: 'away', path: '/x.als' }, 'resume', 'away', '/x.als'],
    [{ room: 'away', path: '/y.als' }, 'copy', 'away', '/Volumes/Stick/x.als'],
    [{ room: 'old' }, 'start', 'old', 'live_version'],
    [{ path: '/C.als' }, 'rejoin', 'next'],
    [{ room: 'first', path: '/C.als', point: 'merged' }, 'rejoin', 'next'],
    [{ room: 'first', path: '/C.als', point: 'other' }, 'resume', 'first'],
    [{ room: 'kept', path: '/x.als' }, 'start', 'kept'],
    [{ room: 'kept', path: '/y.als' }, 'start', 'kept', '/x.als'],
    [{ room: 'kept gone', path: '/y.als' }, 'start', 'kept gone', '/y.als'],
  ]
  const check = async ([set, plan, room, more]: (typeof cases)[0]): Promise<void> => {
    const found = await matchSet(set, records, {
      live: { version: '12.1', edition: null },
      platform: 'darwin',
      stampOf: async (path) => (path in files ? stamp(files[path]!) : null),
      hasMerged: async (room, point) => room === 'next' && point === 'merged',
    })
    deepEqual(
      [found.plan, recordOf(found)?.room, found.original ?? found.moved ?? found.refused?.code],
      [plan, room, more],
    )
  }
  for (const each of cases) await check(each)

  // Saved since, perhaps on another computer: what the Sets say themselves counts.
  files['/B.als'] = files['/x.als'] = 4
  await check([{ room: 'unknown', path: '/B.als' }, 'start'])
  await check([{ room: 'a', path: '/B.als' }, 'copy', 'a', '/A.als'])
  await check([{ room: 'away', path: '/x.als' }, 'copy', 'away', '/Volumes/Stick/x.als'])
})
