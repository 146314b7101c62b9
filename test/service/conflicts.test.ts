import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { test } from 'node:test'
import { assertSameSets } from '../world/index.ts'
import { together } from './apps.ts'

test('a conflict of offline work is listed in both windows and decided by its id', async (t) => {
  const { ann, ben, settle } = await together(t)
  await ben.restart(async () => {
    for (const [{ live, do: hand }, volume] of [
      [ann, 0.5],
      [ben, 0.25],
    ] as const) {
      await hand.set({ id: live.set.tree.order('tracks')[0]!, props: { volume } })
    }
  })
  await ben.call('session.join', { link: ann.link })
  await settle()
  const listed = [ann, ben].map(({ view }) =>
    view.conflicts.map(({ status, mine, canKeepBoth }) => [status, mine, canKeepBoth]),
  )
  deepEqual(listed, [[['open', false, false]], [['open', true, false]]])

  const { id } = ben.view.conflicts[0]!
  await ben.call('conflict.ab', { id })
  equal(ben.view.conflicts[0]!.preview, 'theirs')
  match(
    await ben.call('conflict.keep', { id: 'all', which: 'mine' }),
    /^Kept your version of 1 conflict/,
  )
  await settle()
  assertSameSets(ann, ben)
  equal(ann.view.conflicts[0]!.decided?.by, ben.view.conflicts[0]!.author)
  ok(ann.activity.some((line) => line.includes('kept their own version')))
  await ann.call('conflict.dismiss', { id })
  await settle()
  deepEqual(ben.view.conflicts, [])
  await rejects(ben.call('conflict.restore', { id }), /That conflict isn't there any more/)
})
