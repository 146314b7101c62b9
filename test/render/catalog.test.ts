import assert from 'node:assert/strict'
import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { PluginCatalog, defaultPluginDirs } from '../../app/engine/render/index.ts'
import type { PluginCatalogOptions, WantedPlugin } from '../../app/engine/render/index.ts'
import { classIdOf, installPlugin, pluginId } from '../../stand-ins/render/index.ts'
import { regExe, simulation } from '../world/index.ts'
import { simulatedStudio } from './studio.testing.ts'

const wanted = (name: string): WantedPlugin => ({ format: 'vst3', id: pluginId(name), name })

async function setUp(t: TestContext, options: Partial<PluginCatalogOptions> = {}) {
  const { ann, clock, folder } = await simulatedStudio(t)
  const newCatalog = () =>
    new PluginCatalog({ computer: ann, file: join(folder, 'render', 'catalog.json'), ...options })
  let seen = 0
  /** The modules scanned since the last call. */
  const scans = (): string[] => {
    const fresh = ann.render.started.slice(seen)
    seen += fresh.length
    return fresh.map(({ args }) => basename(args[1]!))
  }
  return { render: ann.render, clock, catalog: newCatalog(), newCatalog, scans }
}

test('a plug-in is found by its name; each module is scanned once, also one that hangs', async (t) => {
  const { render, clock, catalog, newCatalog, scans } = await setUp(t, { maxLooks: 1 })
  const module = render.install({ name: 'Supernova' }, { name: 'Nova' })
  const hangs = render.install({ name: 'Nova_x64', faults: ['scan:hang'] })
  render.install({ name: 'Acme Nova Deluxe', faults: ['scan:flood', 'scan:crash'] })
  render.install({ name: 'Hall' })
  const found = { module, name: 'Nova', classId: classIdOf('Nova') }
  const twice = Promise.all([catalog.resolve(wanted('Nova')), catalog.resolve(wanted('Nova'))])
  assert.deepEqual(
    [...(await clock.finish(twice)), catalog.peek(wanted('Nova'))],
    [found, found, found],
  )
  assert.deepEqual(scans(), ['Nova_x64.vst3', 'Acme Nova Deluxe.vst3', 'Supernova.vst3'])
  await clock.finish(catalog.stop())

  assert.deepEqual([await clock.finish(newCatalog().resolve(wanted('Nova'))), scans()], [found, []])
  appendFileSync(hangs, ' ')
  const restarted = newCatalog()
  assert.deepEqual(
    [await clock.finish(restarted.resolve(wanted('Nova'))), scans()],
    [found, ['Nova_x64.vst3']],
  )
  rmSync(module)
  assert.equal(await clock.finish(restarted.resolve(wanted('Nova'))), null)
})

test('a plug-in in a folder is scanned again once its binary was updated', async (t) => {
  let scans = 0
  const { render, clock, newCatalog } = await setUp(t, {
    scan: async () => ({ ok: false, plugins: [], ran: true, error: `scan ${++scans}` }),
  })
  const binary = join(render.pluginDir, 'Nova.vst3/Contents/x86_64-win/Nova.vst3')
  mkdirSync(dirname(binary), { recursive: true })
  writeFileSync(binary, 'old')
  const scansAfterLookup = async (): Promise<number> => {
    const catalog = newCatalog()
    await clock.finish(catalog.resolve(wanted('Nova')))
    await clock.finish(catalog.stop())
    return scans
  }
  assert.deepEqual([await scansAfterLookup(), await scansAfterLookup()], [1, 1])
  appendFileSync(binary, ' and new')
  assert.equal(await scansAfterLookup(), 2)
})

test('a scan that never ran, or that the engine cut short, is not remembered', async (t) => {
  const { render, clock, catalog, newCatalog } = await setUp(t)
  render.install({ name: 'Nova' })
  render.blocked = true
  assert.equal(await clock.finish(catalog.resolve(wanted('Nova'))), null)
  render.blocked = false
  assert.equal(
    await clock.finish(catalog.resolve(wanted('Nova'))),
    null,
    '"not found" holds for a while',
  )

  catalog.retryMissing()
  const cutShort = catalog.resolve(wanted('Nova'))
  await clock.until(() => render.running.length > 0)
  await clock.finish(catalog.stop())
  assert.deepEqual([await cutShort, render.running], [null, []])
  assert.ok(await clock.finish(newCatalog().resolve(wanted('Nova'))))
})

