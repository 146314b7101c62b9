import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { NO_BLOB } from '../../../context/index.ts'
import { DEVICE, TestPeer, deviceNode, refOf } from '../peer.testing.ts'
import { BlobStates } from './blob-states.ts'
import { blobValuesApart, sameBlob } from './blob-values.ts'

const always = (): boolean => true

/** A Max device whose report carries its data. */
function holding(data: string) {
  const _blobsig = `${refOf(data).sha256.slice(0, 8)}:${data.length}`
  const _blobdata = `${_blobsig} ${Buffer.from(data).toString('hex')}`
  return deviceNode({ className: 'MxDeviceAudioEffect', _blobsig, _blobdata })
}

test('blobs that read as JSON are compared by their values', () => {
  const cases: [string, string, number | null][] = [
    ['{"a":1,"b":[2,3]}', ' {"b":[2,3.000001],"a":1}\n\0\0', 0],
    ['{"a":1}', '{"a":1.1}', 1],
    ['{"a":[1,2],"b":{"c":1,"d":2}}', '{"a":[1,2,[3,4]],"e":0}', 5],
    ['{"a":[]}', '{"a":{}}', 1],
    ['[1]', '[1.0]', null],
  ]
  for (const [a, b, apart] of cases) {
    assert.equal(blobValuesApart(Buffer.from(a), Buffer.from(b)), apart, b)
    assert.equal(sameBlob(Buffer.from(a), Buffer.from(b)), apart === 0, b)
  }
})

test('a small blob arrives inside the document, a larger one as a file, a huge one not at all', async (t) => {
  const ann = new BlobStates(...new TestPeer(t).parts)
  const ben = new BlobStates(...new TestPeer(t).parts)
  const planFor = async (size: number) => {
    const prepared = await ann.prepare(holding('x'.repeat(size)), always)
    assert.ok('ref' in prepared)
    return ben.plan(deviceNode({ blob: prepared.ref, blobSig: prepared.blobSig }), holding('other'))
  }
  const small = await planFor(8192)
  assert.equal(small?.kind === 'apply' && readFileSync(small.path, 'utf8'), 'x'.repeat(8192))
  assert.equal((await planFor(8193))?.kind, 'need')
  assert.equal((await planFor(262_144))?.kind, 'need')
  await assert.rejects(planFor(262_145), { code: 'too_big' })
  const forged = { ...refOf('real'), data: Buffer.from('fake').toString('base64') }
  assert.equal(ben.plan(deviceNode({ blob: forged }), holding('other'))?.kind, 'need')

  const cy = new TestPeer(t)
  const blobs = new BlobStates(...cy.parts)
  const blob = { ...cy.holding('x'.repeat(262_145)), size: 1 }
  assert.equal(blobs.plan(deviceNode({ blob }), holding('other')), undefined)
  assert.equal(blobs.sessionBytes(blob), null)
})

test("a patch's own form of a blob is neither shared nor written again", async (t) => {
  const peer = new TestPeer(t)
  const blobs = new BlobStates(...peer.parts)
  const session = peer.holding('{"a":1,"b":2}')
  const ownForm = holding('{"b":2.0,"a":1}')
  assert.equal(blobs.plan(deviceNode({ blob: session }), ownForm), undefined)
  assert.equal(blobs.appliedOf(DEVICE), session.sha256)
  assert.equal(blobs.plan(deviceNode({ blob: refOf('next') }), holding('edited'))?.kind, 'wait')

  const outcome = async (data: string, loading = false) => {
    const { sig: _, ...rest } = await blobs.prepare(
      holding(data),
      always,
      session,
      DEVICE,
      () => loading,
    )
    return 'ref' in rest ? 'shared' : rest
  }
  blobs.noteSetting(DEVICE, 'given', 'w', peer.write('given', '{"c":3}'))
  assert.deepEqual(await outcome('{"b":2,"a":1}'), { same: session.sha256 })
  assert.deepEqual(await outcome('{"c":3.0}'), { same: 'given' })
  assert.deepEqual(await outcome('{"a":5,"b":5}', true), { load: 2 })
  peer.clock.run(5001)
  assert.equal(await outcome('{"c":3.0}'), 'shared')
})

test("a set explains the next word whether Live's answer came before it or not", (t) => {
  const { clock, parts } = new TestPeer(t)
  const blobs = new BlobStates(...parts)
  const [before, after] = ['00000001:1', '000000ff:1']
  const explains = (answer?: [ok: boolean, word: string, crc?: number], wait = 0): boolean => {
    blobs.forget(DEVICE)
    blobs.noteSetting(DEVICE, 'sha', before, '')
    if (answer) blobs.noteSet(DEVICE, answer[0], answer[1], answer[2], 'sha')
    clock.run(wait)
    return blobs.takeOwnForm(DEVICE, after) === 'sha' && !blobs.takeOwnForm(DEVICE, after)
  }
  assert.ok(explains() && explains([true, before]) && explains([true, before, 255]))
  assert.ok(!explains([false, before]) && !explains([true, after]) && !explains([true, before, 7]))
  assert.ok(explains(undefined, 120_000) && !explains([true, before], 10_001))
})

for (const before of ['00000001:1', undefined]) {
  test(`a blob that Live refuses is given again, ${before ? 'as before' : 'though its device had told no word before'}`, (t) => {
    const blobs = new BlobStates(...new TestPeer(t).parts)
    const word = '00000000:0'
    blobs.noteSetting(DEVICE, 'sha', before, '')
    blobs.noteApplied(DEVICE, blobs.takeOwnForm(DEVICE, word)!, word)
    assert.ok(blobs.noteRefused(DEVICE, 'sha'))
    assert.deepEqual([blobs.appliedOf(DEVICE), blobs.knownOf(DEVICE)], [undefined, before])
  })
}

test('a blob is emptied or set from the document even while the storage folder is away', (t) => {
  const peer = new TestPeer(t)
  const emptied = deviceNode(new BlobStates(...peer.parts).noteEmptied(DEVICE))
  const blobs = new BlobStates(...peer.parts)
  assert.equal(blobs.plan(emptied, deviceNode({ _blobsig: '00000000:0' })), undefined)
  peer.ctx.computer.folders.knowFolder({ out: () => true })
  const path = join(peer.home, 'tmp', 'Vantoro', 'empty blob.bin')
  assert.deepEqual(blobs.plan(emptied, holding('data')), { kind: 'apply', path, sha: NO_BLOB })
  assert.equal(readFileSync(path).length, 0)

  const blob = { ...refOf('new'), data: Buffer.from('new').toString('base64') }
  const set = blobs.plan(deviceNode({ blob }), holding('data'))
  assert.equal(set?.kind === 'apply' && readFileSync(set.path, 'utf8'), 'new')
})
