import { deepEqual, equal, rejects } from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { SHELL_FOLDERS, SYSTEMS, workstation } from '../../../../test/world/index.ts'
import { chooseInstall, describeInstall, findLiveInstalls, liveInstall } from './installs.ts'
import { allRunningLives, runningLives } from './running-lives.ts'
import { standardLives } from './standard-lives.ts'
import { closeCommand, closeLive } from './start-and-close.ts'
import { setUserLibrary, userLibraryOf, withUserLibrary } from './user-library.ts'
import { windowsDocuments } from './windows.ts'

for (const system of SYSTEMS) {
  test(`${system}: among Lives 11, 12.0 and 12.1 the one that runs is chosen, else the newest`, async (t) => {
    const { station, computer } = await workstation(t, system)
    const [, older, newer] = ['11.3.21', '12.0.25', '12.1.10'].map((name) => station.install(name))
    const installs = await findLiveInstalls(computer)
    deepEqual(
      installs.map(({ version }) => version),
      ['12.1.10', '12.0.25', '11.3.21'],
    )
    deepEqual(installs[0], {
      version: '12.1.10',
      prefsDir: newer!.prefsDir,
      userLibrary: newer!.userLibrary,
    })

    const cases = [
      [undefined, '12.1.10 newest'],
      ['12.0.25', '12.0.25 running'],
      ['12.0.3', '12.0.25 running'],
      ['12.2', '12.1.10 newest'],
      ['11.3.21', '12.1.10 newest'],
    ] as const
    for (const [version, expected] of cases) {
      const choice = chooseInstall(installs, version ? [{ version }] : [])!
      equal(`${choice.install.version} ${choice.why}`, expected)
    }
    equal(chooseInstall(installs.slice(2))?.install.version, '11.3.21')

    // Windows' lists tell no version: only the script's discovery file does.
    await station.open(older!)
    const [pid, program] = [older!.pid, older!.program]
    const version = system === 'darwin' ? { version: '12.0.25' } : {}
    deepEqual(await allRunningLives(undefined, computer), [{ pid, program, ...version }])
    computer.writeFile(
      '.kestrin/bridge.json',
      JSON.stringify({ port: 1, token: 'x', pid, live: '12.0.25' }),
    )
    equal(
      describeInstall((await liveInstall(undefined, computer))!, installs),
      `Ableton Live 12.0.25, the one that runs (User Library: ${older!.userLibrary}); also installed: Live 12.1.10, 11.3.21`,
    )
    await older!.quit()
    deepEqual(await runningLives({}, computer), [])

    const standard = await standardLives(computer, join(computer.homeDir, 'Applications'))
    deepEqual(
      standard,
      [older!, newer!].map((live) => ({ program: live.program, major: 12, product: 'suite' })),
    )
  })

  test(`${system}: an empty User Library entry is filled as Live writes it, a full one stays`, async (t) => {
    const { station, computer } = await workstation(t, system)
    const folder = join(computer.homeDir, 'Drums $& Bässe')
    const [empty, full] = [station.install('12.1'), station.install('12.0', { libraryIn: folder })]
    const [before, wanted] = [empty, full].map((live) =>
      readFileSync(live.file('Library.cfg'), 'utf8'),
    )
    equal(await userLibraryOf(empty.prefsDir), undefined)

    equal(await setUserLibrary(empty.prefsDir, full.userLibrary, computer), true)
    equal(readFileSync(empty.file('Library.cfg'), 'utf8'), wanted)
    equal(readFileSync(empty.file('Library.cfg.vantoro'), 'utf8'), before)
    equal(await userLibraryOf(empty.prefsDir), full.userLibrary)

    equal(await setUserLibrary(full.prefsDir, empty.userLibrary, computer), false)
    equal(readFileSync(full.file('Library.cfg'), 'utf8'), wanted)
    equal(existsSync(full.file('Library.cfg.vantoro')), false)
  })
}

test('the entry goes into a content library of any form, and into no file that is not understood', () => {
  const entry = (at: string): string =>
    `${at}<UserLibrary>\n${at}\t<LibraryProject Id="0">\n${at}\t\t<ProjectLocation />\n` +
    `${at}\t\t<ProjectName Value="Lib" />\n${at}\t\t<ProjectPath Value="/a" />\n` +
    `${at}\t</LibraryProject>\n${at}</UserLibrary>`
  const cases = [
    ['  <ContentLibrary/>', `  <ContentLibrary>\n${entry('  \t')}\n  </ContentLibrary>`],
    ['<ContentLibrary>\n</ContentLibrary>', `<ContentLibrary>\n${entry('\t')}\n</ContentLibrary>`],
    ['\t<UserLibrary><ProjectPath Value="" /></UserLibrary>', entry('\t')],
    ['<ContentLibrary><UserLibrary Id="2"/></ContentLibrary>', undefined],
    ['<Ableton/>', undefined],
  ]
  for (const [cfg, expected] of cases) equal(withUserLibrary(cfg!, '/a/Lib'), expected)
})

test("Windows' answers: an unknown variable, a failed PowerShell, a refused close", async (t) => {
  const { station, computer } = await workstation(t, 'win32')
  station.registry[SHELL_FOLDERS] = { Personal: '%NOWHERE%\\Documents' }
  equal(await windowsDocuments(computer), undefined)

  const live = station.install('12.1')
  await station.open(live)
  computer.commands.delete('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe')
  deepEqual(await allRunningLives(undefined, computer), [{ pid: live.pid }])

  await closeLive({ pid: 1234 }, computer)
  const denied = { code: 1, stdout: '', stderr: 'ERROR: Access\r\nis denied.\r\n' }
  computer.commands.set('C:\\Windows\\System32\\taskkill.exe', () => denied)
  await rejects(closeLive({ pid: live.pid }, computer), {
    name: 'LiveCloseError',
    message: 'ERROR: Access is denied.',
  })
})

test("an application's name can't leave its quotes in the request to close it", () => {
  const program = '/Applications/Live" \\ do shell script "x.app/Contents/MacOS/Live'
  deepEqual(closeCommand({ program }, 'darwin', {})?.args, [
    '-e',
    'quit app "Live\\" \\\\ do shell script \\"x"',
  ])
  equal(closeCommand({ program: '/usr/bin/live' }, 'darwin', {}), undefined)
})
