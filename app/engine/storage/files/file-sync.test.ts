import assert from 'node:assert/strict'
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { basename, dirname, join, relative } from 'node:path'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import type { FileRef } from '@vantoro/core'
import { eventually } from '@vantoro/core/testing'
import { ApiError } from '../../access/index.ts'
import { sha256Hex } from '../../live/index.ts'
import { failure, intercept } from '../storage.testing.ts'
import { cachePath } from './content-cache.ts'
import { TestSession } from './session.testing.ts'
import type { TestPeer } from './session.testing.ts'

const refOf = (name: string, content: string): FileRef => ({
  sha256: sha256Hex(content),
  name,
  size: content.length,
})
const text = (path: string): string => readFileSync(path, 'utf8')
/** Without the progress, which is only told on a busy computer: these files are small. */
const states = ({ transfers }: TestPeer): string[] =>
  transfers
    .filter(({ state, bytes }) => state !== 'active' || bytes === 0)
    .map(({ id, state, bytes }) => `${id.split(':')[0]} ${state} ${bytes}`)

test('nothing of a shared name but letters and digits of its extension gets into the cache', () => {
  const hash = `ab12${'0'.repeat(60)}`
  const odd = `x${sha256Hex('../../evil').slice(1)}`
  const cases: [string, string, string][] = [
    [hash, 'Kick.WAV', `ab/${hash}.WAV`],
    [hash, 'loop.w-v', `ab/${hash}.wv`],
    [hash, 'no extension', `ab/${hash}`],
    [hash, 'ends in a dot.', `ab/${hash}`],
    [hash, 'taken for unfinished.part', `ab/${hash}`],
    [hash, 'a.wav/../../../x', `ab/${hash}.x`],
    [hash, 'a.averylongextension', `ab/${hash}.averylong`.slice(0, 3 + 64 + 10)],
    ['../../evil', 'a.wav', `${odd.slice(0, 2)}/${odd}.wav`],
  ]
  for (const [sha256, name, path] of cases) {
    assert.equal(cachePath('/cache', { sha256, name, size: 1 }), join('/cache', path), name)
  }
})

test('each content is transferred once, however many share or request it', async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben')]
  const paths = ['Music/kick.wav', 'Music/copy of kick.wav'].map((name) =>
    session.write(name, 'boom'),
  )
  const [kick, copy] = await Promise.all(paths.map((path) => ann.files.share(path)))
  assert.deepEqual(kick, refOf('kick.wav', 'boom'))
  assert.equal(copy!.sha256, kick!.sha256)
  assert.deepEqual(ann.api.noted, ['ask 1', 'put 4'])
  const ended = ann.transfers.filter(({ state }) => state === 'done').map(({ id }) => id)
  assert.deepEqual(ended.toSorted(), paths.map((path) => `up:${path}`).toSorted())

  const got = await Promise.all([ben.files.fetch(kick!), ben.files.fetch(kick!)])
  assert.deepEqual(got, [cachePath(ben.cache, kick!), got[0]])
  assert.equal(text(got[0]!), 'boom')
  assert.deepEqual(ben.api.noted, ['get'])
  assert.deepEqual(states(ben), ['down active 0', 'down done 4'])
  assert.equal(ben.transfers[0]!.id, `down:${kick!.sha256}`)

  // What the relay has is never sent again, and what is here is never fetched again.
  await session.share(ben, 'Ben/my kick.wav', 'boom')
  assert.deepEqual(ben.api.noted, ['get', 'ask 1'])
  assert.equal(states(ben).at(-1), 'up done 4')
  assert.equal(await session.join('ben').files.fetch(kick!), got[0])
  assert.deepEqual(await ben.files.missing([sha256Hex('x'), 'odd', kick!.sha256]), [
    sha256Hex('x'),
    'odd',
  ])
})

