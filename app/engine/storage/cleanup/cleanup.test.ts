import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import { existsSync, linkSync, readdirSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { sha256Hex } from '../../live/index.ts'
import { isOwnFile } from '../layout/index.ts'
import { DAY, StorageRig, failure, filesIn, intercept, sample } from '../storage.testing.ts'
import { planCleanup } from './cleanup-plan.ts'
import type { ScanItem } from './scan-storage.ts'

const samples = (...contents: string[]) =>
  Object.fromEntries(contents.map((content) => [sample(content), content]))
const fileRef = (content: string) => ({
  sha256: sha256Hex(content),
  name: `${content}.wav`,
  size: content.length,
})
const RENDER = { 'render/out/abc123.wav': 'render' }
const THEIRS = {
  'My Song/take.wav': 'take',
  'My Song/bounce.tmp': 'bounce',
  'render/out/Final mix.wav': 'mix',
  'ab/idea.part': 'idea',
  [`00/${sha256Hex('misplaced')}.wav`]: 'misplaced',
}

test("no cleanup touches the person's files, or the running session's", async (t) => {
  const rig = new StorageRig(t)
  const needed = { ...THEIRS, ...samples('in the document', 'playing', 'in an open session') }
  const spare = {
    ...samples('orphan', 'in an old session'),
    ...RENDER,
    [`${sample('cut')}.part`]: 'c',
  }
  rig.session('jam', 400 * DAY, [])
  rig.session(
    'open',
    5 * DAY,
    ['in an open session'],
    [join(rig.cache, sample('in an open session'))],
  )
  rig.running = {
    room: 'jam',
    name: 'Jam',
    doc: () => [{ props: { file: { sha256: sha256Hex('in the document') } } }],
    live: () => [{ props: { _path: join(rig.cache, sample('playing')) } }],
  }
  const service = await rig.start()
  const cleanups: Record<string, () => Promise<unknown>> = {
    hourly: () => rig.clock.runAsync('61 s'),
    asked: async () => {
      const caches = await rig.finish(service.clean({ what: 'caches' }))
      equal(caches, 'Removed 7 bytes (2 files): renders, captures and working files.')
      const old = await rig.finish(service.clean({ what: 'old-sessions' }))
      equal(old, 'Removed 23 bytes (2 files): files of sessions not opened for 30 days.')
    },
    'short disk': async () => {
      void service.transfers().space.whenFits(rig.cache, 2 * rig.disk.free, 'set')
      await rig.clock.runAsync('1 s')
      ok(rig.told.includes('Vantoro made room'))
    },
  }
  for (const [name, cleanup] of Object.entries(cleanups)) {
    rig.write(rig.cache, { ...needed, ...spare }, 100 * DAY)
    rig.session('old', 100 * DAY, ['in an old session'])
    await cleanup()
    deepEqual(filesIn(rig.cache), needed, name)
    if (name === 'hourly') deepEqual(readdirSync(join(rig.data, 'sessions')), ['jam', 'open'])
  }
  await rejects(rig.finish(service.clean({ what: 'session', id: 'jam' })), /Leave it first/)
  await rejects(rig.finish(service.clean({ what: 'session', id: '..' })), /Unknown cleanup/)
})

test("what can't be read just now counts neither as old nor as unused", async (t) => {
  for (const [call, ending] of [
    ['readdir', 'sessions'],
    ['readdir', join('sessions', 'song')],
    ['lstat', 'latest.json.gz'],
    ['readFile', 'latest.json.gz'],
  ] as const) {
    await t.test(`${call} of ${ending}`, async (one) => {
      const rig = new StorageRig(one)
      rig.session('song', DAY, ['vocal'])
      rig.write(join(rig.data, 'sessions/torn'), { 'latest.json.gz': 'no gzip' })
      rig.write(
        rig.cache,
        { ...samples('vocal', 'orphan'), [`${sample('cut')}.part`]: '' },
        50 * DAY,
      )
      let locked = true
      intercept(one, [call], (path) => locked && path.endsWith(ending) && failure('EACCES'))
      const { manager } = await rig.start()
      await rig.finish(manager.routine())
      deepEqual(filesIn(rig.cache), samples('vocal', 'orphan'))
      locked = false
      await rig.finish(manager.routine())
      deepEqual(filesIn(rig.cache), samples('vocal'))
    })
  }
})

test('what a saved Set plays from the storage folder stays, however old the session is', async (t) => {
  const rig = new StorageRig(t)
  renameSync(rig.data, rig.at('elsewhere'))
  symlinkSync(rig.at('elsewhere'), rig.data, 'junction')
  const inRack = ['in a rack', 'copied into the project', 'copied into another']
  const point = {
    set: rig.at('Song Project/Song.als'),
    doc: {
      nodes: [
        { props: { presetFiles: inRack.map(fileRef) } },
        { props: { file: fileRef('in a clip') } },
        { props: { file: fileRef('behind a link') } },
      ],
    },
    live: {
      nodes: [
        { props: { _path: join(rig.cache, sample('in a clip')) } },
        { props: { _path: join(rig.at('elsewhere/cache'), sample('behind a link')) } },
      ],
    },
  }
  const files = samples('in a rack', 'copied into another', 'in a clip', 'behind a link')
  const copies = {
    [sha256Hex('copied into the project')]: [rig.at('Song Project/a.wav')],
    [sha256Hex('copied into another')]: [rig.at('Other Project/a.wav')],
  }
  const index = { 'copies.json': JSON.stringify({ copies }) }
  rig.write(rig.cache, { ...files, ...samples('copied into the project'), ...index }, 400 * DAY)
  const stored = { 'latest.json.gz': gzipSync(JSON.stringify(point)) }
  rig.write(join(rig.data, 'sessions/song'), stored, 400 * DAY)
  const { manager } = await rig.start()
  for (let hour = 0; hour < 2; hour++) await rig.finish(manager.routine())
  deepEqual(filesIn(rig.cache), { ...files, ...index })
})

test('a session stays that can be opened again, or holds offline work which was never sent', async (t) => {
  const rig = new StorageRig(t)
  rig.listed.push('listed')
  for (const [room, pending] of Object.entries({
    sent: [],
    listed: [],
    unsent: [{ op: 'delete', id: 'abcd' }],
  })) {
    const point = { 'latest.json.gz': gzipSync(JSON.stringify({ pending })) }
    rig.write(join(rig.data, 'sessions', room), point, 400 * DAY)
  }
  const { manager } = await rig.start()
  await rig.finish(manager.routine())
  deepEqual(readdirSync(join(rig.data, 'sessions')), ['listed', 'unsent'])
})

test('a file stays that a session has announced and not uploaded yet', async (t) => {
  const rig = new StorageRig(t)
  const loop = { 'loops/out/01234567-89a/Looper loop.loop': 'bells' }
  rig.write(rig.cache, { ...loop, 'loops/out/01234567-89b/Looper loop.loop': 'uploaded' }, DAY)
  const owed = { at: { [sha256Hex('bells')]: join(rig.cache, Object.keys(loop)[0]!) } }
  rig.write(join(rig.data, 'sessions/song'), { 'owed.json': JSON.stringify(owed) })
  const service = await rig.start()
  await rig.finish(service.clean({ what: 'caches' }))
  deepEqual(filesIn(rig.cache), loop)
})

test('a file that a session takes up during a cleanup stays', async (t) => {
  const rig = new StorageRig(t)
  const files = samples('one', 'two')
  rig.write(rig.cache, files, 50 * DAY)
  const service = await rig.start()
  intercept(t, ['rm'], () => {
    for (const rel of Object.keys(files)) service.transfers().uses.touch(join(rig.cache, rel))
    return false
  })
  await rig.finish(service.clean({ what: 'old-sessions' }))
  equal(Object.keys(filesIn(rig.cache)).length, 1)
})

test('the usage by category and session, and the removal of one session', async (t) => {
  const rig = new StorageRig(t)
  rig.write(rig.cache, { ...samples('only', 'common', 'in a project'), ...RENDER, 'a/b.wav': 'b' })
  linkSync(join(rig.cache, sample('in a project')), rig.at('project.wav'))
  rig.session('one', DAY, ['only', 'common'], [join(rig.cache, sample('only'))])
  rig.session('two', 0, ['common'])
  const service = await rig.start()
  const { categories, sessions, linked, cap, capped, caches } = await rig.finish(service.usage())
  deepEqual(
    categories
      .filter(({ id }) => id !== 'sessions')
      .map(({ id, bytes, files }) => [id, bytes, files]),
    [
      ['session-files', 10, 3],
      ['renders', 6, 1],
      ['other', 1, 1],
    ],
  )
  deepEqual(
    sessions.map(({ id, files, shared }) => `${id} ${files} ${shared}`),
    ['two 0 6', 'one 4 6'],
  )
  deepEqual([linked, cap, capped, caches], [12, 20 * 2 ** 30, 16, 6])
  equal(
    await rig.finish(service.clean({ what: 'session', id: 'one' })),
    `Removed ${4 + sessions[1]!.state} bytes of this session from this computer.`,
  )
  const paths = [join(rig.cache, sample('only')), join(rig.data, 'sessions/one')]
  deepEqual([...paths, join(rig.cache, sample('common'))].map(existsSync), [false, false, true])
})

test('the cap and a need take what comes again first, then the longest unused', () => {
  const item = (path: string, ageMs: number, more: Partial<ScanItem> = {}): ScanItem => {
    const kind = { category: 'session-files', recreatable: false, leftover: false } as const
    return { ...kind, path, bytes: 100, usedAt: -ageMs, sessions: [], ...more }
  }
  const items = [
    item('newer', DAY),
    item('older', 2 * DAY),
    item('render', DAY / 2, { category: 'renders', recreatable: true }),
    item('just used', 300_000, { recreatable: true }),
    item('kept', 90 * DAY, { keep: 'needed' }),
  ]
  const plan = (options: { capBytes?: number; need?: number }) => {
    const always = { now: 0, keepDays: 30, sessionUsedAt: () => 0, running: null }
    return Array.from(
      planCleanup(items, { ...always, ...options }),
      ([{ path }, why]) => `${path}: ${why}`,
    )
  }
  deepEqual(plan({ capBytes: 500 }), [])
  deepEqual(plan({ capBytes: 440 }), ['render: cap', 'older: cap'])
  deepEqual(plan({ capBytes: 499, need: 101 }), ['render: cap', 'older: space'])
  deepEqual(plan({ need: 10_000 }), ['render: space', 'older: space', 'newer: space'])
})

test('own files are told by their whole name', () => {
  const own = [
    'copies.json.12.0123abcd.kestrin.tmp',
    `notesin/notesin-${'0a'.repeat(12)}.json.4711.part`,
    'render/effects/fx-0a1b.wav.4711.part',
    `${sample('a')}.asd`,
    'render\\warm.json',
  ]
  const foreign = [
    'copies.json.tmp',
    `x/${sample('a')}`,
    'shared/ktabcd/a.wav',
    'patches/Mine/a.amxd',
  ]
  deepEqual(
    [...own, ...foreign].filter((rel) => isOwnFile(rel)),
    own,
  )
})
