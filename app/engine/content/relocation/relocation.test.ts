import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { deflateSync, gunzipSync, gzipSync, inflateSync } from 'node:zlib'
import { checked, library } from '../content.testing.ts'
import { chooseBase, proveRelocation, relocate, searchableState, shareToken } from './index.ts'

const TOKEN = shareToken('abc')
const BASE = String.raw`C:\Users\user\Music\Samples\Drums`
const MOVED = String.raw`W:\ktxj4bnp4pahh6uqkb\_\_\_\Drums`

const relocated = async (state: Buffer, base = BASE) =>
  relocate(await searchableState(state), [{ base, token: TOKEN }], 'W')

/** A file in the folder, in every spelling and encoding, the UTF-16 ones at odd offsets. */
function spellings(folder: string): Buffer {
  const file = `${folder}\\Kick.wav`
  const texts = [file, file.replaceAll('\\', '/'), JSON.stringify(file)]
  return Buffer.concat(
    texts.flatMap((text) => [Buffer.from(`${text}\0`), Buffer.from(`${text}\0`, 'utf16le')]),
  )
}

test('the token is the base32 of a SHA-256', () => {
  equal(TOKEN, 'ktxj4bnp4pahh6uqkbidpf3lrceoyagyndsylxvhfucd7wd4qacww')
})

test('every spelling is replaced in place, in the raw bytes and inside compressed blocks', async () => {
  const filler = Array.from(
    { length: 400 },
    (_, n) => `<knob id="${n}" value="${(n * n) % 97}"/>`,
  ).join('')
  const inner = (folder: string) => Buffer.concat([Buffer.from(filler), spellings(folder)])
  const [zlib, gzip] = [deflateSync(inner(BASE), { level: 1 }), gzipSync(inner(BASE), { level: 1 })]
  const damaged = Buffer.from(gzip)
  damaged[damaged.length - 8]! ^= 1
  const rest = Buffer.concat([damaged, Buffer.from(`${BASE}2\\Hat.wav`)])
  const raw = spellings(BASE.toLowerCase())
  const state = Buffer.concat([raw, zlib, gzip, rest])

  const made = await relocated(state)
  ok('data' in made)
  deepEqual(
    [made.data.length, made.blocks, made.count.get(BASE)],
    [state.length, 2, { direct: 6, compressed: 12 }],
  )
  const gzipAt = raw.length + zlib.length
  deepEqual(made.data.subarray(0, raw.length), spellings(MOVED))
  deepEqual(inflateSync(made.data.subarray(raw.length, gzipAt)), inner(MOVED))
  deepEqual(gunzipSync(made.data.subarray(gzipAt, gzipAt + gzip.length)), inner(MOVED))
  deepEqual(made.data.subarray(gzipAt + gzip.length), rest)
})

test('a base gets one face of its own length, or the reason why not', async () => {
  const cases: [base: string, expected: RegExp, state?: Buffer][] = [
    ['D:\\Drumkits', /^ktxj4bnp$/],
    ['D:\\Samples\\Größe', /^ktxj4bn\\Größe$/],
    ['D:\\My\\Drumkits', /^ktxj4bnp4\\_$/],
    [`D:\\${'x'.repeat(55)}`, /^kt\w{50}w__$/],
    ['D:\\Kits', /is too short/],
    ['D:\\Größenwahn\\Drums', /different lengths/],
    ['\\\\server\\share\\Drums', /different lengths/],
    ['D:\\', /isn't a folder/],
    [BASE, /doesn't name/, Buffer.from('nothing')],
    [
      `D:\\${'a'.repeat(40)}`,
      /zlib, \d+ bytes at 0\) can't be made as short/,
      deflateSync(`D:\\${'a'.repeat(40)}`),
    ],
  ]
  for (const [base, expected, state = spellings(base)] of cases) {
    const made = await relocated(state, base)
    match('why' in made ? made.why : made.faces.get(base)!, expected, base)
  }
})

test('the base is the highest folder named whole that holds no other library', async () => {
  const files = [`${BASE}\\Kick.wav`, `${BASE}\\Hats\\Open.wav`]
  const state = await searchableState(
    Buffer.from([...files, 'C:/Users', 'C:\\Users\\user\\Music'].join('\0')),
  )
  const cases: [files: string[], other: string, expected: RegExp][] = [
    [files, 'D:\\a.wav', /^C:\\Users$/],
    [files, 'c:/users/public/a.wav', /^C:\\Users\\user\\Music$/],
    [files, 'C:\\Users\\user\\Music\\a.wav', /Drums$/],
    [files, `${BASE}\\a.nki`, /doesn't name the folder/],
    [[...files, 'D:\\Kit\\a.wav'], 'D:\\a.wav', /aren't in one folder/],
  ]
  for (const [own, other, expected] of cases) {
    const chosen = await chooseBase(state, own, [other])
    match('why' in chosen ? chosen.why : chosen.base, expected)
  }
})

test('a relocated state must open the same files at their new place, and sound the same', () => {
  const [kit, strings] = [library(BASE, { 'Kick.wav': 5 }), library('D:\\Strings', { 'a.ncw': 9 })]
  const moved = [{ base: BASE, face: 'ktface\\Drums', files: kit.entries }]
  const at = (root: string, size = 5) => library(`${root}\\ktface\\Drums`, { 'Kick.wav': size })
  const good = [at('W:'), strings]
  const sounding = (sound: object) =>
    checked(good, { sound: { silent: false, peakDb: -6, ...sound } })
  const cases = [
    [checked(good), null],
    [checked([at('C:\\Store'), strings]), null],
    [checked([at('E:\\Linked'), strings]), null],
    [sounding({ peakDb: -7.5, bands: [-10, -90] }), null],
    [sounding({ peakDb: -8.9, selfMatch: false, selfDiffDb: 3 }), null],
    [sounding({ bands: [-12] }), 'it sounds different (2.0 dB apart, 1.5 allowed)'],
    [checked(good, { settled: false }), 'the plug-in was still loading when the check ended'],
    [checked([kit, strings]), "it didn't open Kick.wav at its new place"],
    [checked([at('W:', 6), strings]), "Kick.wav at its new place isn't the same file"],
    [checked([...good, kit]), 'it still opened kick.wav at its old place'],
    [
      checked(good, { absentPaths: [`${BASE}\\Hat.wav`] }),
      'it still looked for Hat.wav at its old place',
    ],
    [checked([at('W:')]), "the library Strings isn't opened as it was"],
    [
      checked(good, { windows: [{ title: 'Hm', text: 'Locate' }] }),
      "the plug-in showed a window it didn't before (Locate)",
    ],
    [checked(good, { silent: true }), 'it plays silence with the relocated state'],
  ] as const
  for (const [after, expected] of cases)
    equal(proveRelocation(checked([kit, strings]), after, moved, 'C:\\Store', 'W'), expected)
})
