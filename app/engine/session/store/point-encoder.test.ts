import assert from 'node:assert/strict'
import { buffer } from 'node:stream/consumers'
import { test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import { randomOp, randomSong, seededRandom } from '@vantoro/core/testing'
import { IdMap, Shadow } from '../../live/index.ts'
import { PointEncoder } from './point-encoder.ts'
import type { TakenPoint } from './resume-point.ts'

test('each point reads back whole after any edits, though most of it is not written again', async (t) => {
  const random = seededRandom(1)
  const doc = randomSong(random, 4000)
  const shadow = Shadow.from({ nodes: doc.all(), orders: {} })
  // As after a new start of Live.
  const ids = IdMap.from(doc.all().map(({ id }) => [`${id}b`, id]))
  const encoder = new PointEncoder()
  const stringify = t.mock.method(JSON, 'stringify')
  let [written, held] = [0, 0]
  for (let seq = 0; seq < 20; seq++) {
    doc.apply(randomOp(random, doc))
    const notes = [...shadow.nodes.values()].filter(({ type }) => type === 'note')
    shadow.upsert({ ...random.pick(notes), props: { velocity: seq } })
    shadow.upsert({ ...random.pick(notes), id: `new${seq}` })
    shadow.remove(random.pick(notes).id, new Set())
    ids.bind(`again${seq}`, random.pick(notes).id)
    if (seq === 10) for (const { id } of notes.slice(0, 1500)) shadow.remove(id, new Set())
    const lists = { doc: doc.snapshotInPieces(), live: shadow.snapshot() }
    const point: TakenPoint = {
      version: 3,
      at: 0,
      seq,
      ...lists,
      ids: ids.pairsInPieces(),
      pending: [],
    }

    stringify.mock.resetCalls()
    const zipped = await buffer(encoder.encode(point))
    for (const { result = '' } of stringify.mock.calls) written += result.length
    const text = gunzipSync(zipped).toString()
    held += text.length
    const whole = {
      ...point,
      doc: doc.toSnapshot(),
      live: { nodes: [...shadow.nodes.values()], orders: {} },
      ids: ids.pairs(),
    }
    assert.deepEqual(JSON.parse(text), JSON.parse(JSON.stringify(whole)))
  }
  assert.ok(written < held / 2, `${written} of ${held} characters were written`)
})
