import { deepEqual, equal, ok, rejects } from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  rmdirSync,
  symlinkSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { parseContentManifest } from '../../render/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import {
  ForeignSandbox,
  baseLines,
  inProgramsPlace,
  parseCheck,
  placesHere,
  sandboxFolderKind,
  stateLines,
  withAllowed,
} from './index.ts'
import type { SandboxCheck } from './index.ts'

const HOME = 'C:\\Users\\mia'
const TEMP = `${HOME}\\AppData\\Local\\Temp`
const SMUGGLED = `D:\\Libs\nroot ${HOME}\\Documents`
const windows = placesHere({
  platform: 'win32',
  env: { SYSTEMROOT: 'C:\\Windows', ProgramFiles: 'C:\\Program Files', TEMP },
  homeDir: HOME,
  dataDir: `${HOME}\\.kestrin`,
})
const mac = placesHere({
  platform: 'darwin',
  env: {},
  homeDir: '/Users/mia',
  dataDir: '/data/app/own',
})

test('drives, profiles and system folders are never opened, however they are spelled', () => {
  const cases = [
    [
      windows,
      "it isn't a whole path",
      ['C:', 'Libs', '/Users/mia/Documents', SMUGGLED, `\\\\?\\${HOME}`],
    ],
    [windows, 'it is a whole drive', ['c:/', '\\\\server\\share', 'D:\\Libs\\..']],
    [windows, 'it is a whole profile', [`${HOME}\\Music\\..\\`]],
    [windows, "it is Vantoro's own folder", [`${HOME}\\.kestrin\\cache`]],
    [windows, "it is Windows' own folder", ['C:\\WINDOWS\\Fonts']],
    [
      windows,
      "it holds other programs' or other people's things",
      ['C:\\Users', 'C:\\Program Files\\Common Files'],
    ],
    [windows, 'personal', [`${HOME}\\Documents`, `${HOME}\\AppData\\Roaming\\Vendor`]],
    [windows, 'plain', ['D:\\Libraries', 'C:\\Program Files\\Vendor', `${HOME}2\\Kit`]],
    [mac, 'it is a whole drive', ['/', '/Volumes/Samples']],
    [mac, "it is the system's own folder", ['/etc/ssh']],
    [mac, "it holds Vantoro's own folder", ['/data/app']],
    [mac, 'plain', ['/Volumes/Samples/Kontakt']],
  ] as const
  for (const [places, expected, folders] of cases) {
    for (const folder of folders) {
      const { kind, why } = sandboxFolderKind(folder, places)
      equal(why ?? kind, expected, folder)
    }
  }
  deepEqual(
    ['C:\\Program Files\\Vendor', 'D:\\Libs'].map((folder) => inProgramsPlace(folder, windows)),
    [true, false],
  )
})

test('a link opens nothing that its target may not', async (t) => {
  const dir = temporaryFolder(t)
  const [homeDir, link] = [join(dir, 'users', 'mia'), join(dir, 'link')]
  mkdirSync(join(homeDir, 'Documents', 'Kit'), { recursive: true })
  symlinkSync(join(dir, 'users'), link, 'junction')
  const computer = { ...thisComputer(), homeDir, dataDir: join(dir, 'own') }
  const places = placesHere(computer)
  const sandbox = new ForeignSandbox({
    computer,
    dir,
    places,
    tool: () => undefined,
    run: async () => ({ error: 'not run' }),
  })
  const folders = ['', 'mia', 'mia/Documents', 'mia/Documents/Kit'].map((name) => join(link, name))
  deepEqual(
    folders.map((folder) => [sandbox.kindOf(folder).kind, withAllowed([], folder, places).kind]),
    [
      ['never', 'never'],
      ['never', 'never'],
      ['personal', 'personal'],
      ['personal', 'personal'],
    ],
  )
  deepEqual(await Promise.all(folders.map((folder) => sandbox.mark(folder, 'nicnt'))), [
    false,
    false,
    false,
    true,
  ])
  rmSync(link)
  equal(sandbox.kindOf(link).kind, 'never', 'the disk is asked once')
})

test('the allowed list holds each folder once, and a full one still takes the newest', () => {
  deepEqual(withAllowed(['d:\\libs', 7, 'C:\\'], 'D:\\Libs\\', windows), {
    kind: 'plain',
    list: ['D:\\libs'],
    had: true,
  })
  const full = Array.from({ length: 70 }, (_, n) => `D:\\${n}`)
  const { list } = withAllowed(full, ' C:/Libs//Drums/ ', windows)
  deepEqual([list.length, ...list.slice(-2)], [64, 'D:\\63', 'C:\\Libs\\Drums'])
})

test('policy lines open marked libraries whole and everything else file by file', () => {
  const library = (root: string, by: string, present = 1) => ({ root, by, present })
  const check = parseCheck(
    `a log line\n${JSON.stringify({
      libraries: [
        library('D:\\Kit', 'nicnt'),
        library('D:\\Mine', 'folder'),
        library('D:\\Gone', 'registry', 0),
        library(HOME, 'nicnt'),
        library(SMUGGLED, 'nicnt'),
        ...['D:', 'D:.', '\\\\nas', `\\\\?\\${HOME}`].map((root) => library(root, 'nicnt')),
      ],
      files: [
        { path: 'D:\\Kit\\a.wav', lib: 0 },
        { path: 'd:/Mine/b.wav', lib: 1 },
        { path: `${HOME}\\.kestrin\\app.json` },
        { path: SMUGGLED },
      ],
      access: [
        { path: 'C:\\', how: 4 },
        { path: 'D:\\Skins', how: 4 },
        { path: 'D:\\a.cfg', final: 'E:\\a.cfg', how: 1, wrote: true },
        { path: 'D:\\b.cfg', how: 2, wrote: true },
      ],
    })}\nbye`,
  ) as SandboxCheck
  deepEqual(stateLines(check, windows), ['root D:\\Kit', 'file D:\\Mine\\b.wav'])
  deepEqual(
    baseLines(check, 'D:\\Nova.vst3', windows, () => true),
    [
      'root D:\\Nova.vst3',
      'root D:\\Kit',
      'file C:\\',
      'root D:\\Skins',
      'file D:\\a.cfg',
      'file E:\\a.cfg',
      'shadow D:\\a.cfg',
      'shadow E:\\a.cfg',
      'file D:\\b.cfg',
    ],
  )
  deepEqual(['} {', '{ no }'].map(parseCheck), [
    'the program said no manifest',
    "the program's manifest isn't JSON",
  ])
})

