import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '../document/index.ts'
import { slidPieces } from './slid-pieces.ts'

test('what one side has cut off a clip plays as much later as the other side slid the clip', () => {
  const base = Doc.empty()
  const track = { kind: 'midi', name: 'Keys' }
  base.apply({ op: 'create', id: 't001', type: 'track', parent: 'song', order: 'a0', props: track })
  const add = (doc: Doc, id: string, start: number, length: number, startMarker: number): unknown =>
    doc.apply({
      op: 'create',
      id,
      type: 'clip',
      parent: 't001',
      props: { kind: 'midi', view: 'arrangement', start, startMarker, length },
    })
  add(base, 'c001', 0, 8, 0)
  add(base, 'c002', 8, 4, 8)
  const slid = base.clone()
  slid.apply({ op: 'set', id: 'c001', props: { startMarker: 2 } })
  const cut = base.clone()
  cut.apply({ op: 'set', id: 'c001', props: { length: 5 } })
  add(cut, 'c003', 5, 3, 5)
  // A copy of another clip that was cut off this one long ago.
  add(cut, 'c004', 20, 4, 8)
  deepEqual(slidPieces(base, slid, cut), [{ op: 'set', id: 'c003', props: { startMarker: 7 } }])
})
