/*
 * Checks that LineReader drops an overlong line but keeps its neighbours, and that joinInTurns
 * gives the same bytes as Buffer.concat.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LineReader, joinInTurns } from './line-reader.ts'

test('a line that never ends takes no more space than its limit, and the next one is read', () => {
  let tooLong = 0
  const lines = new LineReader(() => tooLong++, 10)
  // The second line has 5 + 5 + 7 = 17 bytes against a limit of 10. The empty line is neither
  // returned nor counted.
  for (const part of ['{"a"', ':1}\n12345', '67890', '1234567\n\nnext\nhalf']) {
    lines.push(Buffer.from(part))
  }
  const next = (): string | undefined => lines.next()?.join('')
  assert.deepEqual([next(), next(), next(), tooLong], ['{"a":1}', 'next', undefined, 1])
})

test("a large Set's line is joined whole, though over several turns", async () => {
  // Some 2.5 MiB in all, so the join gives up its turn twice, after 16 parts and after 32.
  const parts = Array.from({ length: 40 }, (_, n) => Buffer.alloc(65_536 + n, n))
  assert.ok((await joinInTurns(parts)).equals(Buffer.concat(parts)))
})
