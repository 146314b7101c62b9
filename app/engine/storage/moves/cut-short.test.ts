// Every kind of change of place, stopped dead before each of its writes in turn. The engine is then
// started again and again, each time stopped one write later, until a recovery runs through.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, renameSync } from 'node:fs'
import { symlink } from 'node:fs/promises'
import { test } from 'node:test'
import { isOwnFile } from '../layout/index.ts'
import { StorageRig, failure, filesIn, forever, intercept, sample } from '../storage.testing.ts'

const OWN = { [sample('kick')]: 'kick', [sample('bass')]: 'bass', 'copies.json': '{"copies":{}}' }
/**
 * Not one of the app's own files, so a move may copy it but must never remove it from a folder
 * that the person chose.
 */
const THEIRS = { 'My Song/take.wav': 'the only take' }
/**
 * Saved at the home path in the middle of the switch, where it is easiest to lose.
 */
const LATE = { [sample('late')]: 'late' }
const AFTERWARDS = { [sample('afterwards')]: 'afterwards' }

interface Change {
  /** Where the files are at first, and where they are to go; null is the home folder. */
  from: string | null
  to: string | null
  /** The folder is lost, and another place is chosen. */
  lost?: true
  /** The home path can't be linked, so the move undoes itself. */
  refused?: true
}

const CHANGES: Record<string, Change> = {
  'a move from the home folder': { from: null, to: 'b' },
  'a move between two folders': { from: 'a', to: 'b' },
  'a move home': { from: 'a', to: null },
  'a move from the home folder that undoes itself': { from: null, to: 'b', refused: true },
  'a move between two folders that undoes itself': { from: 'a', to: 'b', refused: true },
  'a choice of another folder': { from: 'a', to: 'b', lost: true },
  'a choice of this computer': { from: 'a', to: null, lost: true },
}

for (const [name, change] of Object.entries(CHANGES)) {
  test(`${name} loses nothing, wherever it and its recovery are cut short`, async (t) => {
    let writesLeft = Infinity
    let refusing = false
    // Lets `writesLeft` more writes through and leaves the next one hanging for good, like a
    // process that died. With 2 left, two pass and the third hangs, which takes the count to -1. A
    // negative count therefore means that something was cut short, while 0 means that the writes
    // just sufficed.
    const write = () => (writesLeft-- <= 0 ? forever() : undefined)
    intercept(t, ['mkdir', 'open', 'copyFile', 'rename', 'rm', 'rmdir', 'unlink', 'symlink'], write)

    const ends = new Set<string>()
    // Each round allows one write more, on a fresh rig, until the change itself settles. A
    // rejection counts as settling too, since a refused move ends that way.
    for (let cut = 0, ranThrough = false; !ranThrough; cut++) {
      writesLeft = Infinity
      const rig = new StorageRig(t)
      const place = (folder: string | null) => (folder === null ? rig.cache : rig.at(folder))
      const [from, to] = [place(change.from), place(change.to)]
      // Stays null for the home folder, which is how the service is told of it, while `to` is the
      // real path to compare with.
      const target = change.to && to
      let late = {}
      if (change.refused) {
        // Only a link at the home path itself fails. Links made elsewhere still work, so the move
        // gets as far as the switch before it is refused.
        rig.overrides.link = (leadsTo, path) =>
          refusing && path === rig.cache ? failure('EIO') : symlink(leadsTo, path)
      }
      // Saving the settings counts as a write as well, so cuts also fall just before and after it.
      rig.beforeSave = async () => write()
      const service = await rig.start()
      // The folder is put in use while still empty, and gets its files afterwards.
      if (change.from) await rig.finish(service.move(from, false))
      rig.write(from, { ...OWN, ...THEIRS })
      if (change.lost) renameSync(from, rig.at('away'))
      // `late` is filled only if the hook runs, so the comparison below expects the file only when
      // it was really written.
      rig.overrides.hooks!.between = () => rig.write(rig.cache, (late = LATE))

      writesLeft = cut
      refusing = true
      const running = change.lost ? service.choose(target, false) : service.move(target, false)
      void running.catch(() => {}).then(() => (ranThrough = true))
      await rig.clock.runAsync(0)
      // The recoveries may link again, so a refused move that was cut short can still end as
      // finished.
      refusing = false
      // The folder is used again before anything has looked at the journal.
      const used = writesLeft < 0 && !change.lost ? AFTERWARDS : {}
      rig.write(rig.cache, used)
      // Runs only if the change was cut. The first start hangs at its first write, the next at its
      // second, and so on, each finding what the one before left behind. The loop ends with the
      // first start that doesn't use up its writes.
      for (let writes = 0; writesLeft < 0; writes++) {
        writesLeft = writes
        await rig.start()
      }
      writesLeft = Infinity
      // The lost folder comes back, and one more start without a limit must leave everything
      // settled.
      if (change.lost) renameSync(rig.at('away'), from)
      await rig.start()

      const at = `cut before write ${cut}`
      const inUse = realpathSync(rig.cache)
      ends.add(inUse === to ? 'finished' : 'undone')
      ok(inUse === from || inUse === to, at)
      ok(!existsSync(rig.journal), at)
      equal(lstatSync(rig.cache).isSymbolicLink(), inUse !== rig.cache, at)
      equal(rig.stored.location ?? rig.cache, inUse, at)
      // A choice made while the folder is lost copies nothing, so the new place holds only what
      // was written since. In the other cases everything must have come along.
      const carried = change.lost && inUse === to ? {} : { ...OWN, ...THEIRS }
      const passing = /\.vantoro-|\.kestrin\.tmp$/
      const lasting = Object.entries(filesIn(inUse)).filter(([rel]) => !passing.test(rel))
      deepEqual(Object.fromEntries(lasting), { ...carried, ...late, ...used }, at)
      // Whatever the outcome, the person's own file stays in the folder that they had chosen.
      if (change.from) equal(filesIn(from)['My Song/take.wav'], 'the only take', at)

      const asides = readdirSync(rig.data).filter((entry) => /^cache\.(?!linktest)/.test(entry))
      const others = [from, to, ...asides.map((entry) => `${rig.data}/${entry}`)]
      for (const folder of others.filter((other) => other !== inUse && other !== rig.cache)) {
        // A folder out of use may keep own files only if it is offered as the old copy; otherwise
        // they would take up space without anyone being told.
        if (Object.keys(filesIn(folder)).some((rel) => isOwnFile(rel) && !rel.startsWith('.')))
          equal(rig.service.view().oldCopy?.path, folder, at)
      }
    }
    // Over all the cuts both outcomes must occur, which shows that some fell early enough to undo
    // the change and some late enough to finish it.
    deepEqual([...ends].sort(), ['finished', 'undone'])
  })
}

