/*
 * Runs whole changes of place through the service, on real folders made by `StorageRig`. Time
 * passes only as `rig.clock` is run, and `intercept` makes chosen file calls fail, hang or go
 * elsewhere. Most tests start from `moved` or `withOldCopy`, then compare folder contents, stored
 * settings and messages. Hooks and intercepts have to be set before the call that they are to
 * disturb.
 */
import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { sha256Hex } from '../../live/index.ts'
import { MiB } from '../space/index.ts'
import { StorageRig, failure, filesIn, forever, intercept, sample } from '../storage.testing.ts'

/**
 * Each text here and in `THEIRS` is 4 bytes long. The byte counts expected below rest on that: 8
 * for these two files, 12 with the take.
 */
const OWN = { [sample('kick')]: 'kick', [sample('bass')]: 'bass' }
const THEIRS = { 'My Song/take.wav': 'take' }

/** The files were moved to "a". */
async function moved(t: TestContext) {
  const rig = new StorageRig(t)
  rig.write(rig.cache, OWN)
  const service = await rig.start()
  await rig.finish(service.move(rig.at('a'), false))
  return { rig, service, a: rig.at('a'), b: rig.at('b') }
}

/** "a" was away while "b" was chosen, and is back. */
async function withOldCopy(t: TestContext) {
  const { rig, service, a, b } = await moved(t)
  // With "a" renamed the home link leads nowhere, so "b" is chosen while the files can't be
  // reached. The tests that use this expect "a" to be offered as the old copy once it is back.
  renameSync(a, rig.at('away'))
  await rig.finish(service.choose(b, false))
  renameSync(rig.at('away'), a)
  await rig.clock.runAsync('30 s')
  return { rig, service, a, b }
}

test("a move leaves the person's things in their folder, and brings what was saved late", async (t) => {
  const { rig, service, a, b } = await moved(t)
  rig.write(a, THEIRS)
  mkdirSync(join(a, 'Empty'))
  symlinkSync(rig.root, join(a, 'Shortcut'), 'junction')
  // A file of the person's in "b" sends the move to the subfolder.
  rig.write(b, { 'notes.txt': 'notes' })
  const late = { [sample('late')]: 'late', 'My Song/late.wav': 'late take' }
  // Written after the sizes were added up: the message still says 12 bytes (kick, bass and take),
  // though the late files arrive too.
  rig.overrides.hooks!.between = () => rig.write(a, late)
  const to = join(b, 'Vantoro Cache')
  equal(
    await rig.finish(service.move(b, false)),
    `Moved 12 bytes to ${to}. Vantoro's folder points there now.`,
  )
  deepEqual(filesIn(to), { ...OWN, ...THEIRS, ...late })
  // Only the app's own files are cleared from "a". The person's files stay there as well as in the
  // copy, and so do the empty folder and the link.
  deepEqual(readdirSync(a), ['Empty', 'My Song', 'Shortcut'])
  deepEqual(readdirSync(join(a, 'My Song')), ['late.wav', 'take.wav'])
  deepEqual([rig.stored.location, service.view().location], [to, { path: to, custom: true }])
})

test('the home folder moves whole, but a file changed after its copy was made stays', async (t) => {
  const rig = new StorageRig(t)
  rig.write(rig.cache, { ...OWN, ...THEIRS, 'lyrics.txt': 'old' })
  // The new text is as long as the old one, 3 bytes each, so comparing sizes alone wouldn't notice
  // the change.
  rig.overrides.hooks!.copied = (rel) =>
    rel === 'lyrics.txt' && rig.write(rig.cache, { 'lyrics.txt': 'new' })
  await rig.finish((await rig.start()).move(rig.at('a'), false))
  const aside = readdirSync(rig.data).find((name) => name.startsWith('cache.old-'))!
  // The other files matched their copies and were cleared from the aside; the changed one is the
  // only copy of its text.
  deepEqual(filesIn(join(rig.data, aside)), { 'lyrics.txt': 'new' })
})

test('a download that goes on during the copy is no reason to move nothing', async (t) => {
  const rig = new StorageRig(t)
  const part = `${sample('long')}.part`
  rig.write(rig.cache, { ...OWN, [part]: 'lo' })
  const ended = { [sample('late')]: 'late' }
  // While the partial file is copied, it grows and another download ends. The finished file must
  // still be brought along; the partial one may stay at the 2 bytes copied first.
  rig.overrides.hooks!.copied = (rel) =>
    rel === part && rig.write(rig.cache, { ...ended, [part]: 'lon' })
  await rig.finish((await rig.start()).move(rig.at('a'), false))
  deepEqual(filesIn(rig.at('a')), { ...OWN, ...ended, [part]: 'lo' })
})