test('many small samples need few requests, and the smallest go first', async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann', { concurrency: 1 })
  const sizes = Array.from({ length: 60 }, (_, i) => 1 + ((i * 37) % 60))
  const refs: FileRef[] = []
  const asked = () =>
    ann.api.noted.reduce((sum, call) => sum + Number(/^ask (\d+)/.exec(call)?.[1] ?? 0), 0)
  // The first that is ready doesn't wait for the others to be; here it is sent only once they are.
  ann.api.before = () => eventually(t, () => asked() >= sizes.length)
  const paths = sizes.map((size) => session.write(`kit/${size}.wav`, 'x'.repeat(size)))
  await Promise.all(paths.map((path) => ann.files.share(path, undefined, (ref) => refs.push(ref))))
  const puts = ann.api.noted.filter((call) => call.startsWith('put'))
  assert.equal(puts.length, 60)
  // On a busy computer the files become ready in several groups, and each asks once.
  assert.ok(ann.api.noted.length - puts.length < 30, ann.api.noted.join())
  const order = puts.map((call) => Number(call.slice(4)))
  assert.deepEqual(
    order.slice(1),
    order.slice(1).toSorted((a, b) => a - b),
  )

  const ben = session.join('ben')
  await Promise.all(refs.map((ref) => ben.files.fetch(ref)))
  const gets = ben.api.noted.filter((call) => call === 'get')
  assert.equal(gets.length, 60)
  assert.ok(ben.api.noted.length < 70, ben.api.noted.join())
})

test('a take is shared only once it is whole', async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann', { settleMs: 60 })
  const take = join(session.folder, 'take.wav')
  writeFileSync(take, 'begin')
  const ready: FileRef[] = []
  const sharing = ann.files.share(take, undefined, (ref) => ready.push(ref))
  for (let i = 0; i < 8; i++) {
    await pause(20)
    appendFileSync(take, ' more')
    assert.equal(ready.length, 0)
  }
  const whole = text(take)
  assert.deepEqual(await sharing, refOf('take.wav', whole))
  assert.deepEqual(ready, [refOf('take.wav', whole)])

  // Written to again while it is sent: the relay refuses it, and what it has become is shared.
  ann.api.before = () => {
    ann.api.before = () => {}
    writeFileSync(take, 'another take')
  }
  writeFileSync(take, 'a second take')
  assert.deepEqual(await ann.files.share(take), refOf('take.wav', 'another take'))

  // Changed, though its date and size say otherwise.
  const vox = session.write('vox.wav', 'first')
  utimesSync(vox, 60, 60)
  await ann.files.contentOf(vox)
  session.write('vox.wav', 'other')
  utimesSync(vox, 60, 60)
  assert.deepEqual(await ann.files.share(vox), refOf('vox.wav', 'other'))
  assert.equal(ann.files.localPath(refOf('vox.wav', 'first')), null)

  let wanted = true
  writeFileSync(take, 'a third take')
  const unwanted = ann.files.share(take, () => wanted)
  const timer = setInterval(() => appendFileSync(take, '.'), 10)
  await pause(100)
  wanted = false
  assert.equal(await unwanted, null)
  clearInterval(timer)
})

test('a path that leads to a file only from where the app runs is never shared', async (t) => {
  const session = await TestSession.start(t)
  const { files } = session.join('ann')
  await assert.rejects(files.share(relative('', import.meta.filename)), { code: 'ENOENT' })
})

test('a sample of a project that somebody sent may be a link, but not to another kind of file', async (t) => {
  const session = await TestSession.start(t)
  const { files } = session.join('ann')
  const linkTo = (name: string): string => {
    const link = join(session.project(), `${name}.wav`)
    symlinkSync(session.write(name, name), link)
    return link
  }
  assert.equal((await files.share(linkTo('Kick.WAV')))?.name, 'Kick.WAV.wav')
  await assert.rejects(files.share(linkTo('id_rsa')), { code: 'ENOENT' })
})

