import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { assertSameSets, band } from '../world/index.ts'

test("the host's Set becomes the guest's, and edits of either stand in both", async (t) => {
  const { ann, ben, settle, logged } = await band(t)
  ok(ann.session.sync.sharedLiveSet)
  assertSameSets(ann, ben)
  // Racks and files follow the upload later, and are no steps of the host's all the same.
  equal(ann.session.undo.state().canUndo, false)
  for (const { do: hand, live } of [ann, ben]) {
    const [first] = live.set.tree.order('tracks')
    const track = await hand.addTracks({ name: 'Lead', index: 1 })
    const scene = await hand.add({ type: 'scene' })
    await hand.load({ track, device: 'Operator' })
    await hand.addClips({ track, props: { view: 'session', scene }, notes: [{ pitch: 60 }] })
    await hand.move({ id: track, before: first! })
    await hand.erase({ id: live.set.tree.order('scenes')[0]! })
    await settle()
    assertSameSets(ann, ben)
  }
  deepEqual([...ann.problems, ...ben.problems], [])
  equal(logged.filter(({ level }) => level === 'error').length, 0)
})
