import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { FileRef } from '@vantoro/core'
import { ApiError } from '../../storage/index.ts'
import type { FileSync } from '../../storage/index.ts'
import { captureRig, fileRef } from '../capture.testing.ts'
import { Samples } from './samples.ts'

const FILE = fileRef(1)
const CLIP = { view: 'arrangement', kind: 'audio', start: 0, length: 4 }

function begin(t: TestContext, files: Partial<FileSync>) {
  const rig = captureRig(t)
  const woken: string[] = []
  const samples = new Samples(
    rig.ctx,
    { refetchMs: 15_000, copyOf: () => null, ...files } as FileSync,
    {
      fetched(id) {
        if (id === null) return
        woken.push(id)
        // As the planner does while the file is missing.
        if (files.fetch && !samples.localPath(FILE)) queueMicrotask(() => samples.fetch(id, FILE))
      },
      active: () => true,
      project: () => null,
      savingFirst: () => false,
    },
  )
  for (const id of ['clip1', 'clip2']) rig.both(id, 'clip', 'audio', CLIP)
  const ask = (id: string, file = FILE): void => {
    rig.doc.apply({ op: 'set', id, props: { file } })
    samples.fetch(id, file)
  }
  return { ...rig, samples, woken, ask }
}

test('a file that the relay lacks is told once, asked for ever more rarely, and arrives by itself', async (t) => {
  const asked: number[] = []
  const { ask, clock, problems, solved, ctx } = begin(t, {
    localPath: () => (asked.length > 3 ? '/cache/file' : null),
    async fetch() {
      if (asked.push(clock.monotonic()) <= 3) throw new ApiError(404, 'not found')
      return '/cache/file'
    },
  })
  ask('clip1')
  ask('clip2')
  await clock.runAsync('1 s')
  assert.deepEqual([[...ctx.failed.keys()], solved], [['clip1', 'clip2'], []])
  await clock.runAsync('1 h')
  assert.deepEqual(asked, [0, 15_000, 45_000, 105_000])
  assert.deepEqual([problems.map(({ nodeId }) => nodeId), ctx.failed.size], [['clip1', 'clip2'], 0])
  assert.match(
    problems[0]!.message,
    /^file 1.bin couldn't be downloaded: .* tries again by itself\.$/,
  )
  assert.deepEqual(solved, problems)
})

test('a clip waits for no file that the session has replaced, and nobody is told of it', async (t) => {
  const first = Promise.withResolvers<string>()
  const { samples, ask, clock, problems, ctx } = begin(t, {
    fetch: (file) => (file === FILE ? first.promise : new Promise(() => {})),
    localPath: () => null,
  })
  ask('clip1')
  ask('clip1', fileRef(2))
  assert.deepEqual(samples.waiters(), ['clip1'])
  first.reject(new ApiError(404, 'not found'))
  await clock.runAsync('1 min')
  assert.deepEqual([problems, ctx.failed.size], [[], 0])
})

test('a refused download is tried again only on request', async (t) => {
  const fetch = t.mock.fn(() => Promise.reject(new ApiError(403, 'no')))
  const { samples, ask, clock, problems } = begin(t, { fetch, localPath: () => null })
  ask('clip1')
  await clock.runAsync('1 h')
  samples.retryNow()
  await clock.runAsync('1 h')
  assert.equal(fetch.mock.callCount(), 2)
  assert.deepEqual(
    problems.map(({ message }) => message),
    ["file 1.bin couldn't be downloaded: the session server refused it."],
  )
})

test('a path is the clip’s own while it is shared, and a former path names no file', async (t) => {
  const hashed = new Map<string, (ref: FileRef) => void>()
  const { samples, shadow, sets, dir, clock } = begin(t, {
    share: (path, _, ready) => new Promise(() => hashed.set(path, ready!)),
    knownContent: () => fileRef(9).sha256,
    lastContent: (path) => (path.endsWith('known.wav') ? FILE.sha256 : null),
  })
  for (const path of ['/old.wav', '/new.wav']) {
    shadow.get('clip1')!.props._path = path
    samples.share('clip1', path)
  }
  const answers = () => [
    samples.ownSample('clip1', '/new.wav', FILE),
    samples.ownDiffers('clip1', '/new.wav', FILE),
  ]
  hashed.get('/old.wav')!(fileRef(2))
  await clock.runAsync(0)
  assert.deepEqual(answers(), [true, false])
  hashed.get('/new.wav')!(fileRef(3))
  await clock.runAsync(0)
  assert.deepEqual([answers(), sets()], [[false, true], [{ file: fileRef(3) }]])

  const path = join(dir, 'FILE 1.bin')
  const ownWith = (text: string): boolean => {
    writeFileSync(path, text)
    return samples.ownSample('clip2', path, FILE)
  }
  assert.deepEqual([ownWith('x'), ownWith('xx')], [true, false])
  const accented = join(dir, 'cafe\u0301.wav')
  writeFileSync(accented, 'x')
  assert.ok(samples.ownSample('clip2', accented, { ...FILE, name: 'Caf\u00e9.wav' }))
  const known = join(dir, 'known.wav')
  writeFileSync(known, 'x')
  assert.ok(samples.ownSample('clip2', known, FILE))
})