test('a file that another program holds open is shared once released', async (t) => {
  const session = await TestSession.start(t)
  let held = true
  const hash = async (path: string): Promise<string> => {
    if (held && !path.endsWith('.part')) throw Object.assign(new Error('held'), { code: 'EBUSY' })
    return sha256Hex(text(path))
  }
  const ann = session.join('ann', { hash, waitBaseMs: 60_000, waitMaxMs: 60_000 })
  const waiting: unknown[] = []
  ann.files.on('waiting', (file) => waiting.push(file))
  const take = session.write('take.wav', 'take')
  const sharing = ann.files.share(take)
  await eventually(t, () => waiting.length > 0)
  ann.files.retryNow()
  await pause(20)
  assert.deepEqual(waiting, [{ path: take, name: 'take.wav' }])
  assert.equal(ann.transfers[0]!.detail, 'Waiting for Live to release the file')
  held = false
  ann.files.retryNow()
  assert.equal((await sharing)!.sha256, sha256Hex('take'))
  assert.deepEqual(states(ann), ['up waiting 0', 'up active 0', 'up done 4'])
  assert.ok(ann.transfers.every(({ id }) => id === `up:${take}`))

  // The take reader copies it through Live's own handle: only the whole sound counts.
  held = true
  const wav = Buffer.alloc(60)
  wav.write('RIFF')
  wav.writeUInt32LE(36 + 8, 4)
  wav.write('WAVEfmt ', 8)
  wav.write('data', 20)
  wav.writeUInt32LE(24, 24)
  let finished = false
  const readLocked = async (_path: string, dest: string): Promise<{ size: number }> => {
    writeFileSync(dest, finished ? wav : wav.subarray(0, 40))
    return { size: finished ? 60 : 40 }
  }
  const ben = session.join('ben', { hash, readLocked })
  const borrowing = ben.files.share(session.write('held.wav', 'unreadable'))
  await eventually(t, () => ben.transfers.length > 0)
  finished = true
  const ref = await borrowing
  assert.deepEqual([ref!.name, ref!.size], ['held.wav', 52])
  assert.equal(ref!.sha256, sha256Hex(wav.toString('latin1', 0, 52)))
  assert.deepEqual(readdirSync(join(ben.cache, 'locked')), [])
  assert.equal(ben.log.filter((line) => line.includes("Live's handle")).length, 1)
})

test('a path whose content changed is never used for the old content', async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann')
  const vox = session.write('vox.wav', 'first')
  const ref = (await ann.files.share(vox))!
  assert.equal(ann.files.localPath(ref), vox)
  assert.equal(ann.files.knownContent(vox), ref.sha256)
  // Only its date is another.
  utimesSync(vox, 1, 1)
  assert.equal(ann.files.localPath(ref), null)
  assert.deepEqual([await ann.files.fetch(ref), ann.files.localPath(ref)], [vox, vox])
  writeFileSync(vox, 'other')
  assert.deepEqual([ann.files.localPath(ref), ann.files.knownContent(vox)], [null, null])
  assert.equal(await ann.files.contentOf(vox), sha256Hex('other'))
  assert.equal(await ann.files.provide(ref, vox), false)
  const path = await ann.files.fetch(ref)
  assert.deepEqual([path, text(path)], [cachePath(ann.cache, ref), 'first'])
  // Live may play a cached file itself, and the person edit it.
  session.write(`ann/cache/${ref.sha256.slice(0, 2)}/${basename(path)}`, 'edited')
  assert.equal((await ann.files.share(path))!.sha256, sha256Hex('edited'))
  assert.deepEqual([ann.files.copyOf(path), ann.files.localPath(refOf('', 'edited'))], [null, path])
})

test("what isn't a sound gets no name in a project under which it could run", async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben')]
  const names = ['Kick.wav.lnk', 'Hat.WAV', 'Clap.aiff', 'Vox', 'desktop.ini']
  const copies = names.map(async (name) => {
    const ref = await session.share(ann, name, name)
    return basename(await ben.files.fetch(ref, session.project()))
  })
  const expected = ['Kick.wav.lnk_', 'Hat.WAV', 'Clap.aiff', 'Vox', 'desktop.ini_']
  assert.deepEqual(await Promise.all(copies), expected)
})

