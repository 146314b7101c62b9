import assert from 'node:assert/strict'
import { buffer } from 'node:stream/consumers'
import { test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import type { DocOp } from '@vantoro/core'
import { randomOp, randomSong, seededRandom } from '@vantoro/core/testing'
import { IdMap, Shadow } from '../../live/index.ts'
import { changeLines, withChanges } from './point-changes.ts'
import { PointEncoder } from './point-encoder.ts'
import type { ResumePoint, TakenPoint } from './resume-point.ts'

const asStored = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

test('each point reads back whole after any edits, though most of it is not written again', async (t) => {
  const random = seededRandom(1)
  const doc = randomSong(random, 4000)
  const shadow = Shadow.from({ nodes: doc.all(), orders: {} })
  // As after a new start of Live.
  const ids = IdMap.from(doc.all().map(({ id }) => [`${id}b`, id]))
  // People work on while the first point is prepared.
  for (const list of [shadow, ids]) assert.equal(list.putInPieces(1500), false)
  const encoder = new PointEncoder()
  const stringify = t.mock.method(JSON, 'stringify')
  const pending: DocOp[] = []
  const agreed: Record<string, object> = {}
  let first: ResumePoint | undefined
  let before: TakenPoint | undefined
  let lines = ''
  let [written, held] = [0, 0]
  for (let seq = 0; seq < 20; seq++) {
    const op = randomOp(random, doc)
    doc.apply(op)
    pending.splice(0, random.int(2))
    pending.push(op)
    const notes = [...shadow.nodes.values()].filter(({ type }) => type === 'note')
    shadow.upsert({ ...random.pick(notes), props: { velocity: seq } })
    shadow.upsert({ ...random.pick(notes), id: `new${seq}` })
    shadow.remove(random.pick(notes).id, new Set())
    ids.bind(`again${seq}`, random.pick(notes).id)
    if (seq === 10) for (const { id } of notes.slice(0, 1500)) shadow.remove(id, new Set())
    // It comes last now.
    const again = random.pick(notes.slice(2000))
    shadow.remove(again.id, new Set())
    shadow.upsert(again)
    shadow.orders.set('tracks', [again.id])
    agreed[`device${seq % 7}`] = { preset: { word: `${seq}` } }
    delete agreed[`device${seq % 5}`]
    const lists = { doc: doc.snapshotInPieces(), live: shadow.snapshot() }
    const point: TakenPoint = {
      version: 3,
      id: `p${seq}`,
      at: 0,
      seq,
      ...lists,
      ids: ids.pairsInPieces(),
      pending: [...pending],
      ...(Object.keys(agreed).length > 0 && { agreed: { ...agreed } }),
      ...(seq > 3 && { lanes: [{ parent: 'a', target: 'b', kind: 'float', points: [[seq, 1]] }] }),
    }

    stringify.mock.resetCalls()
    const zipped = await buffer(encoder.encode(point))
    for (const { result = '' } of stringify.mock.calls) written += result.length
    const text = gunzipSync(zipped).toString()
    held += text.length
    const whole = {
      ...point,
      doc: doc.toSnapshot(),
      live: { nodes: [...shadow.nodes.values()], orders: { tracks: [again.id] } },
      ids: ids.pairs(),
    }
    assert.deepEqual(JSON.parse(text), asStored(whole))

    first ??= asStored(whole) as ResumePoint
    if (before) for await (const line of changeLines(first.id!, before, point)) lines += line
    before = point
    if (seq % 6 !== 5) continue
    // The next one was torn.
    const read = await withChanges(first, `${lines}["doc",["master"],[]]\n{"base":"p0","id`)
    assert.deepEqual(read, asStored(whole))
  }
  assert.ok(written < held / 2, `${written} of ${held} characters were written`)
})
