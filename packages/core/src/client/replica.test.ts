import { equal, throws } from 'node:assert/strict'
import { test } from 'node:test'
import { noopLogger } from '../base/index.ts'
import { Doc } from '../document/index.ts'
import type { DocNode } from '../document/index.ts'
import type { WelcomeMessage } from '../protocol/index.ts'
import { Replica } from './replica.ts'

test('no node comes in whose id is a path: with the whole song, what was missed, or what a Set brings along', () => {
  for (const [id, isTaken] of [
    ['t001', true],
    ['t001/../../../song', false],
  ] as const) {
    const replica = new Replica(noopLogger)
    const op = { op: 'create', id, type: 'scene', parent: 'song', order: 'a0', props: {} } as const
    const snapshot = Doc.empty().toSnapshot()
    snapshot.nodes.push({ id, type: 'scene', parent: 'song', order: 'a0', props: {} })
    const sum = Doc.fromSnapshot(snapshot).checksum()
    const missed = { catchup: [{ seq: 1, ops: [op] }], seq: 1, sum }
    replica.catchUp(missed as unknown as WelcomeMessage, (batch) => replica.commit(batch))
    equal(replica.confirmed.has(id), isTaken)
    replica.rebuild([op])
    equal(replica.optimistic.has(id), isTaken)
    const load = (): void => replica.load(snapshot, 1)
    if (isTaken) load()
    else throws(load, /no valid id/)
  }
})

test('no server brings in a clip that starts beyond any song; whatever else is odd locks nobody out', () => {
  for (const [props, isTaken] of [
    [{ start: 1_576_800, name: 'x'.repeat(300), gain: 2, 'of a later version': [] }, true],
    [{ start: null, length: 'x' }, true],
    [{ start: 1e15 }, false],
    [{ start: '-1e15' }, false],
  ] as const) {
    const snapshot = Doc.empty().toSnapshot()
    const clip = { id: 'c001', type: 'clip', parent: 'song', order: null, props }
    snapshot.nodes.push(clip as unknown as DocNode)
    const load = (): void => new Replica(noopLogger).load(snapshot, 1)
    if (isTaken) load()
    else throws(load, /beyond any song/)
  }
})
