import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { projectFileName } from './file-names.ts'
import { freeName, safeFileName } from './index.ts'

test('a name from elsewhere becomes one that every system can store', () => {
  const long = 'x'.repeat(200)
  const cases: [string, string][] = [
    ['kick.wav', 'kick.wav'],
    ['a:b?.wav ', 'a_b_.wav'],
    ['tab\t\u0001 "loop" <2>|*.wav', 'tab__ _loop_ _2___.wav'],
    ['...', 'sample'],
    ['', 'sample'],
    ['/etc/..', 'sample'],
    ['../../x/kick.wav', 'kick.wav'],
    ['C:\\Windows\\System32\\kick.wav', 'kick.wav'],
    ['aux.wav', '_aux.wav'],
    ['Com1.aif.asd', '_Com1.aif.asd'],
    ['nul', '_nul'],
    ['com10.wav', 'com10.wav'],
    ['auxiliary.wav', 'auxiliary.wav'],
    [`${long}.aiff`, `${'x'.repeat(115)}.aiff`],
    [`${'x'.repeat(119)} and more`, 'x'.repeat(119)],
    [`${'ド'.repeat(100)}.wav`, `${'ド'.repeat(65)}.wav`],
    ['half \ud83d.wav', 'half \ufffd.wav'],
  ]
  for (const [name, safe] of cases) assert.equal(safeFileName(name), safe, name)
})

test('a sample in a deep project keeps a path that Live can open on Windows', () => {
  const name = `${'x'.repeat(115)}.wav`
  const longest = (depth: number, platform: NodeJS.Platform): number =>
    projectFileName(name, 'C'.repeat(depth), platform).length
  assert.deepEqual([longest(100, 'win32'), longest(180, 'win32')], [119, 69])
  assert.deepEqual([longest(240, 'win32'), longest(240, 'darwin')], [20, 119])
})

test('a new file takes a name that nothing has, not even a file being written', async (t) => {
  const dir = temporaryFolder(t)
  const free = (name: string): Promise<string> => freeName(dir, name, 'ab'.repeat(32))
  assert.equal(await free('kick.wav'), join(dir, 'kick.wav'))
  for (const name of ['kick.wav', 'kick (2).wav.part']) writeFileSync(join(dir, name), '')
  assert.equal(await free('kick.wav'), join(dir, 'kick (3).wav'))
  for (let n = 2; n <= 99; n++) mkdirSync(join(dir, `kick (${n}).wav`))
  assert.equal(await free('kick.wav'), join(dir, 'kick abababababab.wav'))
})
