// The virtual Live against files that real Lives saved. They lie in the folder that LIVE_FILES names.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readFileSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { innerDevices } from '../devices/inside-racks.ts'
import type { Live } from '../index.ts'
import type { Chain } from '../set/objects.ts'
import { TestApp } from '../testing/app.ts'
import { fillWithEverything } from '../testing/full-set.ts'
import { liveInFolder } from '../testing/live-in-folder.ts'
import { writeObject } from './presets.ts'

const REAL = process.env.LIVE_FILES ?? ''
const options = { skip: REAL === '' && 'LIVE_FILES names no folder' }

interface Facts {
  counts: Record<string, unknown>
  contents: Record<string, unknown[]>
  paths: string[]
}

const known = new Map<string, Facts>()

/** What Python's XML parser finds. */
function factsOf(files: string[]): Facts[] {
  const script = join(import.meta.dirname, '../testing/xml-facts.py')
  const unread = files.filter((file) => !known.has(file))
  const printed = execFileSync('python3', [script, ...unread], { maxBuffer: 2 ** 28 })
  const found = JSON.parse(printed.toString()) as Facts[]
  unread.forEach((file, i) => known.set(file, found[i]!))
  return files.map((file) => known.get(file)!)
}

const realFiles = (...folders: string[]): string[] =>
  folders.flatMap((folder) =>
    readdirSync(join(REAL, folder))
      .filter((name) => /^1[12]\./.test(name))
      .map((name) => join(REAL, folder, name)),
  )

function countsOf({ set: { tree } }: Live): number[] {
  const types = ['track', 'return', 'clip', 'note', 'device']
  const objects = Map.groupBy(tree.all(), ({ type }) => type as string)
  const lanes = tree.allLanes().filter(({ clip }) => !clip)
  return [...types.map((type) => objects.get(type)?.length ?? 0), lanes.length]
}

/** Every path of the files that no real one has and that the README doesn't own up to. */
function inventedPaths(files: string[]): string[] {
  const real = new Set(factsOf(realFiles('sets', 'racks', 'presets')).flatMap(({ paths }) => paths))
  const readme = readFileSync(join(import.meta.dirname, '../README.md'), 'utf8')
  const section = readme.split('### Unseen')[1]!.split('\n## ')[0]!
  const unseen = section
    .split('\n')
    .flatMap((row) => row.split('|')[1]?.match(/(?<=`)[\w/.]+(?=`)/g) ?? [])
  return [...new Set(factsOf(files).flatMap(({ paths }) => paths))].filter(
    (path) => !real.has(path) && !unseen.some((part) => `/${path}/`.includes(`/${part}/`)),
  )
}

test('real Sets open with all that they hold, and are saved with it', options, async (t) => {
  const { live, folder } = await liveInFolder(t)
  const table = readFileSync(join(REAL, 'README.md'), 'utf8')
  const sets = realFiles('sets')
  assert.ok(sets.length > 0)
  const saved = sets.map((path) => {
    const row = table.split('\n').find((line) => line.startsWith(`| \`${basename(path)}\``))!
    live.open(path)
    assert.deepEqual(countsOf(live), row.split('|').slice(2, 8).map(Number), path)
    live.save(join(folder, basename(path)))
    return live.set.record.path!
  })
  const [before, after] = [factsOf(sets), factsOf(saved)]
  for (const [i, path] of sets.entries()) {
    assert.deepEqual(after[i]!.counts, before[i]!.counts, path)
    assert.deepEqual(after[i]!.contents, before[i]!.contents, path)
    assert.ok(!after[i]!.paths.some((one) => /\/(?:Setting|OtherControl)$/.test(one)), path)
  }
  assert.deepEqual(inventedPaths(saved), [])
})

test('Sets of Live 9 and 10 are refused in words', options, async (t) => {
  const { live } = await liveInFolder(t)
  for (const name of ['9.5-locators.als', '10.1-frozen-track.als']) {
    assert.throws(() => live.open(join(REAL, 'sets', name)), /saved by Ableton Live (9\.5|10\.1)/)
  }
})

test('real racks and presets load, and are exported with all inside them', options, async (t) => {
  const { live } = await liveInFolder(t)
  const app = await TestApp.join(live)
  const presets = realFiles('racks', 'presets')
  const before = factsOf(presets)
  const exported: string[] = []
  for (const [i, preset] of presets.entries()) {
    const [id, parent] = [`device${i}`, await live.do.addTracks({})]
    const made = await app.apply({ c: 'create', type: 'device', id, parent, preset, props: {} })
    // Their samples and packs aren't on this computer, of which Live warns.
    assert.equal(made[0]!.ok, true, preset)
    const { inside, props } = live.set.get(id)
    const chains: Chain[] = [
      inside,
      ...innerDevices(inside?.chains ?? []).map(([, one]) => one),
    ].flatMap((rack) => rack?.chains ?? [])
    const { contents } = before[i]!
    assert.equal(chains.length, contents.chains!.length, preset)
    assert.equal(Object.keys(props._np ?? {}).length, contents.plugins!.length, preset)
    exported.push((await app.request({ t: 'device', op: 'export', id })).path)
  }
  for (const [i, { contents }] of factsOf(exported).entries()) {
    assert.deepEqual(contents, before[i]!.contents, presets[i]!)
  }
  live.save(join(live.install.exports, 'Racks.als'))
  assert.deepEqual(inventedPaths([...exported, live.set.record.path!]), [])
  app.close()
})

test('what is made here is saved at paths that real files have', options, async (t) => {
  const { live, folder } = await liveInFolder(t, { demo: true })
  const files = (await fillWithEverything(live, folder)).map((id) => {
    writeObject(live.set, live.set.get(id), join(folder, `${id}.adg`), live.fileOptions)
    return join(folder, `${id}.adg`)
  })
  live.save(join(folder, 'All.als'))
  assert.deepEqual(inventedPaths([...files, live.set.record.path!]), [])
})
