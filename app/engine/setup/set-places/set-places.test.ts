import { deepEqual, equal, rejects } from 'node:assert/strict'
import { mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { factorySetPlaces, localSetName, makeSessionSet, placeSet } from './index.ts'
import { isLiveSet } from './new-set.ts'

const SET = '<Ableton MajorVersion="5"><LiveSet></LiveSet></Ableton>'

test("a peer's name becomes a legal file name, and never a path", () => {
  const cases: [string, win32: string | null, darwin: string | null, linux: string | null][] = [
    ['Mix: final?', 'Mix_ final_', 'Mix_ final?', 'Mix_ final?'],
    ['con.final', 'con_.final', 'con.final', 'con.final'],
    ['Song. .', 'Song', 'Song. .', 'Song. .'],
    ['../../up', '.._.._up', '_._.._up', '.._.._up'],
    ['..\\up', '.._up', '_.\\up', '..\\up'],
    ['...', null, null, null],
    ['é'.repeat(150), 'é'.repeat(150), 'é'.repeat(100), 'é'.repeat(121)],
    [`nul${' '.repeat(200)}x`, 'nul_', 'nul', 'nul'],
  ]
  for (const [name, ...expected] of cases) {
    const systems = ['win32', 'darwin', 'linux'] as const
    deepEqual(
      systems.map((system) => localSetName(name, system)?.name ?? null),
      expected,
    )
  }
})

test('a Set goes beside the current one, unless that name is taken or the path too long', async () => {
  const there = [
    '/m/Old Project/Ableton Project Info',
    '/m/Old Project/Jam.als',
    '/sets/Jam Project',
  ]
  const exists = async (path: string) => there.includes(path.replaceAll('\\', '/'))
  const place = async (name: string, current?: string, base = '/sets') => {
    const found = await placeSet({
      name,
      current,
      base,
      platform: 'win32',
      fs: { exists, isDir: exists },
    })
    return 'error' in found ? found.error : [found.path.replaceAll('\\', '/'), found.why]
  }
  deepEqual(await place('New', '/m/Old Project/Old.als'), ['/m/Old Project/New.als', undefined])
  deepEqual(await place('Jam', '/m/Old Project/JAM.als'), ['/m/Old Project/Jam.als', undefined])
  deepEqual(await place('Jam', '/m/Old Project/Old.als'), ['/sets/Jam-1 Project/Jam.als', 'taken'])
  const cut = 'n'.repeat(103)
  deepEqual(await place('n'.repeat(200)), [`/sets/${cut} Project/${cut}.als`, 'unsaved'])
  equal(await place('A long name', undefined, '/'.padEnd(200, 'x')), 'long')
})

test('makers that race for one place each get their own file, and overwrite none', async (t) => {
  const home = temporaryFolder(t)
  const [base, template] = [join(home, 'Sets'), join(home, 'factory.als')]
  writeFileSync(template, gzipSync(SET))
  const make = (name: string, avoid: string[] = [], from = template) =>
    makeSessionSet({ name, base, template: from, avoid }, thisComputer())
  mkdirSync(join(base, 'Jam Project'), { recursive: true })
  const own = join(base, 'Jam Project', 'Jam.als')
  writeFileSync(own, 'a song')
  const avoid = [join(base, 'Jam-1 Project', 'Jam.als')]
  const made = await Promise.all([make('Jam', avoid), make('Jam', avoid), make('Jam', avoid)])
  deepEqual(
    made.map((path) => relative(base, path)).sort(),
    [2, 3, 4].map((n) => join(`Jam-${n} Project`, 'Jam.als')),
  )
  equal(readFileSync(own, 'utf8'), 'a song')

  const before = readdirSync(base)
  await rejects(
    make('..', [], join(home, 'gone.als')),
    /couldn't put a new Set in .*Vantoro Set Project/,
  )
  deepEqual(readdirSync(base), before)
})

test("only a plain Set at the program's place counts as the factory Set", async (t) => {
  const places = ['C:\\Live 12\\Program\\Live.exe', '/A/Live.APP/Contents/MacOS/Live'].flatMap(
    factorySetPlaces,
  )
  deepEqual(places, [
    join('C:/Live 12/Resources/Builtin/Templates/DefaultLiveSet.als'),
    join('/A/Live.APP/Contents/App-Resources/Builtin/Templates/DefaultLiveSet.als'),
  ])
  const path = join(temporaryFolder(t), 'a.als')
  for (const [content, plain] of [
    [gzipSync(SET), true],
    [SET, false],
    [gzipSync(`${SET}kestrin&quot;`), false],
    [gzipSync('<Ableton />'), false],
  ] as const) {
    writeFileSync(path, content)
    equal(await isLiveSet(path), plain)
  }
})
