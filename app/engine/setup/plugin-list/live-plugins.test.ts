import assert from 'node:assert/strict'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { listedPlugins, runScanner, writeModules } from '../../../../stand-ins/live/index.ts'
import { runCommand } from '../../live/index.ts'
import type { RunCommand } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { LivePlugins } from './live-plugins.ts'
import { liveScannerPath } from './places.ts'

const SCANNER = join(import.meta.dirname, '../../../../stand-ins/live/scanner/main.ts')

function computerIn(t: TestContext, platform: NodeJS.Platform, run?: RunCommand) {
  const homeDir = temporaryFolder(t)
  const database = join(homeDir, 'Live-plugins-1.db')
  writeModules(database, [])
  const scans: (readonly string[])[] = []
  const computer = {
    platform,
    homeDir,
    pid: 7,
    env: { KESTRIN_LIVE_PLUGIN_DB: database, KESTRIN_LIVE_PLUGIN_SCANNER: SCANNER },
    run:
      run ?? (async (_: string, args: readonly string[]) => (scans.push(args), runScanner(args))),
  }
  const work = join(homeDir, 'live-plugins')
  const file = (path: string, content = 'code'): string => {
    mkdirSync(dirname(join(homeDir, path)), { recursive: true })
    writeFileSync(join(homeDir, path), content)
    return join(homeDir, path)
  }
  const sql = (text: string): unknown[] => {
    const db = new DatabaseSync(database)
    const rows = db.prepare(text).all()
    db.close()
    return rows
  }
  return { list: new LivePlugins({ computer, work }), computer, database, scans, work, file, sql }
}

test('a plug-in is scanned by a real process, listed once, and leaves nothing behind', async (t) => {
  let runs = 0
  const { list, database, work, file, sql } = computerIn(t, 'win32', (program, args, ms) => {
    runs++
    return runCommand(process.execPath, [program, ...args], ms)
  })
  const module = file('VST3/Synth.vst3')
  file('VST3/Other.vst3')
  utimesSync(module, 0x1000, 0x1000)
  const [first, second] = await Promise.all([list.add(module, 'vst3'), list.add(module, 'vst3')])
  const plugins = [{ name: 'Synth', vendor: 'Somebody', device: 'device:vst3:Synth' }]
  assert.deepEqual(first, { ok: true, already: false, plugins })
  assert.deepEqual([second, runs], [{ ok: true, already: true, plugins: [] }, 1])
  assert.deepEqual(listedPlugins(database, 'vst3'), ['Synth'])
  assert.equal(sql("SELECT 1 FROM plugin_modules WHERE fingerprint = '4:1000'").length, 1)
  assert.ok(list.has(module.toUpperCase()))
  assert.deepEqual([readdirSync(work), existsSync(module)], [[], true])

  sql('UPDATE plugin_domains SET enabled = 0')
  await list.add(module, 'vst3')
  assert.equal(sql('SELECT 1 FROM plugins').length, 1, 'the old rows are replaced')
})

test("a failed add leaves Live's database as it was", async (t) => {
  for (const [spoil, content, code, scanned] of [
    ['SELECT 1', '', 'unreadable', 2],
    ['UPDATE version SET version = 2', 'code', 'unavailable', 0],
    ['ALTER TABLE plugin_modules DROP COLUMN fingerprint', 'code', 'unavailable', 0],
    [
      "CREATE TRIGGER no BEFORE INSERT ON plugins BEGIN SELECT RAISE(FAIL, 'no'); END",
      'code',
      'failed',
      1,
    ],
  ] as const) {
    const { list, scans, file, sql } = computerIn(t, 'win32')
    sql(spoil)
    const result = await list.add(file('Synth.dll', content), 'vst2')
    assert.deepEqual([!result.ok && result.code, scans.length], [code, scanned], spoil)
    assert.deepEqual(sql('SELECT 1 FROM plugin_modules UNION SELECT 1 FROM plugin_domains'), [])
  }
})

const onMac = { skip: process.platform === 'win32' && 'Windows links no bundles' }

test('on macOS a bundle is scanned through a link, and then as a copy', onMac, async (t) => {
  const linked: boolean[] = []
  const { list, file } = computerIn(t, 'darwin', async (_, args) => {
    linked.push(lstatSync(join(args[3]!.replace('ktprobe=', ''), 'Pad.vst3')).isSymbolicLink())
    return linked.length === 1 ? { code: 139, stdout: '' } : runScanner(args)
  })
  const binary = file('Pad.vst3/Contents/MacOS/Pad')
  assert.ok((await list.add(join(binary, '../../..'), 'vst3')).ok)
  assert.deepEqual([linked, existsSync(binary)], [[true, false], true])
})

test("tidying takes out what is gone or Live's own by now, and never a row of Live's", async (t) => {
  const { list, database, file, sql } = computerIn(t, 'win32')
  const [gone, found, shared, kept] = ['Gone', 'Found', 'Shared', 'Kept'].map((name) =>
    file(`${name}.vst3`),
  )
  for (const module of [gone, found, shared, kept]) await list.add(module!, 'vst3')
  assert.equal(list.tidy(), 0)
  rmSync(gone!)
  writeModules(database, [
    { path: found!.toUpperCase(), format: 'vst3', group: 'system', names: ['Found'] },
    { path: 'x', format: 'vst3', group: 'custom', enabled: false, names: ['B', 'A'] },
  ])
  sql(
    "INSERT INTO plugin_domains SELECT 'system', module_id, '', 1 FROM plugins WHERE name = 'Shared'",
  )
  assert.equal(list.tidy(), 3)
  assert.deepEqual(
    list.ours().map(({ path }) => path),
    [kept],
  )
  assert.deepEqual(listedPlugins(database, 'vst3').toSorted(), ['Found', 'Kept', 'Shared'])
  assert.deepEqual([list.customOff('vst3'), list.customOff('vst2')], [['A', 'B'], []])
  assert.deepEqual([list.remove(kept!), list.remove(found!)], [true, false])
})

test('the scanner is that of the running Live, else the newest one', async (t) => {
  const { computer, file } = computerIn(t, 'win32')
  const [older, newer] = ['Live 12 Suite', 'Live 12 Beta', 'Live 11 Suite'].map((name, i) => {
    const path = file(
      `Ableton/${name}/Resources/Extensions/PluginScanner/Ableton Plugin Scanner.exe`,
    )
    utimesSync(path, i + 1, i + 1)
    return path
  })
  const env = { ProgramData: computer.homeDir }
  const running = [{ program: join(computer.homeDir, 'Ableton/Live 12 Suite\\Program\\Live.exe') }]
  assert.equal(await liveScannerPath({ ...computer, env }), newer)
  assert.equal(await liveScannerPath({ ...computer, env }, { running }), older)
  const wrong = { ...env, KESTRIN_LIVE_PLUGIN_SCANNER: join(computer.homeDir, 'none') }
  assert.equal(await liveScannerPath({ ...computer, env: wrong }), undefined)
})
