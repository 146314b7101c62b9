import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, laneId } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { asChangedTime } from '../../context/index.ts'
import { MovedLanes } from './moved-lanes.ts'

test('automation that moved with clips is moved once, however many of its changes were refused', () => {
  const [doc, clock, id] = [Doc.empty(), new ManualClock(), laneId('t001', 'mixer:pan')]
  const apply = (op: DocOp) => {
    const result = doc.apply(op)
    return result.status === 'applied' ? result.changes : []
  }
  const points = [
    [4, 0.25],
    [20, 0.5],
  ]
  const lane = { target: 'mixer:pan', kind: 'float', points }
  const props = { kind: 'midi', name: 'Keys' }
  apply({ op: 'create', id: 't001', type: 'track', parent: 'song', order: 'a0', props })
  apply({ op: 'create', id, type: 'lane', parent: 't001', props: lane })
  const submitSoon = (ops: DocOp[]): void => ops.forEach(apply)
  const lanes = new MovedLanes({ client: { doc, confirmedDoc: doc } } as never, clock, {
    submitSoon,
  })
  const ids = ['c001', 'c002']
  lanes.noteTime(asChangedTime({ from: 8, by: 4, ids }), asChangedTime({ from: 12, by: -4, ids }))
  for (const value of [0.75, 1]) {
    const refused: DocOp = { op: 'splice', id, from: 20, to: 20, points: [[20, value]] }
    const changes = apply(refused)
    lanes.onDocChange({ origin: 'local', kind: 'edit', changes } as never)
    apply({ op: 'set', id, props: { points } })
    lanes.followsLater(refused)
  }
  clock.run('1 s')
  deepEqual(doc.get(id)?.props.points, [
    [4, 0.25],
    [24, 0.5],
  ])
})