test("a project's copy takes no space, and editing it leaves the shared content right", async (t) => {
  const session = await TestSession.start(t)
  const ref = await session.share(session.join('ann'), 'vox.wav', 'first')
  const ben = session.join('ben')
  const project = session.project()
  const copy = await ben.files.fetch(ref, project)
  assert.equal(copy, join(project, 'Samples/Imported/Vantoro/vox.wav'))
  const cached = cachePath(ben.cache, ref)
  assert.equal(statSync(copy).ino, statSync(cached).ino)
  assert.deepEqual([ben.files.copyOf(copy), ben.files.copyOf(cached)], [ref.sha256, ref.sha256])
  assert.equal(ben.files.localPath(ref, project), copy)
  const index = { copies: { [ref.sha256]: [copy] } }
  assert.equal(text(join(ben.cache, 'copies.json')), JSON.stringify(index))

  // Another song's copy shares nothing with it.
  const elsewhere = await ben.files.fetch(ref, session.project('Other Project'))
  writeFileSync(copy, 'edited in place')
  assert.equal(text(elsewhere), 'first')
  rmSync(elsewhere)
  for (const engine of [ben, session.join('ben')]) {
    assert.equal(engine.files.localPath(ref, project), null)
    assert.equal(engine.files.localPath(ref), null)
  }
  const other = await ben.files.fetch(ref, project)
  assert.deepEqual([basename(other), text(other)], ['vox (2).wav', 'first'])
  assert.equal(text(copy), 'edited in place')
  assert.deepEqual([text(cached), await ben.files.fetch(ref, project)], ['first', other])

  // Shared, the edited copy stands for what it holds now.
  const edit = (await ben.files.share(copy))!
  assert.deepEqual(edit, refOf('vox.wav', 'edited in place'))
  assert.deepEqual(
    [ben.files.copyOf(copy), ben.files.localPath(edit, project)],
    [edit.sha256, copy],
  )
  await eventually(t, () => text(join(ben.cache, 'copies.json')).includes(edit.sha256))

  // The index of links is gone: a linked file counts only once it was read.
  writeFileSync(other, 'again')
  rmSync(join(session.folder, 'ben', 'storage-uses.json'), { force: true })
  const anew = session.join('ben')
  assert.equal(anew.files.localPath(ref), null)
  assert.equal(text(await anew.files.fetch(ref)), 'first')
})

test("file names from peers can't escape the project or overwrite a file in it", async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben', { uses: undefined! })]
  const project = session.project()
  const folder = join(project, 'Samples', 'Imported', 'Vantoro')
  session.write('Song Project/Samples/Imported/Vantoro/kick.wav', 'mine')
  const names = ['../../../../evil.als', '..\\..\\kick.wav', 'sub/kick.wav', 'aux.wav', '..']
  const refs = await Promise.all(
    names.map(async (name, i) => ({ ...(await session.share(ann, `${i}`, `their ${i}`)), name })),
  )
  const paths = await Promise.all(refs.map((ref) => ben.files.fetch(ref, project)))
  assert.deepEqual(
    paths.map((path) => dirname(path)),
    names.map(() => folder),
  )
  assert.deepEqual(readdirSync(folder).toSorted(), [
    '_aux.wav',
    'evil.als',
    'kick (2).wav',
    'kick (3).wav',
    'kick.wav',
    'sample',
  ])
  assert.deepEqual(
    paths.map(text),
    names.map((_, i) => `their ${i}`),
  )
  assert.equal(text(join(folder, 'kick.wav')), 'mine')
  assert.deepEqual(readdirSync(session.folder).includes('evil.als'), false)

  // An engine that ended early may not have recorded its copies: they are found by their content.
  rmSync(join(ben.cache, 'copies.json'))
  const anew = session.join('ben', { uses: undefined! })
  assert.deepEqual(await Promise.all(refs.map((ref) => anew.files.fetch(ref, project))), paths)

  for (const sha256 of ['../../../api/info', 'A'.repeat(64), '']) {
    await assert.rejects(ben.files.fetch({ sha256, name: 'x.wav', size: 1 }), { status: 400 })
  }
})

