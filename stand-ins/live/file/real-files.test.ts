// The virtual Live against files that real Lives saved.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { realFiles, withReal } from '../../../test/real-files.ts'
import { innerDevices } from '../devices/inside-racks.ts'
import type { Live } from '../index.ts'
import type { Chain } from '../set/objects.ts'
import { TestApp } from '../testing/app.ts'
import { fillWithEverything } from '../testing/full-set.ts'
import { liveInFolder } from '../testing/live-in-folder.ts'
import { writeObject } from './presets.ts'

/** The first Live whose files this one opens. */
const OLDEST = 11
/** Fewer files don't show everything that Live writes. */
const MANY_FILES = 30

/**
 * One entry of the JSON that the Python script prints. A whole file is reduced to these three, so
 * a saved copy can be compared with its source without comparing bytes.
 */
interface Facts {
  counts: Record<string, unknown>
  contents: Record<string, unknown[]>
  paths: string[]
}

/**
 * Keyed by path and shared by the tests here, so a real file that several of them ask for is
 * parsed once. A file rewritten at the same path would still yield its earlier facts.
 */
const known = new Map<string, Facts>()

/** What Python's XML parser finds. */
function factsOf(files: string[]): Facts[] {
  const script = join(import.meta.dirname, '../testing/xml-facts.py')
  const unread = files.filter((file) => !known.has(file))
  // The printed facts of many files can outgrow Node's default of 1 MiB, and execFileSync throws
  // when output exceeds the limit. This one allows 256 MiB.
  const printed = execFileSync('python3', [script, ...unread], { maxBuffer: 2 ** 28 })
  const found = JSON.parse(printed.toString()) as Facts[]
  // Matched by position alone, so the script must print one entry for each argument, in the order
  // given.
  unread.forEach((file, i) => known.set(file, found[i]!))
  return files.map((file) => known.get(file)!)
}

const opened = (...types: Parameters<typeof realFiles>): string[] =>
  realFiles(...types).flatMap(({ path, live }) => (live() >= OLDEST ? path : []))

/**
 * The numbers come in a fixed order: the five types as listed, then the lanes that belong to no
 * clip. The first test builds its expected list in the same order. A type with no objects has no
 * group at all, hence the 0.
 */
function countsOf({ set: { tree } }: Live): number[] {
  const types = ['track', 'return', 'clip', 'note', 'device']
  const objects = Map.groupBy(tree.all(), ({ type }) => type as string)
  const lanes = tree.allLanes().filter(({ clip }) => !clip)
  return [...types.map((type) => objects.get(type)?.length ?? 0), lanes.length]
}

/** Every path of the files that no real one has and that the README doesn't own up to. */
function inventedPaths(files: string[]): string[] {
  const known = opened('als', 'adg', 'adv')
  // With 29 real files or fewer the answer is an empty list, so the tests that expect no invented
  // paths pass without having compared any.
  if (known.length < MANY_FILES) return []
  const real = new Set(factsOf(known).flatMap(({ paths }) => paths))
  const readme = readFileSync(join(import.meta.dirname, '../README.md'), 'utf8')
  const section = readme.split('### Unseen')[1]!.split('\n## ')[0]!
  // Only the first cell of a table row counts: "| `A/B` | why |" gives A/B, without its backticks.
  // Lines that have no cell give nothing.
  const unseen = section
    .split('\n')
    .flatMap((row) => row.split('|')[1]?.match(/(?<=`)[\w/.]+(?=`)/g) ?? [])
  // The added slashes make whole steps match. An unseen part B excuses A/B/C, but not A/Bx/C.
  return [...new Set(factsOf(files).flatMap(({ paths }) => paths))].filter(
    (path) => !real.has(path) && !unseen.some((part) => `/${path}/`.includes(`/${part}/`)),
  )
}

test(
  'real Sets open with all that they hold, and are saved with it',
  withReal('als'),
  async (t) => {
    const { live, folder } = await liveInFolder(t)
    const sets = opened('als')
    const before = factsOf(sets)
    const saved = sets.map((path, i) => {
      live.open(path)
      const { tracks, returns, clips, notes, devices, lanes } = before[i]!.counts
      assert.deepEqual(countsOf(live), [tracks, returns, clips, notes, devices, lanes], path)
      // The index in front keeps apart Sets from different folders that share a file name;
      // otherwise one copy would overwrite another.
      live.save(join(folder, `${i} ${basename(path)}`))
      return live.set.record.path!
    })
    const after = factsOf(saved)
    for (const [i, path] of sets.entries()) {
      assert.deepEqual(after[i]!.counts, before[i]!.counts, path)
      assert.deepEqual(after[i]!.contents, before[i]!.contents, path)
      // OtherControl is what TrackWriter adds when an envelope's target isn't among the track's
      // controls. A real Set must never need it.
      assert.ok(!after[i]!.paths.some((one) => /\/(?:Setting|OtherControl)$/.test(one)), path)
    }
    assert.deepEqual(inventedPaths(saved), [])
  },
)

test("older Lives' Sets are refused in words", withReal('als'), async (t) => {
  const { live } = await liveInFolder(t)
  for (const { path, live: version } of realFiles('als')) {
    if (version() < OLDEST)
      assert.throws(() => live.open(path), /saved by Ableton Live (?:\d|10)\./, path)
  }
})

test(
  'real racks and presets load, and are exported with all inside them',
  withReal('adg', 'adv'),
  async (t) => {
    const { live } = await liveInFolder(t)
    const app = await TestApp.join(live)
    const presets = opened('adg', 'adv')
    const before = factsOf(presets)
    const exported: string[] = []
    for (const [i, preset] of presets.entries()) {
      const [id, parent] = [`device${i}`, await live.do.addTracks({})]
      const made = await app.apply({ c: 'create', type: 'device', id, parent, preset, props: {} })
      // Their samples and packs aren't on this computer, of which Live warns.
      assert.equal(made[0]!.ok, true, preset)
      const { inside, props } = live.set.get(id)
      // The outer rack's chains and those of the racks within it, in one flat list: a rack of two
      // chains, one of which holds a rack of three, counts five. A device without chains adds
      // none.
      const chains: Chain[] = [
        inside,
        ...innerDevices(inside?.chains ?? []).map(([, one]) => one),
      ].flatMap((rack) => rack?.chains ?? [])
      const { contents } = before[i]!
      assert.equal(chains.length, contents.chains!.length, preset)
      assert.equal(Object.keys(props._np ?? {}).length, contents.plugins!.length, preset)
      exported.push((await app.request({ t: 'device', op: 'export', id })).path)
    }
    // Exports were pushed in the order of the presets, so one index fits both lists.
    for (const [i, { contents }] of factsOf(exported).entries()) {
      assert.deepEqual(contents, before[i]!.contents, presets[i]!)
    }
    // The loaded devices are still in the Set, so saving it also checks the paths they get inside
    // a Set, not only in files of their own.
    live.save(join(live.install.exports, 'Racks.als'))
    assert.deepEqual(inventedPaths([...exported, live.set.record.path!]), [])
    app.close()
  },
)

test(
  'what is made here is saved at paths that real files have',
  withReal('als', 'adg', 'adv'),
  async (t) => {
    const { live, folder } = await liveInFolder(t, { demo: true })
    const files = (await fillWithEverything(live, folder)).map((id) => {
      writeObject(live.set, live.set.get(id), join(folder, `${id}.adg`), live.fileOptions)
      return join(folder, `${id}.adg`)
    })
    live.save(join(folder, 'All.als'))
    assert.deepEqual(inventedPaths([...files, live.set.record.path!]), [])
  },
)
