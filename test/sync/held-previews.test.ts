// What a person sees without sending it, and what a collaborator's delete can't take from them.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { recreateOps } from '@vantoro/core'
import type { DocOp, KeptWork, SyncChange } from '@vantoro/core'
import { assertSame, set, world } from '../world/index.ts'

test('a held preview shows here only, and hides what others write in its place', () => {
  const { ann, ben, clock, relay, close } = world()
  ann.hold('conflict1', [set('t001', { name: 'Mine' })])
  ben.submit([set('t001', { name: 'Theirs', volume: 0.3 })])
  clock.run('1 s')
  equal(ann.doc.get('t001')?.props['name'], 'Mine')
  equal(ann.doc.get('t001')?.props['volume'], 0.3)
  equal(relay.doc.get('t001')?.props['name'], 'Theirs')
  equal(ann.pendingOps, 0)
  ann.unhold('conflict1')
  assertSame(ann, ben, relay)
  close()
})

const newTrack: DocOp = {
  op: 'create',
  id: 't002',
  type: 'track',
  parent: 'song',
  order: 'a1',
  props: { kind: 'audio' },
}

for (const isAway of [false, true]) {
  const when = isAway ? 'while the connection was down' : 'seen at once'

  test(`a collaborator’s delete, ${when}, leaves the track under a held preview`, () => {
    const { ann, ben, clock, relay, close } = world()
    const kept: KeptWork[] = []
    ann.on('kept', (what) => kept.push(what))
    ann.hold('conflict1', [set('c001', { name: 'My chords' })])
    if (isAway) ann.cut()
    ben.submit([newTrack, { op: 'delete', id: 't001' }])
    clock.run('1 s')
    ann.join()
    clock.run('1 s')
    equal(relay.doc.has('t001'), false)
    equal(ann.confirmedDoc.has('t001'), false)
    equal(ann.doc.get('c001')?.props['name'], 'My chords')
    deepEqual(
      kept.map(({ extended }) => extended.map(({ id, roots }) => [id, ...roots])),
      [[['conflict1', 't001']]],
    )
    close()
  })

  test(`unshared work survives a collaborator's delete, ${when}, under its conflict record`, () => {
    const { ann, ben, clock, close } = world()
    ann.setUnshared(() => ({
      versions: new Map(),
      objects: [{ target: 'c001', record: 'record1' }],
    }))
    if (isAway) ann.cut()
    ben.submit([{ op: 'delete', id: 'c001' }])
    clock.run('1 s')
    ann.join()
    clock.run('1 s')
    equal(ann.doc.get('c001')?.props['name'], 'Chords')
    deepEqual(ann.holds(), ['record1'])
    close()
  })
}

test('a preview needs nothing made again of what came back before the person did', () => {
  const { ann, ben, clock, relay, close } = world()
  const mine = [set('t001', { name: 'Mine' })]
  ann.hold('conflict1', mine)
  ann.cut()
  const undo = recreateOps(ben.doc, 't001')
  ben.submit([newTrack, { op: 'delete', id: 't001' }])
  ben.submit(undo)
  clock.run('1 s')
  ann.join()
  clock.run('1 s')
  equal(relay.doc.get('c001')?.props['name'], 'Chords')
  deepEqual(ann.heldOps('conflict1'), mine)
  close()
})

test('a preview released into its own decision is one change of what the person sees', () => {
  const { ann, ben, clock, relay, close } = world()
  const mine = [set('t001', { name: 'Mine' })]
  ann.hold('conflict1', mine)
  const changes: SyncChange[] = []
  ann.on('change', (change) => changes.push(change))
  ann.unholdInto('conflict1', () => ann.submit(mine, { decision: true }))
  deepEqual(
    changes.map((change) => [change.changes.length, change.origin === 'local' && change.isShown]),
    [[1, true]],
  )
  clock.run('1 s')
  equal(relay.doc.get('t001')?.props['name'], 'Mine')
  assertSame(ann, ben, relay)
  close()
})

test('a write that names a return hidden by a preview still reaches the session whole', () => {
  const { ann, ben, clock, relay, close } = world()
  ann.submit([{ op: 'create', id: 'r001', type: 'return', parent: 'song', order: 'a0', props: {} }])
  clock.run('1 s')
  ann.hold('conflict1', [{ op: 'delete', id: 'r001' }])
  ann.submit([set('t001', { 'send:r001': 0.5, name: 'Wet' })])
  clock.run('1 s')
  equal(relay.doc.get('t001')?.props['send:r001'], 0.5)
  ok(!ann.doc.has('r001'))
  ann.unhold('conflict1')
  assertSame(ann, ben, relay)
  close()
})
