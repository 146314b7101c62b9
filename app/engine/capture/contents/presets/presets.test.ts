import assert from 'node:assert/strict'
import { appendFileSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { DocChange, DocNode, FileRef, Props, SyncChange } from '@vantoro/core'
import { BridgeError, DevicePresetError } from '../../../live/index.ts'
import { CORE_LIBRARY_ID, presetXml, scanFileRefs } from '../../../sets/index.ts'
import {
  device,
  fileRef,
  maxDevice,
  preset,
  rack,
  vst3,
} from '../../../sets/presets/preset.testing.ts'
import { DEVICE, TestPeer, deviceNode, refOf } from '../peer.testing.ts'
import { LivePacks, liveCrc } from './live-packs.ts'
import { Presets } from './presets.ts'

const RACK = { name: 'Kit', className: 'InstrumentGroupDevice' }

class Musician extends TestPeer {
  readonly installed = new Set<string>()
  readonly presets = new Presets(...this.parts, {
    packs: { rootOf: (id) => (this.installed.has(id) ? join(this.home, id) : null) },
  })

  /** A sample of the pack "drums", which is installed here from now on. */
  packSample(name: string): string {
    this.installed.add('drums')
    const path = this.write(`drums/${name}`, name)
    const crc = liveCrc(Buffer.from(name))
    return fileRef({
      relType: 5,
      relPath: name,
      path,
      pack: 'Drums',
      packId: 'drums',
      size: name.length,
      crc,
    })
  }

  ownSample(name: string): string {
    return fileRef({ path: this.write(`own/${name}`, name) })
  }

  async share(xml: string, live: Props = {}) {
    this.bridge.exportDevice = async () => ({
      path: this.write('live/Kit.adg', xml),
      size: 1,
      cls: '',
      us: 0,
    })
    return this.prepare(live)
  }

  async prepare(live: Props = {}) {
    const prepared = await this.clock.finish(
      this.presets.prepare(deviceNode({ ...RACK, ...live }), () => true),
    )
    const node = deviceNode({ ...RACK, preset: prepared.preset, presetFiles: prepared.files })
    this.client.doc.set(DEVICE, node)
    return { ...prepared, node }
  }

  /** Fetches what is asked for, as the Reconciler does, until there is a file to load. */
  async load(node: DocNode) {
    this.client.doc.set(DEVICE, node)
    const fetched: string[] = []
    for (;;) {
      const plan = this.presets.resolve(node)
      if (plan.kind === 'error') throw new Error(plan.message)
      if (plan.kind === 'path') {
        const xml = presetXml(readFileSync(plan.path))
        return {
          xml,
          fetched,
          paths: scanFileRefs(xml).map(({ path }) => path.replace(`${slashed(this.home)}/`, '')),
        }
      }
      for (const { ref, cache } of plan.refs) {
        await this.files.fetch(ref, cache ? null : 'project')
        fetched.push(ref.name)
      }
    }
  }
}

/** As Live's files write a path on every system. */
const slashed = (path: string): string => path.replaceAll('\\', '/')

function twoMusicians(t: TestContext): [Musician, Musician] {
  const ann = new Musician(t)
  return [ann, new Musician(t, ann.relay)]
}

const sampler = (...samples: string[]): string => device('MultiSampler', samples.join(''))
const names = (files: FileRef[]): string[] => files.map(({ name }) => name)

test("a rack loads with this computer's paths, and takes a pack's samples from the pack", async (t) => {
  const [ann, ben] = twoMusicians(t)
  const origin = `<OriginalFileRef>${ann.ownSample('origin.wav')}${fileRef({ path: '/gone/origin.wav' })}</OriginalFileRef>`
  const patch = maxDevice({ path: ann.write('own/Wobble.amxd', 'patch') })
  const crc = liveCrc(Buffer.from('moved'))
  const moved = fileRef({ path: 'C:\\Old\\Samples\\moved.wav', size: 5, crc })
  ann.write('song/Samples/moved.wav', 'moved')
  ann.welcome.set.path = join(ann.home, 'song/Song.als')
  const samples = [
    ann.ownSample('$& a&b.wav'),
    ann.packSample('Hat.aif'),
    moved,
    fileRef({ path: '/gone.wav' }),
  ]
  const { node, files, left } = await ann.share(
    preset(rack([[sampler(...samples), patch, origin]])),
  )
  assert.deepEqual(names(files), ['$& a&b.wav', 'moved.wav', 'Wobble.amxd', 'Hat.aif'])
  assert.deepEqual(left, ['/gone.wav'])
  assert.deepEqual([ann.list('live'), ann.list('cache/presets/out')], [[], []])

  ben.packSample('Hat.aif')
  const { paths, fetched } = await ben.load(node)
  const copy = `cache/patches/${refOf('patch').sha256.slice(0, 16)}`
  assert.deepEqual(paths.slice(0, 5), [
    'project/$& a&b.wav',
    'drums/Hat.aif',
    'project/moved.wav',
    'gone.wav',
    `${copy}/Wobble.amxd`,
  ])
  assert.ok(!fetched.includes('Hat.aif'))
  assert.deepEqual(ben.problems, [])

  appendFileSync(join(ben.home, paths[4]!), ' edited in Max')
  assert.equal((await ben.load(node)).paths[4], `${copy}-2/Wobble.amxd`)
  assert.equal(ben.presets.records.partialOf(DEVICE), null)
  ben.welcome.features = []
  assert.ok(!(await ben.load(node)).xml.includes('MxDevice'))
  assert.deepEqual(ben.presets.records.partialOf(DEVICE)?.left, ['a Max for Live device'])
})

test('without the pack its copies play, that is told once, and the rack is shared back the same', async (t) => {
  const [ann, ben] = twoMusicians(t)
  const nowhere = fileRef({
    relType: 5,
    relPath: 'Pad.aif',
    path: '/x/Pad.aif',
    pack: 'Pads',
    packId: 'pads',
  })
  const hat = ann.packSample('Hat.aif')
  const shared = await ann.share(preset(rack([[sampler(hat, hat, nowhere)]])))
  await ben.load(shared.node)
  const { xml, paths } = await ben.load(shared.node)
  assert.deepEqual(paths, ['project/Hat.aif', 'project/Hat.aif', 'Pad.aif'])
  const changed = await ann.share(preset(rack([[sampler(hat, hat, nowhere), device('Reverb')]])))
  await ben.load(changed.node)
  assert.deepEqual(
    ben.problems.map(({ message }) => message),
    [
      "The Kit's 1 sample (1 KB) came from a collaborator: it's from Ableton's “Drums” pack, which this Live doesn't have. Live plays the copy Vantoro put in your project; once you install the pack, it may play either.",
      "The Kit's 1 sample is from the pack “Pads”, which this Live doesn't have, and the computer the Kit came from didn't have it either: install “Pads” in Live to hear it.",
    ],
  )
  const back = await ben.share(xml)
  assert.deepEqual([back.key, back.files], [shared.key, shared.files])
  assert.equal(ben.presets.keyOf(shared.preset), shared.key)
})

test('files that are missing on one computer stay in the rack, each on its pad', async (t) => {
  const [ann, ben] = twoMusicians(t)
  const own = (place: string, content: string) => {
    const path = ann.write(`${place}/Kick.wav`, content)
    return fileRef({ path, size: content.length, crc: liveCrc(Buffer.from(content)) })
  }
  const [deep, dry] = [own('808', 'deep'), own('909', 'dry!')]
  const before = await ann.share(preset(rack([[sampler(deep)], [sampler(dry)]])))
  rmSync(join(ann.home, '808'), { recursive: true })
  rmSync(join(ann.home, '909'), { recursive: true })
  const untouched = await ann.share(preset(rack([[sampler(deep)], [sampler(dry)]])))
  assert.deepEqual([untouched.key, untouched.left], [before.key, []])

  const unknown = fileRef({ path: '/gone/Kick.wav', size: 7, crc: 7 })
  const hat = ann.ownSample('Hat.wav')
  const { node, left } = await ann.share(preset(rack([[sampler(dry)], [sampler(hat, unknown)]])))
  assert.deepEqual(left, ['/gone/Kick.wav'])
  const { paths } = await ben.load(node)
  assert.deepEqual(
    paths.slice(0, 2).map((path) => readFileSync(join(ben.home, path), 'utf8')),
    ['dry!', 'Hat.wav'],
  )
})

test('a rack whose preset went with its drive a moment ago waits for that', async (t) => {
  const [ann, ben] = twoMusicians(t)
  const { node, preset: file } = await ann.share(preset(rack([[sampler()]])))
  rmSync(await ben.files.fetch(file, null))
  assert.deepEqual(ben.presets.resolve(node), { kind: 'need', refs: [] })
})

test('a sample that is gone is missing also where Live never read it', (t) => {
  const [ann] = twoMusicians(t)
  const { missing } = ann.presets.contentHere(sampler(fileRef({ path: '/gone.wav', size: 0 })))
  assert.equal(missing.size, 1)
})

test("a collaborator's pack path never leads out of the pack", (t) => {
  const ben = new Musician(t)
  ben.packSample('Hat.aif')
  const secret = ben.write('secret.wav', 'secret')
  ben.write('drums/C:/x.wav', 'x')
  const found = (relPath: string) =>
    ben.presets.packFileHere({
      pack: { relType: 5, relPath, packName: '', packId: 'drums' },
      size: 0,
      crc: 0,
    })
  assert.ok(found('Hat.aif'))
  for (const path of ['../secret.wav', '..\\secret.wav', secret, '/Hat.aif', 'C:/x.wav'])
    assert.equal(found(path), null, path)
})

test("a collaborator's rack has no other file of this computer shared as a pack's sample", async (t) => {
  const ben = new Musician(t)
  const path = ben.write('Documents/passwords.txt', 'secret')
  const sample = fileRef({ relType: 5, relPath: 'Pad.aif', path, pack: 'Pads', packId: 'pads' })
  const { files, template } = await ben.share(preset(rack([[sampler(sample)]])))
  assert.deepEqual([files, template.includes('passwords')], [[], false])
})

test("a file beside this Set is shared as a moved project's, and not because a collaborator's rack names it", async (t) => {
  const path = 'Other Song Project/Vox.wav'
  const own = { path: `/before/it/was/moved/${path}`, size: 6, crc: liveCrc(Buffer.from('secret')) }
  const cases = [
    [own, 1],
    [{ ...own, size: 0 }, 0],
    [{ ...own, crc: 0 }, 0],
    [{ ...own, crc: 1 }, 0],
  ] as const
  for (const [named, shared] of cases) {
    const ben = new Musician(t)
    ben.welcome.set.path = ben.write('Song Project/Song.als', '')
    ben.write(path, 'secret')
    const { files } = await ben.share(preset(rack([[sampler(fileRef(named))]])))
    assert.equal(files.length, shared)
  }
})

test('pack files give way to own samples, and too many of those fail the share', async (t) => {
  const ann = new Musician(t)
  const own = Array.from({ length: 513 }, (_, i) => ann.ownSample(`${i}.wav`))
  const fromPack = Array.from({ length: 20 }, (_, i) => ann.packSample(`${i}.aif`))
  const { files, template } = await ann.share(preset(sampler(...fromPack, ...own.slice(0, 500))))
  assert.deepEqual([files.length, files.filter(({ pack }) => pack).length], [512, 12])
  assert.equal(template.match(/kestrin-file:/g)?.length, 512)
  const message = 'it uses 513 samples of its own, more than is shared (512)'
  await assert.rejects(ann.share(preset(sampler(...own))), { code: 'too_big', message })
})

test('a busy Live is asked again after growing pauses', async (t) => {
  const cases = [
    [new BridgeError('timeout', 'late'), 'timeout', [0, 1500, 4500, 10_500, 22_500]],
    [new DevicePresetError('no_target', 'why'), 'no_target', [0, 1500, 4500]],
    [new BridgeError('closed', 'gone'), 'failed', [0]],
  ] as const
  for (const [error, code, times] of cases) {
    const ann = new Musician(t)
    const asked: number[] = []
    ann.bridge.exportDevice = async () => {
      asked.push(ann.clock.monotonic())
      throw error
    }
    await assert.rejects(ann.prepare(), { code })
    assert.deepEqual(asked, times)
  }
})

test('a rack that Live faults on is written here, with its samples, and Live is asked only twice', async (t) => {
  const [ann, ben] = twoMusicians(t)
  const { node } = await ann.share(
    preset(rack([[sampler(ann.ownSample('Kick.wav')), vst3([1, 2, 3, 4])]])),
  )
  await ben.load({ ...node, props: { ...node.props, 'np:aaaaaa:0.1:n': 'Verb' } })
  let asked = 0
  ben.bridge.exportDevice = async (_id, _name, options) => {
    if (options?.inner)
      return { path: ben.write('live/inner.adv', preset('<Eq8></Eq8>')), size: 1, cls: '', us: 0 }
    asked++
    throw new DevicePresetError('fault', 'Live faulted')
  }
  const _np = { '0.1': { m: true, i: 'o1' } }
  await assert.rejects(ben.prepare({ _np, _nsig: 'bbbbbb', _nshape: ['[0', ']', '[1', ']'] }), {
    code: 'unwritable',
    message:
      "this computer's Live can't save it with Verb inside, which isn't installed here, and a chain of it was added or taken out",
  })
  const written = await ben.prepare({
    _np,
    _nshape: ['[0', 'MultiSampler', 'PluginDevice', 'Eq8', ']'],
  })
  assert.deepEqual(names(written.files), ['Kick.wav'])
  const { xml, paths } = await new Musician(t, ann.relay).load(written.node)
  assert.ok(xml.includes('<Eq8 Id="0">') && paths[0] === 'project/Kick.wav')
  await assert.rejects(ben.prepare(), { code: 'faulted', message: 'Live faulted' })
  assert.equal(asked, 2)
})

test('a preset of a newer Live is refused and remembered as newer', async (t) => {
  const [ann, ben] = twoMusicians(t)
  const { node } = await ann.share(preset(sampler(), '12.4'))
  await assert.rejects(
    ben.load(node),
    /^Error: “Kit” can't be loaded in your Live 12.1: .* Update Live to 12.4 to have it\.$/,
  )
  assert.ok(ben.presets.records.newerOf(DEVICE))
})

test("packs are found by Live's library file and beside its program", (t) => {
  assert.equal(liveCrc(Buffer.from('123456789')), 0xfee8)
  const peer = new TestPeer(t)
  const slice =
    '<LibrarySliceInfo Id="1" Path="D:\\A &amp; B" DisplayName="a > b" UniqueId="drums" />'
  peer.write('Library/Preferences/Ableton/Live 12.1/Library.cfg', slice)
  peer.write('AppData/Roaming/Ableton/Live 12.2/Preferences/Library.cfg', slice)
  const cores = ['Live.app/Contents/App-Resources', 'Ableton/Live 12 Suite/Resources'].map(
    (folder) => {
      peer.write(
        `${folder}/Core Library/Ableton Folder Info/Properties.cfg`,
        `String PackUniqueID = "${CORE_LIBRARY_ID}";`,
      )
      return `${slashed(peer.home)}/${folder}/Core Library`
    },
  )
  const cases = [
    [
      'darwin',
      { version: '12.1', program: `${peer.home}/Live.app/Contents/MacOS/Live` },
      ['D:/A & B', cores[0]],
    ],
    ['win32', { version: '12.2', edition: 'SUITE' }, ['D:/A & B', cores[1]]],
    [
      'win32',
      { version: '12.1', program: `${peer.home}/Ableton/Live 12 Suite/Program/Live.exe` },
      [null, cores[1]],
    ],
  ] as const
  for (const [platform, live, roots] of cases) {
    const computer = {
      clock: peer.clock,
      platform,
      homeDir: peer.home,
      env: { ProgramData: peer.home },
    }
    const packs = new LivePacks({ live: () => live, computer })
    assert.deepEqual([packs.rootOf('drums'), packs.rootOf(CORE_LIBRARY_ID)], roots)
  }
})

test("collaborators' changes are recorded: crossings, heals, routes and older chain settings", (t) => {
  const ben = new Musician(t)
  const { records } = ben.presets
  const node = deviceNode({ preset: refOf('0'), 'c:0:volume': 0 })
  ben.client.doc.set(DEVICE, node)
  const remote = (props: Props): void => {
    const changes = Object.entries(props).map(([key, value]): DocChange => {
      const prev = node.props[key]
      return { kind: 'set', id: DEVICE, key, value, ...(prev !== undefined && { prev }) }
    })
    Object.assign(node.props, props)
    ben.presets.onDocChange({
      origin: 'remote',
      changes,
      batch: { actor: { name: 'Ann' }, ops: [{ op: 'set', id: DEVICE, props }] },
    } as SyncChange)
  }
  const sha = (n: number): string => refOf(`${n}`).sha256
  records.noteLoaded(DEVICE, sha(0))
  remote({ preset: refOf('1'), presetSig: 'heal', 'c:0:volume': 1, 'c:1:z.audio_to': 'x' })
  assert.equal(records.crossing(DEVICE, sha(1)), null)
  remote({ 'c:2:z.audio_to': 'x' })
  assert.deepEqual(
    [1, 2].map((chain) => records.routeEdited(DEVICE, `c:${chain}:z.audio_to`)),
    [false, true],
  )
  for (const n of [2, 3, 4]) remote({ preset: refOf(`${n}`), 'c:0:volume': n })
  assert.deepEqual(
    [0, 1, 2, 3].map((n) => records.olderValueOf(DEVICE, sha(n), 'c:0:volume')),
    [undefined, 1, 2, 3],
  )
  assert.deepEqual(records.crossing(DEVICE, sha(4)), { by: 'Ann', isDue: true })
  ben.clock.run(120_001)
  assert.equal(records.crossing(DEVICE, sha(4))?.isDue, false)
  assert.equal(records.changedBy(DEVICE, sha(4)), 'Ann')

  // Ben's own contents, which the relay is yet to refuse, stand in the way of Ann's.
  const props = { preset: refOf('5') }
  const batch = { actor: { name: 'Ann' }, ops: [{ op: 'set', id: DEVICE, props }] }
  ben.presets.onDocChange({ origin: 'remote', changes: [], batch } as unknown as SyncChange)
  assert.deepEqual(records.crossing(DEVICE, sha(5)), { by: 'Ann', isDue: true })

  records.noteKnown(DEVICE, { digest: 'a', key: 'k' })
  records.noteKnown(DEVICE, { key: 'l' })
  assert.equal(records.confirmedDigestOf(DEVICE), 'a')
  records.noteKnown(DEVICE, { digest: 'b' })
  assert.deepEqual(
    [records.confirmedDigestOf(DEVICE), records.knownOf(DEVICE)],
    [undefined, { digest: 'b', key: 'l' }],
  )
})
