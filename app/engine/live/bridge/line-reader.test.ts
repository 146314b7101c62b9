import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LineReader } from './line-reader.ts'

test('a line that never ends takes no more space than its limit, and the next one is read', () => {
  let tooLong = 0
  const lines = new LineReader(() => tooLong++, 10)
  for (const part of ['{"a"', ':1}\n12345', '67890', '1234567\n\nnext\nhalf']) {
    lines.push(Buffer.from(part))
  }
  assert.deepEqual(
    [String(lines.next()), String(lines.next()), lines.next(), tooLong],
    ['{"a":1}', 'next', null, 1],
  )
})
