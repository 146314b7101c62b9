import { deepEqual, equal, match } from 'node:assert/strict'
import { appendFileSync, readdirSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { SYSTEMS, workstation } from '../../../../test/world/index.ts'
import { installPlayer, installedPlayerBundle, playerState } from './index.ts'

for (const system of SYSTEMS) {
  test(`${system}: the Player is installed, found outdated, updated and removed`, async (t) => {
    const { station, computer, clock } = await workstation(t, system)
    const stateAfter = async (op: 'install' | 'uninstall') => {
      deepEqual(await clock.finish(installPlayer(op, computer)), { ok: true })
      return playerState(computer)
    }
    equal(await playerState(computer), 'unavailable')
    station.shipPlayer('1')
    deepEqual([await playerState(computer), await stateAfter('install')], ['missing', 'current'])
    station.shipPlayer('2')
    deepEqual([await playerState(computer), await stateAfter('install')], ['outdated', 'current'])
    equal(await stateAfter('uninstall'), 'missing')
  })
}

test("the setup program's exit codes become reasons, and a Player of the former name is outdated", async (t) => {
  const { station, computer, clock } = await workstation(t, 'win32')
  station.shipPlayer('1')
  const cases = [
    [1223, 'cancelled', "Windows' permission was not given"],
    [600_005, 'failed', "the player couldn't be copied into the VST3 folder (Windows error 5)"],
    [800_000, 'failed', "the player couldn't be removed"],
    [200_007, 'failed', 'the installer ended with 200007'],
    [2, 'failed', 'First line'],
  ] as const
  for (const [exit, code, reason] of cases) {
    station.playerSetup = { code: exit, stderr: '\r\nFirst line\r\nSecond line' }
    deepEqual(await clock.finish(installPlayer('install', computer)), { ok: false, code, reason })
  }
  computer.writeFile(
    'Common Files/VST3/Kestrin Player.vst3/Contents/x86_64-win/Kestrin Player.vst3',
    '1',
  )
  equal(await playerState(computer), 'outdated')
})

const onMac = { skip: process.platform === 'win32' && 'Windows has no file modes' }

test('on a Mac only a whole copy takes the place of the installed Player', onMac, async (t) => {
  const { station, computer, clock } = await workstation(t, 'darwin')
  station.shipPlayer('1')
  const [carried, bundle] = [computer.env.KESTRIN_PLAYER_VST3!, installedPlayerBundle(computer)]
  const [old, young] = [120, 10].map(
    (minutes) => `Kestrin Player.vst3.old-7-${clock.now() - minutes * 60_000}`,
  )
  for (const name of [old!, young!]) computer.writeFile(join(dirname(bundle), name, 'file'), '')
  symlinkSync('Info.plist', join(carried, 'Contents', 'Link'))
  const reasonOf = async () => {
    const result = await installPlayer('install', computer)
    deepEqual(readdirSync(dirname(bundle)), ['Kestrin Player.vst3', young])
    return result.ok ? '' : result.reason
  }

  equal(await reasonOf(), '')
  equal(statSync(join(bundle, 'Contents/MacOS/Kestrin Player')).mode & 0o777, 0o755)
  computer.writeFile(join(bundle, '.DS_Store'), 'view')
  computer.commands.set('xattr', (args) => {
    appendFileSync(join(args[2]!, 'Contents/Info.plist'), 'damage')
    return { code: 0, stdout: '' }
  })
  match(
    await reasonOf(),
    /couldn't be copied into .* \(the copy is not the player the app ships\)$/,
  )
  equal(await playerState(computer), 'current')

  rmSync(join(carried, 'Contents/MacOS'), { recursive: true })
  match(await reasonOf(), /^the file to install is not the Vantoro Player/)
})
