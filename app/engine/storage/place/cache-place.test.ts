import { deepEqual, equal } from 'node:assert/strict'
import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { cleanTarget } from '../disk/index.ts'
import { StorageRig, failure, intercept } from '../storage.testing.ts'
import { CachePlace, driveKindOf, onLetter, readPlace } from './index.ts'
import type { PlaceState } from './index.ts'

test('a look tells a lost drive, a lost folder and a locked one apart, and makes nothing', async (t) => {
  const rig = new StorageRig(t)
  const computer = thisComputer()
  let writeFails: string | undefined
  intercept(t, ['writeFile'], () => writeFails !== undefined && failure(writeFails))
  mkdirSync(rig.at('there'))
  const cases: [target: string, code: string | undefined, why: string | undefined][] = [
    ['/media/nobody/Stick/Files', undefined, 'drive'],
    [rig.at('gone'), undefined, 'folder'],
    [rig.at('there'), 'EROFS', 'denied'],
    [rig.at('there'), 'ENOSPC', undefined],
  ]
  for (const [index, [target, code, why]] of cases.entries()) {
    symlinkSync(target, rig.at(`link ${index}`), 'junction')
    writeFails = code
    const { path, missing } = await readPlace(rig.at(`link ${index}`), true, computer)
    deepEqual([path, missing?.why], [target, why])
  }
  equal(existsSync(rig.at('gone')), false)
})

test('a busy folder counts as missing only when seen twice; a look from before a restart never', async () => {
  const clock = new ManualClock()
  const fine: PlaceState = { path: '/e', linked: true, missing: null }
  const missing = { why: 'denied', drive: 'E:', path: '/e', code: 'EBUSY' } as const
  const busy = { ...fine, missing, unsure: true }
  const late = Promise.withResolvers<PlaceState>()
  const looks = [fine, busy, fine, busy, busy, late.promise, fine]
  const read = async () => looks.shift()!
  const place = new CachePlace('/home', { computer: thisComputer({ clock }), read })
  const seen: unknown[] = []
  place.on('change', (now) => seen.push(now.missing?.why ?? 'back'))
  for (let look = 0; look < 5; look++) seen.push((await place.check(), place.definite))
  const stale = place.check()
  await clock.runAsync(0)
  place.restartLooks()
  await place.check()
  late.resolve({ ...fine, missing })
  await stale
  deepEqual(seen, [true, false, true, false, 'denied', true, 'back'])
})

test("Windows' drives: their kind, another letter, and a junction's target", async () => {
  const kindOf = (path: string, stdout: string, code: number | null = 0) =>
    driveKindOf(path, { platform: 'win32', env: {}, run: async () => ({ code, stdout }) })
  const kinds = [kindOf('e:\\Files', 'noise\r\nremovable\r\n'), kindOf('\\\\nas\\music', '')]
  deepEqual(await Promise.all([...kinds, kindOf('E:\\', 'fixed', null)]), [
    'removable',
    'network',
    'unknown',
  ])
  deepEqual(
    ['E:\\Music', 'E:', '\\\\nas\\music'].map((path) => onLetter(path, 'f')),
    ['F:\\Music', 'F:\\', null],
  )
  deepEqual(
    ['\\\\?\\unc\\nas\\a', '\\??\\E:\\a', '\\\\?\\E:\\a'].map((raw) => cleanTarget(raw, 'win32')),
    ['\\\\nas\\a', 'E:\\a', 'E:\\a'],
  )
})
