import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  PlaceGoneError,
  driveOf,
  goneCode,
  missingRefusal,
  missingTitle,
  missingWaitText,
} from './index.ts'
import { missingTrouble } from './place-missing.ts'
import type { MissingWhy, PlaceMissing } from './index.ts'

test('a path is on the drive that the person would name', () => {
  const cases: [NodeJS.Platform, string, string, string][] = [
    ['win32', 'e:\\Music\\Files', 'E:\\', 'E:'],
    ['win32', '\\\\nas\\music\\Vantoro', '\\\\nas\\music\\', '\\\\nas\\music'],
    ['win32', '\\Music', '\\', '\\'],
    ['darwin', '/Volumes/My Disk/Files', '/Volumes/My Disk', 'My Disk'],
    ['darwin', '/Users/ann/Volumes/x', '/', 'this computer'],
    ['linux', '/run/media/ann/USB/Files', '/run/media/ann/USB', 'USB'],
    ['linux', '/media/ann/USB', '/media/ann/USB', 'USB'],
    ['linux', '/mnt/usb/Files', '/mnt/usb', 'usb'],
  ]
  for (const [platform, path, root, name] of cases) {
    assert.deepEqual(driveOf(path, platform), { root, name }, path)
  }
})

test('a missing folder is described in whole sentences', () => {
  const missing = (why: MissingWhy, code = 'ENOENT'): PlaceMissing => {
    return { why, drive: 'E:', path: 'E:\\Files', code }
  }
  assert.equal(missingTitle(missing('denied')), "Vantoro can't use E:")
  assert.equal(
    missingWaitText(missing('folder')),
    'Waiting for the folder E:\\Files to be back: Vantoro keeps its files in it',
  )
  assert.equal(missingRefusal(missing('drive')), 'Connect E: first: Vantoro keeps its files on it.')
  assert.equal(
    missingRefusal(missing('drive', 'ETIMEDOUT')),
    "E: isn't answering. Try again in a moment.",
  )

  const cause = Object.assign(new Error('no such file'), { code: 'ENOENT' })
  const error = new PlaceGoneError(missing('drive'), cause)
  assert.deepEqual(
    [error.code, error.message, error.cause],
    ['EPLACEGONE', missingTrouble(missing('drive')), cause],
  )
})

test('only errors about the folder mark it as missing', () => {
  const codes = ['ENOENT', 'EACCES', 'EROFS', 'ENOSPC', 'EBUSY']
  const told = codes.map((code) => goneCode(Object.assign(new Error(code), { code })))
  assert.deepEqual(told, [true, true, true, false, false])
  assert.equal(goneCode(new Error('without a code')), true)
})