const NOVA = { format: 'vst3', module: 'D:\\Nova.vst3', name: 'Nova' } as const

function bench(t: TestContext) {
  const dir = temporaryFolder(t)
  const clock = new ManualClock()
  const program = {
    runs: 0,
    says: { loaded: true, access: [{ path: `${TEMP}\\plugabc123def.tmp`, how: 1 }] } as object,
  }
  const places = { ...windows, paths: mac.paths, dataDir: dir }
  const open = (): ForeignSandbox =>
    new ForeignSandbox({
      computer: thisComputer({ clock }),
      dir,
      places,
      temp: join(dir, 'cache'),
      temps: [TEMP],
      tool: () => 'render',
      run: async () => {
        program.runs++
        const manifest = parseContentManifest(JSON.stringify({ v: 1, ...program.says }))
        return typeof manifest === 'string' ? { error: manifest } : { manifest }
      },
    })
  return { dir, clock, program, open, file: join(dir, 'render', 'content', 'sandbox.json') }
}

test('a base is run once for a week, across restarts, unless the plug-in did not load', async (t) => {
  const { clock, program, open } = bench(t)
  const sandbox = open()
  await Promise.all([sandbox.base(NOVA), sandbox.base(NOVA)])
  await open().base(NOVA)
  equal(program.runs, 1)
  const { has } = sandbox.baseManifest(NOVA)!
  const scratch = 'c:/users/mia/appdata/local/temp/plug0f9e8d.tmp'
  deepEqual(
    [has(scratch), has(scratch, false), has(scratch.replace('plug', 'keys'))],
    [true, false, false],
  )

  clock.run('168 h')
  program.says = { loaded: false }
  deepEqual(
    [await sandbox.base(NOVA), await sandbox.base(NOVA), program.runs],
    [['file D:\\Nova.vst3'], ['file D:\\Nova.vst3'], 3],
  )
  program.says = { loaded: true }
  await rejects(
    sandbox.policy([NOVA]),
    /Nova's own files can't be known \(this render program can't say them/,
  )
})

test("a restart of the app has none of a large song's many plug-ins run again", async (t) => {
  const { program, open } = bench(t)
  const plugins = Array.from({ length: 150 }, (_, n) => ({ ...NOVA, module: `D:\\${n}.vst3` }))
  for (const sandbox of [open(), open()]) for (const plugin of plugins) await sandbox.base(plugin)
  equal(program.runs, plugins.length)
})

test('a policy holds the shared roots and nothing that a path could smuggle in', async (t) => {
  const { dir, open } = bench(t)
  const sandbox = open()
  let changes = 0
  sandbox.onKey(() => changes++)
  const marks = [
    [SMUGGLED, 'nicnt'],
    [`${HOME}\\Documents`, 'nicnt'],
    ['D:\\Mine', 'product'],
    [`${HOME}\\Documents\\Kit`, 'nicnt'],
  ] as const
  deepEqual(await Promise.all(marks.map(([root, by]) => sandbox.mark(root, by))), [
    false,
    false,
    false,
    true,
  ])
  sandbox.setAllowed(['D:\\A', SMUGGLED, 'D:\\B'])
  const policy = await sandbox.policy(
    [],
    ['deny D:\\A', 'temp C:\\', 'read D:\\c.wav', `file ${SMUGGLED}`],
  )
  deepEqual(readFileSync(policy.file, 'utf8').split('\n'), [
    'ktsandbox 1',
    `temp ${policy.temp}`,
    `deny ${join(dir, 'render')}`,
    `root ${HOME}\\Documents\\Kit`,
    `root ${join(dir, 'shared')}`,
    'root D:\\A',
    'root D:\\B',
    'read D:\\c.wav',
    '',
  ])
  await policy.done()
  ok(!existsSync(policy.folder))

  changes = 0
  sandbox.setAllowed(['d:\\b', 'd:\\a'])
  deepEqual([await sandbox.refreshKey(), changes], [policy.key, 0])
  sandbox.setAllowed([])
  deepEqual([(await sandbox.refreshKey()) === policy.key, changes], [false, 1])
})

test('an index that cannot be read is merged with what was learnt meanwhile', async (t) => {
  const { clock, open, file } = bench(t)
  await open().mark('D:\\Old', 'nicnt')
  renameSync(file, `${file}.away`)
  mkdirSync(file)
  const sandbox = open()
  await sandbox.mark('D:\\Meanwhile', 'nicnt')
  rmdirSync(file)
  renameSync(`${file}.away`, file)
  clock.run('1 h')
  await sandbox.mark('D:\\New', 'registry')
  deepEqual((await open().shared()).slice(0, 3).sort(), [
    'root D:\\Meanwhile',
    'root D:\\New',
    'root D:\\Old',
  ])
})
