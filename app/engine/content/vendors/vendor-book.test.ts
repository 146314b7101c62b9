/*
 * Runs the vendor book against a temporary folder tree, with a stubbed command runner in place of
 * the system's registry and plist tools. Each test makes its folders first, then builds a book for
 * one platform and asks it for libraries. The Windows test awaits a listing before it calls
 * `lookup` and `own`, because those answer from the list already read. Time moves only through a
 * manual clock, so the refresh after a minute needs no real waiting.
 */
import { deepEqual, equal } from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { regExe } from '../../../../test/world/index.ts'
import { vendorBook } from './index.ts'

const home = mkdtempSync(join(tmpdir(), 'vendors-'))
after(() => rmSync(home, { recursive: true }))
const make = (...folders: string[]): void =>
  folders.forEach((folder) => mkdirSync(join(home, folder), { recursive: true }))

/**
 * One complete entry, one without a ContentDir, and one nested a level too deep: only "Foo
 * Library" may come out.
 */
const REGISTRY = {
  'HKEY_LOCAL_MACHINE\\SOFTWARE\\Native Instruments\\Foo Library': {
    ContentDir: 'c:\\Müllers Klänge\\foo library\\',
    ContentVersion: '1.2',
  },
  'HKEY_LOCAL_MACHINE\\SOFTWARE\\Native Instruments\\No Folder': { ContentVersion: '2' },
  'HKEY_LOCAL_MACHINE\\SOFTWARE\\Native Instruments\\No Folder\\Deeper': {
    ContentDir: 'D:\\Deeper',
  },
}

test("on Windows the four vendors' libraries are found and named, and new ones after a minute", async () => {
  make(
    'Documents/Xfer/Serum Presets',
    'Documents/Xfer/Other',
    'Data/Arturia/Presets',
    'Data/Arturia/Pigments',
    'Public/Documents/Output/Arcade',
  )
  const clock = new ManualClock()
  const book = vendorBook({
    clock,
    platform: 'win32',
    homeDir: home,
    env: { PROGRAMDATA: join(home, 'Data'), PUBLIC: join(home, 'Public') },
    tempDir: home,
    run: async (_, args) => regExe(REGISTRY)(args),
  })
  const names = async () => (await book.libraries()).map(({ name }) => name).sort()
  deepEqual(await names(), [
    'Arturia Pigments',
    'Arturia Presets',
    'Foo Library',
    'Output Arcade',
    'Serum Presets',
  ])
  // The stored folder differs in case and ends in a backslash, yet matches. This library isn't
  // `deep`, so "Samples" isn't added to the name.
  deepEqual(book.lookup('C:\\Müllers Klänge\\Foo Library\\Samples'), {
    name: 'Foo Library',
    version: '1.2',
    vendor: 'Native Instruments',
  })
  // A `deep` library adds the path below its folder. The trailing slash is dropped first, so the
  // last 16 characters are exactly "Pigments/Factory".
  equal(
    book.lookup(join(home, 'Data/Arturia/Presets/Pigments/Factory/'))?.name,
    `Arturia Presets › ${join('Pigments', 'Factory')}`,
  )
  // A shared prefix isn't enough: the folder must be followed by a separator.
  equal(book.lookup('C:\\Müllers Klänge\\Foo Library 2'), null)
  const files = [
    'Data/Arturia/Pigments/a',
    'Data/Arturia/Presets/a',
    'Public/Documents/Output/Arcade/Presets/a',
    'Public/Documents/Output/Arcade/a',
  ]
  // Pigments owns its whole folder and Presets owns nothing, while Arcade's shared documents count
  // only below its "Presets" folder.
  deepEqual(
    files.map((file) => book.own(join(home, file))),
    [true, false, true, false],
  )

  make('Data/Output/Portal')
  // The new folder stays unseen while the list is under 60 s old; at 61 s the next call reads
  // again.
  equal((await names()).length, 5)
  clock.run('61 s')
  equal((await names()).length, 6)
})

test('on macOS libraries come from the preference files that name a whole path', async () => {
  make('Mac/Library/Preferences')
  const prefs = {
    Foo: '{"ContentDir":"/Libs/Foo"}',
    Relative: '{"ContentDir":"Macintosh HD:Libs"}',
    Broken: '<',
  }
  for (const name of Object.keys(prefs))
    writeFileSync(join(home, `Mac/Library/Preferences/com.native-instruments.${name}.plist`), '')
  const book = vendorBook({
    clock: new ManualClock(),
    platform: 'darwin',
    homeDir: join(home, 'Mac'),
    env: {},
    tempDir: home,
    // The plist files are empty; what counts is this answer, picked by the last argument, where
    // `plistJson` puts the file.
    run: async (_, args) => ({
      code: 0,
      stdout: Object.entries(prefs).find(([name]) => args.at(-1)!.endsWith(`.${name}.plist`))![1],
    }),
  })
  deepEqual(await book.libraries(), [
    { name: 'Foo', dir: '/Libs/Foo', vendor: 'Native Instruments' },
  ])
})
