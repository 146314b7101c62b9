import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PublishedWords, renderWords } from './render-words.ts'

test("the workers' lists merge into one record that a presence may hold", () => {
  assert.equal(renderWords(undefined), undefined)
  const plugins = { need: ['a', 'b'], can: ['c'], soon: ['e'] }
  assert.deepEqual(renderWords(plugins, { live: [], need: ['z', 'a'] }, ['d'], ['c']), {
    need: ['a', 'b', 'z'],
    can: ['d', 'c'],
    soon: ['e'],
  })
  const many = Array.from({ length: 300 }, (_, i) => `id${i}`)
  assert.deepEqual(renderWords({ need: many }), { need: many.slice(0, 256) })
})

test('words are advertised only when a list or its order changes', () => {
  let advertised = 0
  const words = new PublishedWords(() => advertised++)
  const counts = [[], ['a', 'b'], ['a', 'b'], ['b', 'a'], []].map((need) => {
    words.publish({ need })
    return advertised
  })
  assert.deepEqual(counts, [0, 1, 1, 2, 3])
})