test('the walk goes four levels down, not into bundles; a "?" in an id needs the name to agree', async (t) => {
  const { render, clock, catalog } = await setUp(t)
  const at = (folder: string, name: string) =>
    installPlugin(join(render.pluginDir, folder), { name })
  at('a/b/c', 'Near')
  at('a/b/c/d', 'Deep')
  at('Bundle.vst3', 'Inner')
  render.install({ name: 'Old Synth', vst2Id: 'OldS' })
  const cases: [WantedPlugin, boolean][] = [
    [wanted('Near'), true],
    [wanted('Deep'), false],
    [wanted('Inner'), false],
    [{ format: 'vst2', id: 'Ol?S', name: 'old-synth' }, true],
    [{ format: 'vst2', id: 'O??S', name: 'Old Synth 2' }, false],
    [{ format: 'vst2', id: 'OldX', name: 'Old Synth' }, false],
  ]
  for (const [plugin, found] of cases)
    assert.equal((await clock.finish(catalog.resolve(plugin))) !== null, found, plugin.name)
})

test("Windows' plug-in folders come from the environment, the person and the registry", async (t) => {
  const registry = regExe({
    'HKEY_CURRENT_USER\\SOFTWARE\\VST': { VSTPluginsPath: 'G:\\Müllers Klänge ' },
  })
  const dirs = await defaultPluginDirs([' E:\\Mine '], {
    platform: 'win32',
    homeDir: '',
    env: {
      ProgramFiles: 'P',
      ProgramW6432: 'P',
      VST_PATH: 'D:\\Vst; ',
      KESTRIN_PLUGIN_DIRS: 'E:\\Mine;F:\\More',
    },
    tempDir: temporaryFolder(t),
    run: async (_, args) => registry(args),
  })
  assert.deepEqual(dirs.vst3, [join('P', 'Common Files/VST3'), 'E:\\Mine', 'F:\\More'])
  assert.deepEqual(dirs.vst2.slice(4), ['D:\\Vst', 'E:\\Mine', 'F:\\More', 'G:\\Müllers Klänge'])
})

test('a folder that the person has just added is searched at the retry', async (t) => {
  const vst3: string[] = []
  const { render, clock, catalog } = await setUp(t, { dirs: () => ({ vst2: [], vst3: [...vst3] }) })
  render.install({ name: 'Nova' })
  assert.equal(await clock.finish(catalog.resolve(wanted('Nova'))), null)
  vst3.push(render.pluginDir)
  catalog.retryMissing()
  assert.ok(await clock.finish(catalog.resolve(wanted('Nova'))))
})

const onMac = { skip: process.platform === 'win32' && "a Mac's paths aren't Windows'" }

test(
  "a Mac's folders are the system's and the person's, and its bundles aren't searched",
  onMac,
  async (t) => {
    const { ann, clock } = await simulation(t, {
      computers: {
        ann: { live: false, render: true, platform: 'darwin', env: { VST_PATH: '/a:/b;/c' } },
      },
    })
    const own = join(ann.homeDir, 'Library/Audio/Plug-Ins')
    assert.deepEqual((await defaultPluginDirs([], ann)).vst2, [
      '/Library/Audio/Plug-Ins/VST',
      join(own, 'VST'),
      '/a',
      '/b',
      '/c',
      ann.render.pluginDir,
    ])
    const module = installPlugin(join(own, 'VST3/Acme'), { name: 'Nova' })
    installPlugin(join(own, 'VST3/Setup.app'), { name: 'Hall' })
    const catalog = new PluginCatalog({ computer: ann })
    assert.equal((await clock.finish(catalog.resolve(wanted('Nova'))))?.module, module)
    assert.equal(await clock.finish(catalog.resolve(wanted('Hall'))), null)
  },
)
