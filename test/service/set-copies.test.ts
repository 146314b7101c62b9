import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { assertSameSets } from '../world/index.ts'
import { apps, together } from './apps.ts'

test('a resync is shown while it runs, and told on both sides', async (t) => {
  const { ann, ben, clock } = await together(t)
  equal(
    await ben.call('session.resync', { peerId: 'gone' }),
    "That collaborator isn't in the session any more.",
  )
  ben.computer.network.latency = [100, 100]
  const asked = ben.service.call('session.resync')
  await ben.until(({ session }) => session?.resync?.running === 'your collaborator')
  equal(await ben.service.call('session.resync'), 'A resync is under way already.')
  const text = await clock.finish(asked)
  await clock.runAsync('1 s')
  match(text, /nothing to replace; your Set is now the same as theirs\.$/)
  deepEqual({ ...ben.view.resync, last: ben.view.resync?.last?.ok }, { last: true })
  ok(ben.activity.includes(text))

  await clock.runAsync('3 min')
  await ben.call('session.resync')
  const gave = ann.activity.filter((line) => line.endsWith('who asked to resync from you'))
  equal(gave.length, 1, 'the first ask came so soon that it was taken for a join')
})