test('a move that is refused, or fails, leaves everything as it was', async (t) => {
  const { rig, service, a, b } = await moved(t)
  rig.write(rig.at('full'), { 'x.txt': '', 'Vantoro Cache/y.txt': '' })
  rig.write(rig.at('held'), { 'copies.json': '{}' })
  symlinkSync(a, rig.at('shortcut'), 'junction')
  let fails: ((path: string) => Promise<never> | false) | undefined
  // `fails` is read at each call, so one intercept serves all the cases, and it lets calls through
  // while `fails` is undefined.
  intercept(t, ['copyFile', 'rename', 'readdir'], (path) => fails?.(path))
  const on = (ending: string, code: string) => () =>
    (fails = (path) => path.endsWith(ending) && failure(code))
  // The first rows are refused before anything is copied; the later ones set up a failure of the
  // copy, of the switch or of the space check. The row that lowers the free space has to stay
  // last, because the loop resets only `fails`. With 256 MiB free and that much always left over,
  // not even 8 bytes fit.
  const cases: [string, RegExp, (() => unknown)?][] = [
    ['Vantoro', /^Type the whole path/],
    [join(rig.data, 'more'), /^Choose a folder outside/],
    [join(a, 'inner'), /^Choose a folder outside/],
    [rig.root, /^Choose a folder outside/],
    [rig.at('shortcut'), /^Choose a folder outside/],
    [rig.at('held'), /already holds Vantoro's files/],
    [rig.at('full'), /Vantoro Cache already holds other files/],
    [b, /^That drive filled up/, on(sample('kick'), 'ENOSPC')],
    [b, /couldn't be copied there \(EACCES\)/, on(`/a/${sha256Hex('kick').slice(0, 2)}`, 'EACCES')],
    [b, /^Live \(or another program\) has files/, on('/cache', 'EBUSY')],
    [b, /take 8 bytes, and it has 256 MB free/, () => (rig.disk.free = 256 * MiB)],
  ]
  for (const [folder, message, arrange] of cases) {
    arrange?.()
    await rejects(rig.finish(service.move(folder, false)), { message })
    fails = undefined
    // A data folder with nothing but `cache` in it shows that no journal, aside or test link was
    // left behind.
    deepEqual([filesIn(a), rig.stored.location, readdirSync(rig.data)], [OWN, a, ['cache']])
    ok(!existsSync(b), String(message))
  }
})

test('a drive pulled out during the copy is named, and its half copy is offered later', async (t) => {
  const { rig, service, a, b } = await moved(t)
  // The target vanishes after the first file, so the copy fails with "b" out of reach. It can't be
  // cleared then, only reported as a leftover.
  rig.overrides.hooks!.copied = () => renameSync(b, rig.at('away'))
  await rejects(rig.finish(service.move(b, false)), { code: 'move_gone', message: /copied to it/ })
  ok(!existsSync(b))
  renameSync(rig.at('away'), b)
  // Once the half copy is back under its path, it is offered as the old copy, while the files in
  // use are still whole.
  await rig.clock.runAsync('30 s')
  deepEqual([service.view().oldCopy?.path, filesIn(a)], [b, OWN])
})

test('a removable drive is asked about first', async (t) => {
  const rig = new StorageRig(t)
  const service = await rig.start({ platform: 'darwin' })
  await rejects(rig.finish(service.move('/Volumes/Stick/Files', false)), {
    code: 'storage_removable',
    message: /^“Stick” is an external drive\. While it isn't connected/,
  })
})

test('a choice adopts only a copy that this computer knows', async (t) => {
  const { rig, service, a, b } = await moved(t)
  // Taken before the folder is renamed: adopting it as "b" has to keep this id, as its marker came
  // along.
  const { id } = rig.stored
  ok(
    (await rig.finish(service.choose(b, false))).startsWith("Vantoro's files can be reached again"),
  )
  renameSync(a, b)
  // A marker alone isn't enough. This one is well formed, but its id isn't one that the settings
  // know.
  rig.write(rig.at('foreign'), { '.vantoro-files.json': '{"v":1,"id":"someone-elses"}' })
  symlinkSync(b, rig.at('shortcut'), 'junction')
  await rejects(rig.finish(service.choose(rig.at('foreign'), false)), /from another computer/)
  await rejects(rig.finish(service.choose(rig.at('shortcut'), false)), /reached through a link/)
  equal(
    await rig.finish(service.choose(b, false)),
    `Vantoro keeps its files in ${b} now: they were there already.`,
  )
  deepEqual([rig.stored.id, rig.stored.abandoned, service.missing], [id, undefined, null])
})

test("a home folder that can't be written is given up, not deleted", async (t) => {
  const rig = new StorageRig(t)
  rig.write(rig.cache, OWN)
  // Only a plain folder at the home path refuses writes. Once the path is a link, writes through
  // it succeed, so the choice of "b" can work.
  const isDenied = (path: string) =>
    path.startsWith(rig.cache) && lstatSync(rig.cache).isDirectory()
  intercept(t, ['writeFile'], (path) => isDenied(path) && failure('EACCES'))
  const service = await rig.start()
  deepEqual([service.missing?.why, service.view().location.missing?.own], ['denied', true])
  // Null stands for the home folder, which is the very one that can't be written.
  await rejects(rig.finish(service.choose(null, false)), /is the one it can't use now/)
  await rig.finish(service.choose(rig.at('b'), false))
  deepEqual([service.missing, filesIn(service.view().oldCopy!.path)], [null, OWN])
})

test("an old copy is offered, measured and removed around the person's files", async (t) => {
  const { rig, service, a, b } = await withOldCopy(t)
  deepEqual(filesIn(b), {})
  // Two files of 4 bytes each, and the marker, which is measured too.
  const size = 8 + lstatSync(join(a, '.vantoro-files.json')).size
  deepEqual(service.view().oldCopy, { path: a, drive: 'this computer', bytes: size })
  await rejects(rig.finish(service.move(a, false)), /is the old copy of Vantoro's files/)
  // The take is added after the first measurement and must not change the size: it is reported as
  // another file and outlives the removal.
  rig.write(a, THEIRS)
  equal(
    await rig.finish(service.oldCopyAction('measure')),
    `${size} bytes of Vantoro's files, 1 other file.`,
  )
  equal(
    await rig.finish(service.oldCopyAction('remove')),
    `Vantoro removed its files from ${a}. 1 other file there was left alone.`,
  )
  deepEqual(
    [filesIn(a), rig.stored.abandoned, service.view().oldCopy],
    [THEIRS, undefined, undefined],
  )
})

test('an old copy that has become the folder in use is not removed; a forgotten one is kept', async (t) => {
  const { rig, service, a, b } = await withOldCopy(t)
  renameSync(b, rig.at('away'))
  // The home path leads to "b", and "b" now leads to "a", so the old copy is in use by a
  // roundabout way that comparing paths wouldn't show.
  symlinkSync(a, b, 'junction')
  await rejects(rig.finish(service.oldCopyAction('remove')), /couldn't make sure that folder isn't/)
  await rig.finish(service.oldCopyAction('forget'))
  await rig.clock.runAsync('1 min')
  // Forgetting takes the copy off the offer but keeps it in the settings' kept list, and a minute
  // later its files are still there.
  deepEqual([filesIn(a), rig.stored.kept?.[0]?.path, service.view().oldCopy], [OWN, a, undefined])
})

test('a removal whose drive hangs is answered at once, and holds off other changes until it ends', async (t) => {
  const { rig, service, a } = await withOldCopy(t)
  const answers = Promise.withResolvers<void>()
  // The removal of a folder inside "a" waits until the test resolves `answers`, and then really
  // happens.
  intercept(t, ['rmdir'], (path, real) => path.startsWith(a) && answers.promise.then(real))
  await rejects(
    rig.finish(service.oldCopyAction('remove')),
    /Part of it is removed; the rest is still/,
  )
  await rejects(rig.finish(service.move(null, false)), /is still being removed/)
  answers.resolve()
  await rig.clock.runAsync(0)
  // One of the two files is left: the removal that was held up doesn't go on to the rest when the
  // drive answers. The next request has to finish it.
  equal(Object.keys(filesIn(a)).length, 1)
  ok((await rig.finish(service.oldCopyAction('remove'))).startsWith('Removed the old copy'))
  ok(!existsSync(a))
})

test('a sweep merges indexes once no session runs, and drops what an unchecked copy garbled', async (t) => {
  const rig = new StorageRig(t)
  const [kick, bass] = [sha256Hex('kick'), sha256Hex('bass')]
  const shares = 'render/content/shares.json'
  const entry = { list: kick, files: 1 }
  rig.write(rig.cache, { 'copies.json': JSON.stringify({ copies: { [kick]: ['/ours'] } }) })
  // This copy never passed the comparison. Its bass file holds "ba" instead of "bass", and its
  // indexes mix good entries with ones that don't fit.
  rig.write(`${rig.cache}.returning`, {
    [sample('kick')]: 'kick',
    [sample('bass')]: 'ba',
    'copies.json': JSON.stringify({ copies: { [kick]: ['/theirs'], [bass]: ['/b', 7], x: [] } }),
    [shares]: JSON.stringify({ v: 1, letters: ['W', 'w'], have: { ktabcd: entry, '..': entry } }),
  })
  rig.running = { room: 'jam', name: 'Jam', doc: () => [], live: () => [] }
  await rig.start()
  // During a session the kick file is brought over, but the store's `copies.json` is left alone
  // and no shares index appears.
  deepEqual(Object.keys(filesIn(rig.cache)).sort(), [sample('kick'), 'copies.json'].sort())
  rig.running = null
  await rig.clock.runAsync('61 s')
  // For the kick the store's own path wins. The bass entry is new and loses its 7; "x" is no hash,
  // "w" no capital letter and ".." no share face, so all three are dropped.
  deepEqual(filesIn(rig.cache), {
    [sample('kick')]: 'kick',
    'copies.json': JSON.stringify({ copies: { [kick]: ['/ours'], [bass]: ['/b'] } }),
    [shares]: JSON.stringify({ v: 1, letters: ['W'], have: { ktabcd: entry } }),
  })
  ok(!existsSync(`${rig.cache}.returning`))
})

test('a drive that hangs blocks neither the start, nor a choice, nor the stop', async (t) => {
  const { rig, a, b } = await moved(t)
  // The slash after the home path leaves calls on the path itself working, so that only what lies
  // behind the link hangs.
  const touches = (path: string) => path.startsWith(a) || path.startsWith(`${rig.cache}/`)
  intercept(t, ['stat', 'lstat', 'readdir', 'writeFile'], (path) => touches(path) && forever())
  const service = await rig.start()
  await rig.clock.runAsync('3 s')
  ok(service.view().volumes.length > 0)
  await rejects(rig.finish(service.clean({ what: 'caches' })), /isn't answering\. Try again/)
  equal((await rig.finish(service.usage())).unmeasured, true)
  await rig.clock.runAsync('1 min')
  deepEqual(rig.told, ["this computer isn't answering"])
  await rig.finish(service.choose(b, false))
  // Choosing another folder ends the trouble: nothing is missing, and the notice about the silent
  // drive is gone.
  deepEqual([service.missing, rig.notices.size], [null, 0])
  await service.stop()
  await rig.clock.runAsync('15 s')
  // No timer may outlive the stop, not even one that was waiting for a hanging call.
  equal(rig.clock.pending, 0)
})

test('a drive that returns under another name is found by its marker and its serial', async (t) => {
  const { rig, service, a } = await moved(t)
  // The system's folder of volumes is played by one of ours.
  const volumes = rig.at('Volumes')
  const ours = (path: unknown) => String(path).replace(/^\/Volumes/, volumes)
  const system = await import('node:fs/promises')
  const { stat, lstat, readdir, readFile, symlink, writeFile } = system
  for (const [call, real] of Object.entries({ stat, lstat, readdir, readFile, writeFile })) {
    intercept(t, [call as 'stat'], (path) => {
      if (!path.startsWith('/Volumes')) return false
      if (call === 'readFile') return readFile(ours(path), 'utf8')
      // The text is dropped and an empty file written, which is enough for this test.
      return call === 'writeFile' ? writeFile(ours(path), '') : (real as typeof stat)(ours(path))
    })
  }
  intercept(t, ['mkdir'], (path) => path.startsWith('/Volumes') && Promise.resolve())
  // The link has to lead to the test's own folder, because the system itself would look in the
  // true /Volumes.
  rig.overrides.link = (to, path) => symlink(ours(to), path)
  mkdirSync(join(volumes, 'Stick 1'), { recursive: true })
  renameSync(a, join(volumes, 'Stick 1', 'Files'))
  await service.stop()
  await system.unlink(rig.cache)
  // The home link still names "Stick", while the folder now lies on "Stick 1".
  symlinkSync('/Volumes/Stick/Files', rig.cache, 'junction')
  const { serial } = rig.stored
  // The marker on "Stick 1" fits, but the serial doesn't, so the files have to stay missing. Once
  // the right serial is back, 3 seconds are enough to find them.
  rig.stored = { ...rig.stored, serial: '1' }
  await rig.start()
  await rig.clock.runAsync('7 s')
  equal(rig.service.missing?.why, 'drive')
  rig.stored = { ...rig.stored, serial: serial! }
  await rig.clock.runAsync('3 s')
  deepEqual(rig.told, ['Vantoro found its files on Stick 1'])
  deepEqual([rig.service.missing, rig.stored.abandoned], [null, undefined])
})