test('a return waits for a sample that another program holds, not for one that macOS keeps from the app', async (t) => {
  const denied = Object.assign(new Error('not permitted'), { code: 'EPERM' })
  const { samples, ctx } = begin(t, { share: () => Promise.reject(denied) })
  for (const [platform, code] of [
    ['win32', 'EPERM'],
    ['darwin', 'refused'],
  ] as const) {
    Object.assign(ctx.computer, { platform })
    await assert.rejects(samples.refOf('clip1', '/Downloads/kick.wav'), { code })
  }
})

test('a stem that is bounced again while its upload after a return goes on is the new one for everybody', async (t) => {
  const uploaded = Promise.withResolvers<FileRef>()
  const share = t.mock.fn<FileSync['share']>(async () => fileRef(3))
  share.mock.mockImplementationOnce((_path, _wanted, ready) => {
    ready!(FILE)
    return uploaded.promise
  })
  const { samples, shadow, doc, sets, clock } = begin(t, { share })
  shadow.get('clip1')!.props._path = '/stem.wav'
  const file = await samples.refOf('clip1', '/stem.wav')
  doc.apply({ op: 'set', id: 'clip1', props: { file: file! } })
  uploaded.resolve(fileRef(3))
  await clock.runAsync(0)
  assert.deepEqual([file, sets()], [FILE, [{ file: fileRef(3) }]])
})

test('a copy in the cache is shared under the name that its file has in the session', async (t) => {
  const path = `/cache/${FILE.sha256}.bin`
  const { samples, doc, shadow, clock, sets } = begin(t, {
    share: async (_, __, ready) => (ready!({ ...FILE, name: basename(path) }), FILE),
    copyOf: () => FILE.sha256,
    lastContent: () => FILE.sha256,
  })
  doc.apply({ op: 'set', id: 'clip1', props: { file: FILE } })
  shadow.get('clip2')!.props._path = path
  samples.share('clip2', path)
  await clock.runAsync(0)
  assert.deepEqual(sets(), [{ file: FILE }])
})

test('only what may be a sound is shared, whatever file a Set that a stranger made names', async (t) => {
  const share = t.mock.fn((_path: string) => new Promise<null>(() => {}))
  const { samples, ids, inSession, problems } = begin(t, { share })
  const paths = ['/Recorded/take.WAV', '/Loops/old.rx2', '/ann/.ssh/id_rsa', '/ann/words.txt']
  const shared = (): unknown[] => share.mock.calls.map((call) => call.arguments[0])
  for (const path of paths) samples.share('clip1', path)
  assert.deepEqual(shared(), paths.slice(0, 2))
  assert.deepEqual(
    problems.map(({ message }) => message),
    ['id_rsa', 'words.txt'].map(
      (name) =>
        `${name} couldn't be shared yet: its name lacks the ending of a sound or video, such as ".wav".`,
    ),
  )
  await assert.rejects(samples.refOf('clip1', '/ann/.ssh/id_rsa'), { code: 'refused' })

  // What Live played in the last run may have come with the project.
  const nodes = paths.map((_path, n) => {
    inSession(`lost${n}`, 'clip', 'audio', CLIP)
    return { id: `lost${n}`, type: 'clip', parent: 'audio', props: { ...CLIP, _path } }
  })
  samples.rememberTakes(nodes, ids)
  samples.settleLostTakes()
  assert.deepEqual(shared(), [...paths.slice(0, 2), ...paths.slice(0, 2)])
})

test("a file that can't be read for a while is told once, and no more once it is shared", async (t) => {
  for (const code of ['ENOENT', 'EPERM']) {
    const failures = [1, 2].map(() => Object.assign(new Error(code), { code }))
    const { samples, shadow, clock, problems, solved, sets } = begin(t, {
      async share(_, __, ready) {
        const failure = failures.pop()
        if (failure) throw failure
        ready!(FILE)
        return FILE
      },
      missing: async () => [],
      lastContent: () => null,
    })
    shadow.get('clip1')!.props._path = '/take.wav'
    samples.share('clip1', '/take.wav')
    await clock.runAsync('1 s')
    assert.deepEqual([problems.length, solved.length], [1, 0])
    await clock.runAsync('5 min')
    assert.deepEqual([solved, sets()], [problems, [{ file: FILE }]])
  }
})

test('after a failed upload the relay is given what it lacks', async (t) => {
  const provide = t.mock.fn(async (_: FileRef, path: string) => path === '/cache/file')
  const { samples, shadow, clock, problems } = begin(t, {
    async share(_, __, ready) {
      ready?.(FILE)
      throw new ApiError(507, 'full')
    },
    localPath: () => '/cache/file',
    missing: async (wanted) => [...wanted],
    provide,
  })
  shadow.get('clip1')!.props._path = '/take.wav'
  samples.share('clip1', '/take.wav')
  await clock.runAsync('60 s')
  assert.match(problems[0]!.message, /^take.wav couldn't be shared yet: the session server is out/)
  assert.deepEqual(
    provide.mock.calls.map((call) => call.arguments[1]),
    ['/take.wav', '/cache/file'],
  )
})

test('clips without a file are told when there are more of them than before', (t) => {
  const { samples, clock, problems, edit } = begin(t, {})
  for (const found of [{}, {}, { file: FILE }]) {
    edit('clip1', found)
    samples.checkOffline()
    clock.run('4 s')
  }
  assert.deepEqual(
    problems.map(({ code, message }) => [code, message.slice(0, 13)]),
    [['media_missing', '2 audio clips']],
  )
})