test('a file is as long as its reference says, also when that is nothing', async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann')
  const ben = session.join('ben', { giveUpMs: 0 })
  const empty = await session.share(ann, 'empty.wav', '')
  assert.equal(text(await ben.files.fetch(empty)), '')
  // Room was kept for what it says.
  const long = await session.share(ann, 'long.wav', 'long')
  await assert.rejects(ben.files.fetch({ ...long, size: 0 }), /longer than/)
})

test('a sample that a virus scanner holds gets into the project once it is released', async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben', { uses: undefined! })]
  const ref = await session.share(ann, 'kick.wav', 'kick')
  const cached = await ben.files.fetch(ref)
  const held = new Set<string>()
  intercept(t, ['open', 'copyFile'], (path) => {
    if (held.has(path) || (path !== cached && !path.endsWith('.part'))) return false
    held.add(path)
    return failure('EBUSY')
  })
  assert.equal(text(await ben.files.fetch(ref, session.project())), 'kick')
  assert.equal(held.size, 2)
})

test('names that some file systems treat as equal get separate files', async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben', { uses: undefined! })]
  const names = ['Snare.wav', 'snare.wav', 'caf\u00e9.wav', 'cafe\u0301.wav', 'hat.wav']
  const refs = await Promise.all(
    names.map((name, i) => session.share(ann, `Ann/${i}/${name}`, name)),
  )
  await Promise.all(refs.map((ref) => ben.files.fetch(ref)))
  // Left by an engine that ended while it copied; another computer still writes the other one.
  const [part, theirs] = [sha256Hex(hostname()), 'another'].map((computer) => {
    const name = `hat.wav.${computer.slice(0, 8)}.part`
    return session.write(`Song Project/Samples/Imported/Vantoro/${name}`, 'half')
  })
  const project = session.project()
  const paths = await Promise.all(refs.map((ref) => ben.files.fetch(ref, project)))
  assert.equal(new Set(paths.map((path) => path.normalize().toLowerCase())).size, 5)
  assert.deepEqual(paths.map(text), names)
  assert.deepEqual([existsSync(part!), text(theirs!)], [false, 'half'])
})

test('a Set plays the storage folder’s file when its project can’t be written into or is gone, or it has none', async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben')]
  const ref = await session.share(ann, 'kick.wav', 'boom')
  const [old, closed] = [session.project('Old Project'), session.project('Closed Project')]
  await ben.files.fetch(ref, old)
  // A cleanup has removed it, and only another song still has a copy.
  rmSync(cachePath(ben.cache, ref))
  assert.equal(await ben.files.fetch(ref), cachePath(ben.cache, ref))
  assert.equal(ben.files.localPath(ref), cachePath(ben.cache, ref))

  // A folder can't be made in it, whoever runs this test.
  session.write('Closed Project/Samples', '')
  assert.equal(await ben.files.fetch(ref, closed), cachePath(ben.cache, ref))
  assert.equal(ben.files.localPath(ref, closed), cachePath(ben.cache, ref))
  assert.equal(ben.files.localPath(ref, old), join(old, 'Samples/Imported/Vantoro/kick.wav'))

  // Renamed while Live is open: it doesn't begin anew at its old place.
  const renamed = join(session.folder, 'Renamed Project')
  assert.equal(await ben.files.fetch(ref, renamed), cachePath(ben.cache, ref))
  assert.equal(existsSync(renamed), false)
})

