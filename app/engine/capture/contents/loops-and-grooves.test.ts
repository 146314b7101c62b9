import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import type { Props } from '@vantoro/core'
import { NO_LOOP } from '../../context/index.ts'
import { GrooveFileError, readAls } from '../../live/index.ts'
import { fileRef, preset } from '../../sets/presets/preset.testing.ts'
import { GrooveFiles, LoopStates } from './index.ts'
import { DEVICE, TestPeer, deviceNode } from './peer.testing.ts'

const always = (): boolean => true
const looper = (word: string) => deviceNode({ className: 'Looper', _loop: word })
const groove = (props: Props) => ({ ...deviceNode(props), type: 'groove' as const })

test("a recording arrives, never over one that isn't shared yet, and so does clearing it", async (t) => {
  const ann = new TestPeer(t)
  const ben = new TestPeer(t, ann.relay)
  const [annLoops, benLoops] = [new LoopStates(...ann.parts), new LoopStates(...ben.parts)]
  const exported = (frames: number, wanted = always) => {
    ann.bridge.exportLoop = async () => ({
      path: ann.write('live/loop', 'audio'),
      size: 5,
      frames,
      crc: -1,
      channels: 2,
    })
    return annLoops.prepare(looper('1:1'), wanted)
  }
  const prepared = await exported(48)
  assert.ok('ref' in prepared)
  assert.deepEqual([prepared.ref.name, prepared.sig], ['Looper loop.loop', 'ffffffff:48'])
  const node = deviceNode({ loop: prepared.ref })
  assert.equal(benLoops.plan(node, looper('0:0'))?.kind, 'need')
  await ben.files.fetch(prepared.ref)
  benLoops.noteKnown(DEVICE, '0:0')
  assert.deepEqual(
    ['0:x:1', '1:1'].map((word) => benLoops.plan(node, looper(word))?.kind),
    ['apply', 'wait'],
  )

  assert.deepEqual(await exported(0), { empty: true })
  const cleared = deviceNode(annLoops.noteEmptied(DEVICE, '2:0'))
  assert.deepEqual(benLoops.plan(cleared, looper('0:1')), {
    kind: 'apply',
    path: null,
    sha: NO_LOOP,
  })
  assert.equal(benLoops.plan(cleared, looper('0:0')), undefined)
  await assert.rejects(
    exported(48, () => false),
    /the device is gone/,
  )
  assert.deepEqual([ann.list('live'), ann.list('cache/loops/out')], [[], []])
})

test('a groove arrives as its file, without its source, under the name it has in the pool', async (t) => {
  const ann = new TestPeer(t)
  const ben = new TestPeer(t, ann.relay)
  const xml = (source: string, version?: string) =>
    preset(
      `<Groove><Clip><SourceContext>of the clip</SourceContext></Clip>${source}\n</Groove>`,
      version,
    )
  const source = `<SourceContext><SourceContext>${fileRef({ relType: 5, packId: 'core' })}</SourceContext></SourceContext>`
  let refusals = 2
  ann.bridge.exportGroove = async () => {
    if (refusals-- > 0) throw new GrooveFileError('busy', 'busy')
    return { path: ann.write('live/groove', xml(source)), size: 1 }
  }
  const { ref } = await ann.clock.finish(
    new GrooveFiles(...ann.parts).prepare(groove({ name: 'Swing' }), always),
  )
  assert.deepEqual([ref.pack, ann.clock.monotonic()], ['core', 1200])

  const grooves = new GrooveFiles(...ben.parts)
  assert.equal(grooves.plan(groove({ file: ref }))?.kind, 'need')
  await ben.files.fetch(ref)
  for (const [name, fileName] of [
    ['Swing', 'Swing.agr'],
    ['../a:b', 'a_b.agr'],
  ] as const) {
    const plan = grooves.plan(groove({ name, file: ref }))
    assert.ok(plan?.kind === 'path')
    assert.equal(basename(plan.path), fileName)
    assert.equal(readAls(readFileSync(plan.path)), xml('<SourceContext />'))
  }

  const newer = groove({ name: 'New', file: ben.holding(xml('', '12.4')) })
  assert.match(
    JSON.stringify(grooves.plan(newer)),
    /“New” is a groove your Live can't load: Live 12.4 saved it/,
  )
  ben.welcome.features = []
  assert.equal(grooves.plan(groove({ file: ref })), undefined)
  assert.equal(grooves.plan(newer)?.kind, 'unsupported')
})

test("a collaborator's groove has Live look for no other file", (t) => {
  const ben = new TestPeer(t)
  const grooves = new GrooveFiles(...ben.parts)
  const loaded = (content: string | Buffer): string => {
    const plan = grooves.plan(groove({ name: 'Swing', file: ben.holding(content) }))
    assert.ok(plan?.kind === 'path')
    return readAls(readFileSync(plan.path))
  }
  const swing = (path: string) => preset(`<Groove>${fileRef({ relType: 0, path })}</Groove>`)
  assert.equal(loaded(swing('//evil/s/Swing.wav')), swing('Swing.wav'))
  assert.equal(loaded(swing('C:/x/Swing.wav')), swing('Swing.wav'))
  const broken = gzipSync(swing('//evil/s/Swing.wav')).subarray(0, -9)
  assert.equal(loaded(broken), '')
})
