import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '../document/index.ts'
import { merge3 } from './merger.ts'

const [KEYS, BASS] = ['t001', 't002'] as const

type Clip = [start: number, startMarker: number, length: number, track?: string]

function song([start, startMarker, length, parent = KEYS]: Clip): Doc {
  const doc = Doc.empty()
  for (const id of [KEYS, BASS]) {
    const props = { kind: 'midi', name: id }
    doc.apply({ op: 'create', id, type: 'track', parent: 'song', order: 'a0', props })
  }
  const props = { kind: 'midi', view: 'arrangement', start, startMarker, length }
  doc.apply({ op: 'create', id: 'c001', type: 'clip', parent, props })
  return doc
}

function merged(mine: Clip, session: Clip): unknown {
  const doc = song(session)
  const author = { name: 'Ann', color: '#fff' }
  const { ops, conflicts } = merge3(song([16, 0, 8]), song(mine), doc, { author })
  for (const op of ops) doc.apply(op)
  // After a broken line it is merged once more.
  deepEqual(merge3(song([16, 0, 8]), song(mine), doc, { author }).applied, 0)
  const { parent, props } = doc.get('c001')!
  const { start, startMarker, length } = props
  return [[start, startMarker, length, parent], conflicts.flatMap(({ keys }) => keys)]
}

const STANDS: [what: string, one: Clip, other: Clip, both: Clip][] = [
  ['its beginning and its end are trimmed', [18, 2, 6], [16, 0, 5], [18, 2, 3, KEYS]],
  ['it is trimmed, and moves with inserted time', [18, 2, 6], [20, 0, 8], [22, 2, 6, KEYS]],
  ['it is cropped, and dragged to another track', [17, 1, 4], [40, 0, 8, BASS], [41, 1, 4, BASS]],
  ['both trim one end', [16, 0, 6], [16, 0, 7], [16, 0, 6, KEYS]],
  ['it is trimmed before what the other cuts out', [17, 1, 7], [20, 4, 2], [20, 4, 2, KEYS]],
]

for (const [what, one, other, both] of STANDS)
  test(`what two people do to a clip stands, whoever of them was away: ${what}`, () => {
    for (const sides of [[one, other] as const, [other, one] as const])
      deepEqual(merged(...sides), [both, []])
  })

test('what both changed of a clip is a conflict, with the other changes in it', () => {
  const longer = merged([18, 2, 9], [16, 0, 7])
  deepEqual(longer, [[18, 2, 5, KEYS], ['length']])
  const apart = merged([16, 0, 2], [20, 4, 3])
  deepEqual(apart, [[20, 4, 3, KEYS], ['length']])
})
