/*
 * Runs the script's install, update, rename and removal against real folders of a simulated
 * workstation, then reads the disk back to see what Live would find. A helper sets up one Live and
 * binds the install and state calls to its Remote Scripts folder. The crash and lock tests pass in
 * a disk whose changes are numbered, so that a chosen change can fail, hang or be refused as busy.
 * Their step numbers follow the order in which an update copies, renames and removes, and shift
 * when that order does.
 */
import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import { appendFileSync, cpSync, existsSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { SYSTEMS, preferencesWith, workstation } from '../../../../test/world/index.ts'
import type { InstallOptions } from '../../../../test/world/index.ts'
import { findLiveInstalls } from '../lives/index.ts'
import { renameSurfaces } from './former-name.ts'
import { REAL_DISK, installRemoteScript, installedScript } from './install-script.ts'
import type { ScriptDisk } from './install-script.ts'
import { removeRemoteScripts } from './remove-script.ts'
import { sameScriptFiles, scriptFiles } from './script-files.ts'

async function withLive(t: TestContext, system: 'win32' | 'darwin', options?: InstallOptions) {
  const made = await workstation(t, system)
  const live = made.station.install('12.1', options)
  const scripts = live.remoteScripts
  return {
    ...made,
    live,
    scripts,
    target: join(scripts, 'Vantoro'),
    state: async () => (await installedScript(scripts, made.computer)).state,
    // Retries pause on the computer's clock, so the install is run through the test's clock.
    install: (disk?: ScriptDisk) =>
      made.clock.finish(installRemoteScript(scripts, made.computer, disk)),
  }
}

/** `before` runs ahead of each change of the disk, with its number from 0. */
function watchedDisk(before: (step: number) => Promise<void> | void): ScriptDisk {
  let steps = 0
  // One counter serves copies, moves and removals alike, so a number is a place in the whole
  // update. When `before` throws, the change isn't made but its number is used up, and a retry
  // comes in under the next one.
  const watched =
    <Paths extends string[]>(change: (...paths: Paths) => Promise<void>) =>
    async (...paths: Paths) => (await before(steps++), change(...paths))
  return {
    copy: watched(REAL_DISK.copy),
    move: watched(REAL_DISK.move),
    remove: watched(REAL_DISK.remove),
  }
}

const locked = (): Error => Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' })

for (const system of SYSTEMS) {
  test(`${system}: the script reads "current" once installed, and "outdated" after one changed byte`, async (t) => {
    const { station, computer, target, state, install } = await withLive(t, system)
    computer.writeFile(join(station.shippedScript, 'KestrinNative-2.dll'), 'code')
    computer.writeFile(join(station.shippedScript, 'notes.txt'), '')
    equal(await state(), 'missing')
    deepEqual(await install(), { target, liveVersion: undefined, files: 3, updated: false })
    // The release file is left out of sameScriptFiles, so its changed byte shows only through
    // installedScript's own comparison of `release`. Each pass starts from "current" because the
    // install before it repaired the folder.
    for (const file of ['__init__.py', 'release.py', 'KestrinNative-2.dll']) {
      equal(await state(), 'current')
      appendFileSync(join(target, file), ' ')
      equal(await state(), 'outdated')
      equal((await install()).updated, true)
    }
  })

  test(`${system}: folder and slot of the former name move to the new one, never while a Live runs`, async (t) => {
    const ports = ['Keys In', 'Keys Out'] as const
    const { station, computer, live, scripts, state } = await withLive(t, system, {
      slots: ['Push', ['Kestrin', ...ports]],
    })
    cpSync(station.shippedScript, join(scripts, 'Kestrin'), { recursive: true })
    equal(await state(), 'outdated')
    // renameSurfaces asks twice whether a Live runs: before it changes anything, and again before
    // it deletes the former folder. The arguments answer in that order, and a question beyond them
    // gets false.
    const rename = async (...runs: boolean[]) =>
      renameSurfaces(await findLiveInstalls(computer), () => runs.shift() ?? false, computer)

    const before = live.preferences
    equal(await rename(true), undefined)
    deepEqual([readdirSync(scripts), live.preferences], [['Kestrin'], before])

    // A Live that started meanwhile may have loaded the former folder.
    deepEqual(await rename(false, true), {
      installed: [live.userLibrary],
      renamed: ['12.1'],
      removed: [],
    })
    deepEqual(live.preferences, preferencesWith(['Push', ['Vantoro', ...ports]]))
    // So may one whose settings aren't understood.
    const other = station.install('12.0')
    // Settings that can't be read make oldNameInSettings give undefined rather than false, and the
    // former folder goes only on a plain false.
    computer.writeFile(other.file('Preferences.cfg'), 'another layout')
    deepEqual((await rename())?.removed, [])

    rmSync(other.prefsDir, { recursive: true })
    deepEqual((await rename())?.removed, [live.userLibrary])
    deepEqual(
      [readdirSync(scripts), await state(), await rename()],
      [['Vantoro'], 'current', undefined],
    )
  })
}

test('killed or locked at any step, an update leaves the old script or the new one, never a mix', async (t) => {
  const { station, computer, clock, scripts, target, state, install } = await withLive(t, 'win32')
  const ship = async (mark: string) => {
    for (const file of readdirSync(station.shippedScript))
      appendFileSync(join(station.shippedScript, file), mark)
    return scriptFiles(station.shippedScript)
  }
  await install()
  let steps = 0
  await install(
    watchedDisk((step) => {
      steps = step + 1
    }),
  )
  // With two shipped files, steps 0 and 1 copy them, 2 parks the old folder, 3 moves the staged
  // one into place and 4 removes the parked one.
  equal(steps, 5)

  for (let at = 0; at < steps; at++) {
    for (const how of ['killed', 'failed', 'locked']) {
      // The old and the new files, either of which may be found afterwards. The mark is different
      // in each round, so the two sets never match by chance.
      const whole = [await scriptFiles(target), await ship(`# ${how} ${at}`)]
      const reached = Promise.withResolvers<void>()
      const disk = watchedDisk((step) => {
        // Nine refusals use up the first try and its 8 retries. From step 3 they cover steps 3 to
        // 11, and the move that puts the parked folder back succeeds as step 12.
        if (how === 'failed' && step === at) throw new Error('no space left')
        // As long as the retries of one rename last.
        if (how === 'locked' && step >= at && step < at + 9) throw locked()
        // A promise that never settles stops the update where it stands, with none of its cleanup
        // run. `reached` lets the test go on, as `ended` would never settle.
        if (how === 'killed' && step === at) return (reached.resolve(), new Promise(() => {}))
      })
      const ended = installRemoteScript(scripts, computer, disk).catch(() => {})
      await clock.finish(Promise.race([ended, reached.promise]))

      // Only a kill between the two renames leaves none.
      if (how === 'killed' && !existsSync(target)) deepEqual([at, await state()], [3, 'outdated'])
      else {
        const there = await scriptFiles(target)
        ok(
          whole.some((files) => isDeepStrictEqual(files, there)),
          `${how} at step ${at}`,
        )
      }
      // The next install also has to clear the staged or parked folder that the broken one left,
      // hence the check that only Vantoro remains.
      await install()
      deepEqual([await state(), readdirSync(scripts)], ['current', ['Vantoro']])
    }
  }
})

test("a busy folder is waited for, and a parked copy that Live holds doesn't block the next update", async (t) => {
  const { computer, clock, scripts, state, install } = await withLive(t, 'win32')
  const since = clock.monotonic()
  await install(
    watchedDisk((step) => (step >= 2 && step < 5 ? Promise.reject(locked()) : undefined)),
  )
  // Nothing was installed before, so step 2 already moves the staged folder into place. It is
  // refused three times, and flat pauses of 100 ms would add up to 300: the waits grow, as 100 +
  // 200 + 300.
  equal(clock.monotonic() - since, 600)

  computer.writeFile(join(scripts, 'Vantoro.old-0badf00d', 'KestrinNative.dll'), 'loaded')
  // No removal works here, so both the planted folder and the copy parked by this update stay
  // behind, and neither may fail the install.
  await install({ ...REAL_DISK, remove: () => Promise.reject(locked()) })
  equal(await state(), 'current')
  await rejects(install({ ...REAL_DISK, move: () => Promise.reject(locked()) }), { code: 'EBUSY' })
})

test('native modules that are never loaded here make no difference', () => {
  const mac = 'KestrinNative-0f0e0d0c-0000-4000-8000-00000000000a.dylib'
  const files = (...names: string[]) => ({
    py: 'p',
    bin: new Map(names.map((name) => [name, 'x'])),
  })
  // Modules there, modules shipped, platform, and whether they count as the same. All hashes are
  // equal, so only the names decide. A Mac module that is there but not shipped is ignored even on
  // a Mac, while one that is shipped but not there counts, except on Windows.
  const cases = [
    [['KestrinNative.dll'], [], undefined, true],
    [['KestrinNative-2.dll'], [], undefined, false],
    [['KestrinNative-2.dll'], [], 'darwin', true],
    [[mac], [], 'darwin', true],
    [[], [mac], 'darwin', false],
    [[], [mac], 'win32', true],
  ] as const
  for (const [there, own, platform, same] of cases) {
    equal(
      sameScriptFiles(files(...there), files(...own), platform),
      same,
      `${there.join()} / ${own.join()}`,
    )
  }
})

test('a removal lists what is locked, and follows no link', async (t) => {
  const { station, computer, scripts, target, install } = await withLive(t, 'win32')
  await install()
  const held = computer.writeFile(join(target, 'KestrinNative.dll'), 'loaded')
  computer.writeFile(join(target, '__pycache__', 'release.pyc'), '')
  symlinkSync(station.shippedScript, join(scripts, 'Kestrin'), 'junction')

  // Refuses the held file and the folders above it, as a system does with a loaded module.
  // Removing the Vantoro folder whole therefore fails, and the removal goes through it file by
  // file.
  const remove = (path: string) =>
    held.startsWith(path) ? Promise.reject(locked()) : REAL_DISK.remove(path)
  deepEqual(await removeRemoteScripts(scripts, remove), {
    removed: [join(scripts, 'Kestrin')],
    left: [held],
  })
  deepEqual(readdirSync(target), ['KestrinNative.dll'])
  // Had the link been followed, `__init__.py` would be gone from the shipped script, since that
  // file is deleted first.
  deepEqual(readdirSync(station.shippedScript), ['__init__.py', 'release.py'])
})
