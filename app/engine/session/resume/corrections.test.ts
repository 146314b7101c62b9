import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '@vantoro/core'
import type { DocOp, NodeType, Props } from '@vantoro/core'
import { revertOps } from './corrections.ts'

test('a clip goes back to its slot by way of a track where that scene has a clip', () => {
  const doc = Doc.empty()
  const add = (type: NodeType, id: string, parent: string, props: Props): unknown =>
    doc.apply({ op: 'create', type, id, parent, order: 'a0', props })
  for (const id of ['lead', 'bass']) add('track', id, 'song', { kind: 'midi' })
  for (const id of ['verse', 'chorus', 'coda']) add('scene', id, 'song', {})
  for (const [id, track] of [
    ['riff', 'lead'],
    ['line', 'bass'],
  ] as const)
    add('clip', id, track, { view: 'session', kind: 'midi', scene: 'verse', length: 4 })
  const before = doc.clone()
  const ops: DocOp[] = [
    { op: 'move', id: 'riff', parent: 'bass' },
    { op: 'set', id: 'riff', props: { scene: 'chorus' } },
  ]
  for (const op of ops) doc.apply(op)
  revertOps(doc, before, ops)
  const { parent, props } = doc.get('riff')!
  deepEqual([parent, props.scene], ['lead', 'verse'])
})
