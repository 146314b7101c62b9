// What the settings watchdog makes of changes that no key carries, after time away.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { assertSameSets } from '../world/index.ts'
import { conflictsOf, statuses } from './returning.testing.ts'
import { drift, hidden, watched } from './watchdog.testing.ts'

for (const name of ['Saturator', 'Riff']) {
  test(`${name}, changed by the one who was away, is sent`, async (t) => {
    const { ann, ben, away, told } = await watched(t)
    await away(() => drift(ben, name, 1))
    assert.deepEqual(hidden(name, ann, ben), [1, 1])
    assert.deepEqual([told(), statuses(ben)], [['ann healed', 'ben sent'], []])
  })

  for (const guests of [[], ['cat']]) {
    const how = guests.length > 0 ? 'claimed' : 'changed'
    test(`${name}, ${how} by a collaborator meanwhile, is healed`, async (t) => {
      const { ann, ben, away, pass } = await watched(t, { guests })
      await away(() => drift(ann, name, 1).then(pass))
      assert.deepEqual([hidden(name, ann, ben), statuses(ben)], [[1, 1], []])
    })

    for (const [side, value] of [
      ['mine', 2],
      ['theirs', 1],
    ] as const) {
      test(`${name}, changed here and ${how} there, waits in a conflict record until "${side}" is kept`, async (t) => {
        const { ann, ben, away, pass } = await watched(t, { guests })
        await away(() => Promise.all([drift(ann, name, 1), drift(ben, name, 2)]).then(pass))
        await pass()
        assert.deepEqual([hidden(name, ann, ben), statuses(ben)], [[1, 2], ['open']])
        // A clip's heal waits for the stop, and the copy that lost is not sent again meanwhile.
        await ann.do.play({})
        conflictsOf(ben).keep(side, 'all')
        await pass()
        await ann.do.stop()
        await pass()
        assert.deepEqual(hidden(name, ann, ben), [value, value])
        assertSameSets(ann, ben)
      })
    }
  }
}
