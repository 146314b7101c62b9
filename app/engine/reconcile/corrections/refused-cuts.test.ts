import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { RefusedCuts } from './refused-cuts.ts'

test('what others have cut off a clip stays whole under a take that began where Live had shown more of that', () => {
  const doc = Doc.empty()
  const track = { kind: 'audio' }
  doc.apply({ op: 'create', id: 't001', type: 'track', parent: 'song', order: 'a0', props: track })
  const add = (id: string, start: number, startMarker = 0) => {
    const props = { kind: 'audio', view: 'arrangement', start, startMarker, length: 4 }
    doc.apply({ op: 'create', id, type: 'clip', parent: 't001', props })
    return doc.get(id)!
  }
  const clip = add('c001', 16)
  doc.apply({ op: 'delete', id: clip.id })
  const [piece, take] = [add('c002', 16, 4), add('c003', 17)]
  // All lies four beats later in Live, which has yet to take time back that the session has refused.
  const shadow = new Map([[take.id, { ...take, props: { start: 21 } }]])
  const ids = { toLive: (id: string) => id }
  const submitted: DocOp[] = []
  const clock = new ManualClock()
  const cuts = new RefusedCuts(
    { client: { doc, confirmedDoc: doc, status: 'synced' }, ids, shadow } as never,
    clock,
    {
      isCut: () => true,
      cuts: () => [{ clip, piece, by: 0 }],
      piecesOf: () => [],
      submitFor: (_, ops) => submitted.push(...ops),
    },
    { isFollowing: () => false },
  )
  const changes = [{ kind: 'create', node: take }]
  cuts.onDocChange({ origin: 'local', kind: 'edit', changes } as never)
  clock.run(100)
  deepEqual(
    submitted.filter(({ id }) => id === piece.id),
    [],
  )
})
