import { deepEqual, equal, rejects } from 'node:assert/strict'
import { mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { windowsSubst } from '../../storage/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { checked, library } from '../content.testing.ts'
import { shareable } from './index.ts'
import { installedHere } from './shareable.ts'
import { LIST_KIND, copyInto, parseShareList, storePath } from './share-store.ts'
import { ShareDrive, noLetterText } from './share-drive.ts'
import { rerootShared } from './reroot.ts'

const [MiB, GiB] = [2 ** 20, 2 ** 30]

test('only a free letter is mapped, and a mapping that does not show is a refusal', async (t) => {
  const store = join(temporaryFolder(t), 'shared')
  const clock = new ManualClock()
  const listing = ['W:\\: => D:\\Work']
  const calls: string[] = []
  const computer = thisComputer({
    clock,
    platform: 'win32',
    run: async (_, [letter, target]) => {
      calls.push(letter ?? 'list')
      if (letter === 'Q:') return { code: 1, stdout: '', stderr: 'Access denied\r\n' }
      if (letter === 'J:') listing.push(`J:\\: => ${target!.toUpperCase()}\\`)
      return { code: 0, stdout: letter ? '' : listing.join('\r\n') }
    },
  })
  const subst = { ...windowsSubst(computer), present: async (letter: string) => letter === 'V' }
  const drive = new ShareDrive(store, subst, computer)

  const none = await drive.chooseLetter(['W', 'V', 'Q', 'K'])
  equal(
    'tried' in none && noLetterText(none.tried),
    "Vantoro's drive letter couldn't be made on this computer: Windows' subst refused Q: (Access denied); Windows' subst refused K: (it said nothing, and the letter isn't there); and W: is D:\\Work on this computer; V: is a drive (V:) on this computer",
  )
  deepEqual(await drive.chooseLetter(['W', 'J']), { letter: 'J' })
  deepEqual(
    calls.filter((call) => call !== 'list'),
    ['Q:', 'K:', 'J:'],
  )

  listing.splice(1, 1, 'J:\\: => E:\\Other')
  equal(await drive.ensure('j'), null)
  clock.run('30 s')
  equal(await drive.ensure('j'), 'J: is E:\\Other on this computer')

  const onMac = new ShareDrive(store, windowsSubst({ ...computer, platform: 'darwin' }), computer)
  deepEqual(
    [await onMac.ensure('W'), await onMac.chooseLetter()],
    ['a Mac has no drive letters', { tried: [] }],
  )
})

test("only the person's own folders of plain files are shareable, within the limits", () => {
  const wav = { 'a.wav': 1 }
  const options = {
    installed: installedHere({ PROGRAMFILES: 'C:\\Program Files', APPDATA: 'relative' }),
    own: ['C:\\Store'],
    marked: (folder: string) => folder === 'D:\\Marked',
  }
  const names = (libs: Parameters<typeof checked>[0], limits = {}) =>
    shareable(checked(libs), { ...options, limits }).map(({ name }) => name)
  deepEqual(
    names([
      library('D:\\Amps', { 'a.WAV': 64 * MiB, 'b.nam': 1 }),
      library('D:\\Empty', {}),
      library('D:\\Huge', { 'a.wav': 64 * MiB + 1 }),
      library('D:\\Notes', { ...wav, 'b.txt': 1 }),
      library('D:\\Bare', { ...wav, b: 1 }),
      library('D:\\Named', wav, { vendor: 'Somebody' }),
      library('D:\\Product', wav, { by: 'product' }),
      library('D:\\SPITFIRE Audio\\Strings', wav),
      library('D:\\Marked\\One\\Two\\Three', wav),
      library('c:\\program files\\Synth', wav),
      library('C:\\Store\\kt', wav),
      library('C:\\Store2', wav),
    ]),
    ['Amps', 'Store2'],
  )
  const sized = [1.5, 1, 0.4].map((size) => library(`D:\\${size}`, { 'a.wav': size * GiB }))
  deepEqual(names(sized, { fileBytes: Infinity }), ['1.5', '0.4'])
})

test('a list is refused with its reason, and no path leaves its face', () => {
  const file = { rel: 'Hats/a.wav', sha256: 'a'.repeat(64), size: 1, name: 'a.wav' }
  const many = (count: number, size = 1) =>
    Array.from({ length: count }, (_, n) => ({ ...file, rel: `${n}.wav`, size }))
  const unsafe = [
    '../a.wav',
    'a\\..\\..\\b',
    '/a',
    'C:a',
    'con.wav',
    'a/NUL',
    'a.',
    'a ',
    'a:stream',
    '',
  ]
  const cases: [files: unknown, why: string][] = [
    [{}, "it isn't a list of a share's files"],
    [[], 'it lists 0 files'],
    [many(4097), 'it lists 4097 files'],
    [[{ ...file, size: 64 * MiB + 1 }], "a file of its list isn't one"],
    [[{ ...file, size: -1 }], "a file of its list isn't one"],
    [[{ ...file, sha256: '../x' }], "a file of its list isn't one"],
    [[file, { ...file, rel: 'hats\\A.wav' }], 'it lists a file twice'],
    [many(33, 64 * MiB), 'its files are too big'],
  ]
  const parsed = (files: unknown) =>
    parseShareList(JSON.stringify({ v: 1, kind: LIST_KIND, files }))
  for (const [files, why] of cases) equal(parsed(files), why)
  equal(parseShareList('{'), "its list of files isn't JSON")
  for (const rel of unsafe) {
    equal(parsed([{ ...file, rel }]), "a file of its list isn't one", rel)
    deepEqual(
      [storePath('C:\\Store', 'kt', rel), storePath('C:\\Store', rel, 'a')],
      [null, null],
      rel,
    )
  }
  equal(storePath('C:\\Store', 'kt\\_', file.rel), 'C:\\Store\\kt\\_\\Hats\\a.wav')
})

test('a copy of another size leaves the old file, and nothing beside it', async (t) => {
  const dir = temporaryFolder(t)
  const [source, dest] = [join(dir, 'a.wav'), join(dir, 'face', 'b.wav')]
  mkdirSync(join(dir, 'face'))
  writeFileSync(source, 'new')
  writeFileSync(dest, 'old')
  await rejects(copyInto(source, dest, 4, thisComputer()), /a.wav isn't the size it was/)
  deepEqual([readFileSync(dest, 'utf8'), readdirSync(join(dir, 'face'))], ['old', ['b.wav']])
})

test('libraries in the store are regrouped by shared folder', () => {
  const inStore = library(
    'C:\\Store',
    { 'kta\\Drums\\Hats\\a.wav': 1, 'ktb\\_\\b.wav': 2, 'stray.wav': 4 },
    { missing: ['kta/drums/c.wav'] },
  )
  const faces = [
    { dir: 'kta\\Drums', name: 'unused' },
    { dir: 'ktb\\_', name: 'Bass' },
    { dir: 'ktc', name: 'Not read' },
  ]
  const { libs } = rerootShared(
    checked([library('D:\\Strings', { 'a.wav': 8 }), inStore]),
    'C:\\Store',
    faces,
  )
  deepEqual(
    libs.map(({ name, files, bytes, entries, missing }) => [
      name,
      files,
      bytes,
      ...entries.map(({ rel }) => rel),
      ...missing,
    ]),
    [
      ['Strings', 1, 8, 'a.wav'],
      ['Drums', 2, 1, 'hats/a.wav', 'c.wav'],
      ['Bass', 1, 2, 'b.wav'],
      ['Store', 1, 4, 'stray.wav'],
    ],
  )
  equal(libs[2]!.fp, library('D:\\Anywhere', { 'b.wav': 2 }).fp)
})
