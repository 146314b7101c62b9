import { equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { FlDoc } from './document.ts'

test('nodes that come and go make no room beyond the limit', () => {
  const doc = FlDoc.empty()
  const pattern = { op: 'set', id: 'pat1', type: 'pattern', props: { name: 'Intro' } } as const
  for (let times = 0; times < 100; times++) {
    ok(doc.apply(pattern, 1000))
    doc.apply({ op: 'delete', id: pattern.id })
  }
  equal(doc.apply(pattern, 500), undefined)
})
