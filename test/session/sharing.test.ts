import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { assertSameSets, band, rearrange } from '../world/index.ts'
import { duo } from './contents.testing.ts'

test("the host's Set becomes the guest's, and edits of either stand in both", async (t) => {
  const { ann, ben, settle, logged } = await band(t)
  ok(ann.session.sync.sharedLiveSet)
  assertSameSets(ann, ben)
  // Racks and files follow the upload later, and are no steps of the host's all the same.
  equal(ann.session.undo.state().canUndo, false)
  for (const { do: hand, live } of [ann, ben]) {
    await rearrange(hand, live.set)
    await settle()
    assertSameSets(ann, ben)
  }
  deepEqual([...ann.problems, ...ben.problems], [])
  equal(logged.filter(({ level }) => level === 'error').length, 0)
})

test('a large Set is uploaded in slices, and what its host does meanwhile is shared', async (t) => {
  const { add, clock, settle } = await band(t, { people: {} })
  const fill = { tracks: 3, clips: 6, notes: 4500 }
  const ann = await add('ann', { role: 'host', live: { fill } })
  const { tree } = ann.live.set
  const session = ann.newSession()
  const started = session.start()
  await clock.until(() => session.client.doc.size > 2)
  ok(session.client.doc.size < fill.notes)

  // One object that the session has already, and one whose notes are still to come.
  const [first, , last] = tree.order('tracks')
  const upserts = [{ ...tree.get(first!)!, props: { name: 'Meanwhile' } }]
  session.bridge.emit('changes', { upserts, deletes: [last!], orders: {} })
  await clock.finish(started)
  await settle()
  const { confirmedDoc } = session.client
  deepEqual([confirmedDoc.get(first!)?.props.name, confirmedDoc.has(last!)], ['Meanwhile', false])
  deepEqual(ann.problems, [])
})

test('of two Looper takes that end within a second the later one counts, and undo brings the other back', async (t) => {
  const { ann, ben, settle, clock, track } = await duo(t)
  const id = await ann.do.load({ track, device: 'Looper' })
  await settle(70)
  const heard = () =>
    [ann, ben].map(({ live }) => {
      const loop = Buffer.from(live.set.get(id).inside?.loop ?? [])
      return ['verse', 'chorus'].filter((take) => loop.includes(take)).join()
    })
  await ben.do.recordLoop({ id, audio: 'verse' })
  await clock.runAsync(700)
  await ann.do.recordLoop({ id, audio: 'chorus' })
  await settle()
  deepEqual(heard(), ['chorus', 'chorus'])
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  deepEqual(heard(), ['verse', 'verse'])
})
