/*
 * Expects one delete from three new clips of the person, set against a session with clips at beats
 * 0, 4 and 8.
 */
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '../document/index.ts'
import { sameCopies } from './same-copies.ts'

test('of the same new clip of both sides only the session has one', () => {
  const base = Doc.empty()
  const track = { kind: 'midi', name: 'Keys' }
  base.apply({ op: 'create', id: 't001', type: 'track', parent: 'song', order: 'a0', props: track })
  const add = (doc: Doc, id: string, start: number, props = {}): unknown =>
    doc.apply({
      op: 'create',
      id,
      type: 'clip',
      parent: 't001',
      props: { kind: 'midi', view: 'arrangement', start, startMarker: 0, length: 4, ...props },
    })
  const session = base.clone()
  for (const start of [0, 4, 8]) add(session, `c00${start}`, start)
  const merged = session.clone()
  // Only `d000` matches in everything: `d004` lies on `c004` but has an extra `muted`, and nothing
  // of the session starts at beat 12.
  for (const [start, props] of [[0], [4, { muted: true }], [12]] as const)
    add(merged, `d00${start}`, start, props)
  deepEqual(sameCopies(base, session, merged), [{ op: 'delete', id: 'd000' }])
})
