import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, type DocOp, type Props } from '@vantoro/core'
import { MOST_CONFLICTS } from './conflict-rules.ts'
import { TestSession, addTrack, set } from './session.testing.ts'

const conflict = (id: string, props: Props = {}): DocOp => ({
  op: 'create',
  id,
  type: 'conflict',
  parent: 'song',
  props: { target: 't001', kind: 'value', ...props },
})

test("only its author and the host say what a conflict's author hears", () => {
  const session = new TestSession()
  const host = session.join('host', { host: true })
  const ben = session.join('ben1', { peerId: 'bens-computer' })
  const mallory = session.join('mal1', { peerId: 'another' })
  const bens = { authorPeer: 'bens-computer' }
  const mine = [{ op: 'delete', id: 't001' }]
  const created = (id: string, props: Props): DocOp => conflict(id, { ...bens, ...props })
  host.submit('b001', [addTrack('t001'), created('old1', {})])
  ben.submit('b002', [created('new1', {}), created('new2', {}), created('new3', {})])
  ben.submit('b003', [set('new1', { mine })])
  mallory.submit('b004', [
    created('fake', { mine }),
    set('new2', { mine }),
    // Anybody may decide it.
    set('new3', { status: 'mine', theirs: mine }),
  ])
  const doc = Doc.empty()
  const authorOf = (id: string): unknown => {
    for (const { ops } of host.take('batch')) for (const op of ops) doc.apply(op)
    return doc.get(id)!.props.authorPeer ?? null
  }
  const authors = ['old1', 'new1', 'new3', 'new2', 'fake'].map(authorOf)
  assert.deepEqual(authors, [...Array(3).fill('bens-computer'), null, null])
  for (const [i, props] of [{ status: 'open' }, { status: null }].entries()) {
    mallory.submit(`open${i}`, [set('new3', props)])
    assert.equal(authorOf('new3'), null)
    ben.submit(`mine${i}`, [set('new3', { ...bens, status: 'theirs' })])
  }
})

test('a session takes no more conflicts than anybody decides', () => {
  const session = new TestSession()
  const ann = session.join('ann1')
  const many = Array.from({ length: MOST_CONFLICTS + 1 }, (_, i) => conflict(`con${i}`))
  ann.submit('b001', [addTrack('t001'), ...many])
  session.clock.run('10 s')
  const [batch] = ann.take('batch')
  assert.deepEqual(
    batch!.dropped!.map(({ i, code }) => [i, code]),
    [[MOST_CONFLICTS + 1, 'limit']],
  )
  assert.equal(ann.submit('b002', [{ op: 'delete', id: 'con5' }, conflict('last')])?.t, 'batch')
  assert.equal(ann.take('batch')[0]!.dropped, undefined)
})
