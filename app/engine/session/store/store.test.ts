import { deepEqual, equal, ok } from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmdirSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { gzipSync } from 'node:zlib'
import { Doc, SONG_ID, keysBetween, noopLogger } from '@vantoro/core'
import type { DocOp, SyncClient } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { IdMap, Shadow, thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { Persistence, SessionStore } from './index.ts'
import type { ResumePoint } from './index.ts'
import { takenPoint } from './resume-point.ts'
import type { TakenPoint } from './resume-point.ts'

const DAY = 24 * 3600_000

const point = (id: string, prev?: string): ResumePoint => ({
  version: 3,
  id,
  ...(prev && { prev }),
  at: 1,
  seq: 1,
  doc: Doc.empty().snapshotView(),
  pending: [{ op: 'delete', id: 'gone' }],
  live: { nodes: [], orders: {} },
  ids: [['live', '__proto__']],
})

function room(t: TestContext) {
  const dir = temporaryFolder(t)
  const clock = new ManualClock(Date.now())
  const computer = thisComputer({ clock, homeDir: dir, env: {} })
  const warnings: string[] = []
  const log = { ...noopLogger, warn: (message: string) => void warnings.push(message) }
  const open = () => new SessionStore(dir, computer, log)
  return { dir, clock, computer, log, warnings, open, store: open() }
}

/** A writer whose Set's file exists, and whose first point is written. */
async function writer(t: TestContext) {
  const all = room(t)
  const { dir, clock, computer, log, store } = all
  const setFile = join(dir, 'Song Project', 'Song.als')
  mkdirSync(dirname(setFile))
  writeFileSync(setFile, 'first')
  const unsent: DocOp[] = []
  const client = { seq: 1, confirmedDoc: Doc.empty(), holds: () => [] }
  const status = { ready: true, changedAt: 0 }
  const [problems, solved]: [string[], string[]] = [[], []]
  const agreed = {}
  const persistence = new Persistence(
    {
      computer,
      clock,
      log,
      status,
      client: { ...client, unconfirmedEdits: () => unsent } as unknown as SyncClient,
      shadow: new Shadow(),
      ids: new IdMap(),
      problem: ({ code }) => problems.push(code),
      solved: ({ code }) => solved.push(code),
    },
    store,
    { instance: () => 'run', setPath: () => setFile, agreed: () => agreed, unshared: () => [] },
  )
  persistence.start()
  t.after(() => persistence.stop())
  await clock.runAsync('1 s')
  return { ...all, setFile, unsent, status, problems, solved, persistence }
}

test('a point that was kept apart is found by its id, and only the newest thirty stay', async (t) => {
  const { dir, store, open } = room(t)
  for (let n = 1; n <= 31; n++) {
    await store.saveLatest(takenPoint(point(`p${n}`, `before${n}`)))
    // By the store that wrote it, and by that of a later run.
    await (n % 2 ? store : open()).keepLeft()
    utimesSync(join(dir, `left-p${n}.json.gz`), n, n)
  }
  await store.saveLatest(takenPoint(point('a/b', 'last')))
  await store.keepLeft()
  deepEqual(await store.loadById('p2'), { ...point('p2', 'before2'), room: basename(dir) })
  const found = ['p1', 'p5', 'before3', 'last', 'a/b'].map((id) => store.loadById(id))
  deepEqual(
    (await Promise.all(found)).map((one) => one?.id),
    [undefined, 'p5', 'p3', 'a/b', undefined],
  )
  // A Set that is opened again and again, and never saved, goes on naming it.
  await store.renewLeft('p2')
  await store.saveLatest(takenPoint(point('p32', 'before32')))
  await store.keepLeft()
  deepEqual([(await store.loadById('p2'))?.id, await store.loadById('p3')], ['p2', null])
})

test('what changed since a point costs as much disk as it is long, and is part of it', async (t) => {
  const { dir, store, open } = room(t)
  const doc = Doc.empty()
  for (const [n, order] of keysBetween(null, null, 1000).entries()) {
    const track = { type: 'track', parent: SONG_ID, order, props: { kind: 'midi' } } as const
    doc.apply({ op: 'create', id: `track${n}`, ...track })
  }
  const take = (id: string): TakenPoint => ({
    ...takenPoint(point(id)),
    doc: doc.snapshotInPieces(),
  })
  const sizes = () => readdirSync(dir).map((name) => `${name} ${statSync(join(dir, name)).size}`)
  await store.saveLatest(take('p0'))
  const [whole] = sizes()
  for (let n = 1; n <= 5; n++) {
    doc.apply({ op: 'set', id: 'track7', props: { name: `take ${n}` } })
    await store.saveLatest(take(`p${n}`))
  }
  const [changes, ...others] = sizes()
  deepEqual(others, [whole])
  ok(Number(changes!.split(' ')[1]) < 2000, changes)

  const nameIn = (found: ResumePoint | null) =>
    found?.doc.nodes.find(({ id }) => id === 'track7')?.props.name
  const later = open()
  equal(nameIn(await later.loadById('p5')), 'take 5')
  // Kept apart, it is whole, and the next run begins with a whole one.
  await later.keepLeft()
  await later.saveLatest(take('p6'))
  deepEqual([nameIn(await open().loadById('p5')), sizes().length], ['take 5', 2])
  // Changes beside a point that they don't belong to.
  writeFileSync(join(dir, 'latest-changes.jsonl'), '["doc",["track7"],[]]\n{"base":"p0"}\n')
  equal(nameIn(await open().loadLatest()), 'take 5')
})

test('files that are missing, torn, of another format or of another session count as absent', async (t) => {
  const { dir, store, warnings } = room(t)
  deepEqual([await store.loadLatest(), await store.loadPaired(), warnings], [null, null, []])
  const writeLatest = (fields: object): void => {
    const json = JSON.stringify({ ...point('p'), ...fields })
    writeFileSync(join(dir, 'latest.json.gz'), gzipSync(json))
  }
  writeLatest({ room: 'waltz' })
  equal(await store.loadLatest(), null)
  writeLatest({ version: 4 })
  writeFileSync(join(dir, 'saved.json.gz'), 'torn')
  const sha = 'a'.repeat(64)
  const owed = { owed: [sha, sha.toUpperCase()], of: { [sha]: { kind: 'sample' } } }
  writeFileSync(join(dir, 'owed.json'), JSON.stringify(owed))
  deepEqual([await store.loadLatest(), await store.loadSaved()], [null, null])
  deepEqual(await store.loadOwed(), { owed: [sha], at: {} })
  equal(warnings.length, 3)
})

test('files that can be read only later are not taken for absent, at a start even after a minute', async (t) => {
  const { dir, clock, store } = room(t)
  const sha = 'a'.repeat(64)
  await store.saveLatest(takenPoint(point('p')))
  await store.saveOwed({ owed: [sha], at: {} })
  const held = ['owed.json', 'latest.json.gz'].map((name) => join(dir, name))
  for (const path of held) {
    renameSync(path, `${path}.there`)
    mkdirSync(path)
  }
  const loads = Promise.all([store.loadLatest({ starting: true }), store.loadOwed()])
  for (const path of held) {
    await clock.runAsync(path === held[0] ? '8 s' : '1 min')
    rmdirSync(path)
    renameSync(`${path}.there`, path)
  }
  const [latest, { owed }] = await clock.finish(loads)
  deepEqual([latest?.id, owed], ['p', [sha]])
})

test('ten copies of the Set stay for a week, and one that is held stays longer', async (t) => {
  const { dir, store } = room(t)
  const source = join(dir, 'Song.als')
  writeFileSync(source, 'set')
  const held = await store.keepReturnCopy(source, 1000)
  const release = store.holdReturnCopy(held)
  equal(basename(await store.keepReturnCopy(source, 1000)), '1000-1.als')
  for (let n = 0; n < 11; n++) await store.keepReturnCopy(source, DAY + n * 1000)
  deepEqual([readdirSync(join(dir, 'returns')).length, existsSync(held)], [11, true])
  release()
  const last = await store.keepReturnCopy(source, 9 * DAY)
  deepEqual(readdirSync(join(dir, 'returns')), [basename(last)])
})

for (const [what, isKept, change] of [
  ["Live's save as it quit is kept with the last point", true, () => {}],
  ['a file copied over the Set is not', false, (path: string) => utimesSync(path, 5, 5)],
] as const) {
  test(`after Live went, ${what}`, async (t) => {
    const { clock, store, setFile, status, persistence } = await writer(t)
    writeFileSync(setFile, 'saved at the end')
    change(setFile)
    clock.setWall(Date.now() + 1000)
    status.ready = false
    persistence.liveLost()
    await clock.runAsync('31 s')
    equal((await store.loadSaved())?.id, isKept ? (await store.loadLatest())!.id : undefined)
  })
}

test('a full disk is told until the point that it refused is written', async (t) => {
  const { clock, store, status, problems, solved } = await writer(t)
  const before = await store.loadLatest()
  const full = Object.assign(new Error('no space'), { code: 'ENOSPC' })
  const write = t.mock.method(store, 'saveLatest', () => Promise.reject(full))
  solved.length = 0
  status.changedAt = 1
  await clock.runAsync('3 s')
  deepEqual([[...new Set(problems)], solved], [['disk_full'], []])
  write.mock.restore()
  await clock.runAsync('3 s')
  deepEqual([solved, (await store.loadLatest())?.prev], [['disk_full'], before?.id])
})

test('the point of a save outlives a disk that is full just as the next one is written', async (t) => {
  const { clock, store, status, setFile } = await writer(t)
  const before = (await store.loadLatest())!
  writeFileSync(setFile, 'saved anew')
  const full = Object.assign(new Error('no space'), { code: 'ENOSPC' })
  t.mock.method(store, 'keepLeft', () => Promise.reject(full), { times: 1 })
  for (const changedAt of [1, 2, 3]) {
    status.changedAt = changedAt
    await clock.runAsync('10 s')
  }
  equal((await store.loadById(before.id!))?.id, before.id)
})

test('a point keeps a queued write as it was when a later one is joined into it', async (t) => {
  const { unsent, persistence } = await writer(t)
  const props = { volume: 0.1 }
  unsent.push({ op: 'set', id: 'master', props })
  const [taken] = persistence.point().pending
  props.volume = 0.9
  ok(taken?.op === 'set' && taken.props.volume === 0.1)
})