test('a stored file that was edited in place is never handed out as the original', async (t) => {
  const session = await TestSession.start(t)
  const [ann, ben] = [session.join('ann'), session.join('ben')]
  const ref = await session.share(ann, 'kick.wav', 'kick')
  const path = await ben.files.fetch(ref)
  await ben.uses.flush()
  for (const [peer, edit] of [[ben, 'loud'] as const, [session.join('ben'), 'longer'] as const]) {
    writeFileSync(path, edit)
    assert.equal(text(await peer.files.fetch(ref)), 'kick')
    // What the person made of it is kept.
    assert.equal(text(cachePath(ben.cache, refOf('kick.wav', edit))), edit)
    await peer.uses.flush()
  }

  // The app is killed soon after it linked the file into a project, and then the storage folder is moved.
  const snare = await session.share(ann, 'snare.wav', 'snare')
  writeFileSync(await ben.files.fetch(snare, session.folder), 'other')
  const cached = cachePath(ben.cache, snare)
  renameSync(cached, `${cached}.old`)
  copyFileSync(`${cached}.old`, cached)
  const later = Date.now() / 1000 + 60
  utimesSync(cached, later, later)
  assert.equal(text(await session.join('ben').files.fetch(snare)), 'snare')
})

test('a refusal fails a transfer; network errors are retried', async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann', { giveUpMs: 2000 })
  const failures = [new ApiError(503, 'restarting'), new Error('upload stalled')]
  ann.api.before = () => {
    const failure = failures.shift()
    if (failure) throw failure
  }
  await session.share(ann, 'kick.wav', 'boom')
  assert.equal(ann.api.noted.filter((call) => call.startsWith('put')).length, 3)

  // However long it went well before.
  ann.api.before = async () => {
    ann.api.before = () => {}
    await pause(2100)
    throw new Error('the line broke')
  }
  await session.share(ann, 'hours.wav', 'of work')

  ann.api.before = () => Promise.reject(new ApiError(413, 'file exceeds 5 bytes'))
  await assert.rejects(session.share(ann, 'long.wav', 'too long'), { status: 413 })
  assert.equal(ann.api.noted.filter((call) => call === 'put 8').length, 1)
  assert.equal(ann.transfers.at(-1)!.detail, "It's larger than the session server takes.")

  // Not sent yet: fetched as soon as it is.
  const ben = session.join('ben')
  const late = refOf('late.wav', 'later')
  const fetching = ben.files.fetch(late)
  await pause(250)
  ann.api.before = () => {}
  await session.share(ann, 'late.wav', 'later')
  assert.equal(text(await fetching), 'later')
  await assert.rejects(
    session.join('cleo', { giveUpMs: 50, announcedWaitMs: 10 }).files.fetch(refOf('never', 'x')),
    { status: 404 },
  )
  ben.files.stop()
  const ended = { message: 'the session ended' }
  await assert.rejects(ben.files.fetch(refOf('x', 'x')), ended)
  await assert.rejects(ben.files.share(import.meta.filename), ended)
})

test("files that nobody uploads don't block other downloads", async (t) => {
  const session = await TestSession.start(t)
  const ref = await session.share(session.join('ann'), 'long.wav', 'long'.repeat(1000))
  const ben = session.join('ben', { announcedWaitMs: 20_000 })
  const never = Array.from({ length: 8 }, (_, i) => ben.files.fetch(refOf(`${i}.wav`, `${i}`)))
  assert.equal(text(await ben.files.fetch(ref)).length, 4000)
  ben.files.stop()
  const ends = await Promise.allSettled(never)
  assert.ok(ends.every(({ status }) => status === 'rejected'))
})

test("high latency doesn't raise the number of concurrent downloads", async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann')
  const refs = await Promise.all(['a', 'b'].map((name) => session.share(ann, name, name)))
  const ben = session.join('ben', { concurrency: 1 })
  let [coming, most] = [0, 0]
  const download = ben.api.downloadBlob.bind(ben.api)
  ben.api.downloadBlob = (room, key, sha256, dest, options = {}) => {
    const turn = async (): Promise<void> => {
      await pause(550)
      await options.turn!()
      most = Math.max(most, ++coming)
      await pause(600)
    }
    const progress = (bytes: number): void => {
      coming--
      options.progress!(bytes)
    }
    return download(room, key, sha256, dest, { ...options, turn, progress })
  }
  await Promise.all(refs.map((ref) => ben.files.fetch(ref)))
  assert.equal(most, 1)
})