// The journal breaks off in the middle of its JSON. It is kept under another name, the person is
// told once, and the next move works as usual.
test('a damaged journal is set aside and blocks nothing', async (t) => {
  const rig = new StorageRig(t)
  rig.write(rig.data, { 'storage-move.json': '{"v":1,"cache":' })
  const service = await rig.start()
  deepEqual(rig.told, ["Vantoro couldn't finish changing where it keeps its files"])
  ok(readdirSync(rig.data).some((name) => name.startsWith('storage-move.json.damaged-')))
  const answer = await rig.finish(service.move(rig.at('b'), false))
  equal(answer, `Vantoro keeps its files in ${rig.at('b')} now.`)
})

test('a recovery that keeps failing gives up, and its copy is offered once the files are back', async (t) => {
  const rig = new StorageRig(t)
  rig.write(rig.cache, OWN)
  rig.overrides.hooks!.between = forever
  void (await rig.start()).move(rig.at('b'), false)
  await rig.clock.runAsync(0)

  rig.overrides.link = () => failure('EACCES')
  let held = true
  // Keeps the set-aside home folder from being put back or copied for as long as `held` is true,
  // so that neither finishing nor undoing can succeed.
  intercept(t, ['rename', 'copyFile'], (path) => held && path.includes('.old-') && failure('EBUSY'))
  await rig.start()
  // Nothing is told after 119 s, but the notice is there at 121 s, so the recovery gives up in
  // between.
  await rig.clock.runAsync('119 s')
  deepEqual(rig.told, [])
  await rig.clock.runAsync('2 s')
  const [notice] = rig.notices.values()
  ok(notice?.body.startsWith('Windows refused it (EACCES), so Vantoro stopped'))
  // The only whole copies are the one set aside and the new one.
  deepEqual(
    [rig.stored.kept?.map(({ path }) => path), rig.stored.abandoned],
    [[rig.at('b')], undefined],
  )

  held = false
  // With a folder standing at the home path, the files set aside have to be merged into it instead
  // of being renamed back.
  mkdirSync(rig.cache, { recursive: true })
  await rig.start()
  deepEqual(filesIn(rig.cache), OWN)
  deepEqual([rig.stored.kept, rig.service.view().oldCopy?.path], [undefined, rig.at('b')])
})

test('a recovery does not wait for a drive that hangs, and leaves its copy to be offered', async (t) => {
  const rig = new StorageRig(t)
  rig.write(rig.cache, OWN)
  rig.overrides.hooks!.copied = forever
  void (await rig.start()).move(rig.at('b'), false)
  await rig.clock.runAsync(0)
  // Looking at the new place hangs rather than fails, so the recovery has to get by without an
  // answer.
  intercept(t, ['lstat', 'stat', 'readdir'], (path) => path.startsWith(rig.at('b')) && forever())
  await rig.start()
  await rig.clock.runAsync('3 s')
  deepEqual([existsSync(rig.journal), rig.stored.abandoned?.[0]?.path], [false, rig.at('b')])
})

test('a recovery does not queue behind other work on the place, but comes back after 5 s', async (t) => {
  const rig = new StorageRig(t)
  const { work } = (await rig.start()).manager
  // A leftover with this name is what a recovery should merge into the home path.
  rig.write(`${rig.cache}.merge-1-0`, LATE)
  const other = Promise.withResolvers<void>()
  void work.run('old copy', () => other.promise)
  // Returns although the other work still holds its turn. That work ends right after, yet the file
  // arrives only with the retry at 5000 ms, not at 4999.
  await work.recover()
  other.resolve()
  await rig.clock.runAsync('4999 ms')
  deepEqual(filesIn(rig.cache), {})
  await rig.clock.runAsync('1 ms')
  deepEqual(filesIn(rig.cache), LATE)
})
