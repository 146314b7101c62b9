import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseJson } from '@vantoro/core'
import { parseLargeJson } from './large-json.ts'

const TEXT =
  '{"a[":[1, "]\\",[" ,{"b":[2,[]]},"é\\\\"],"__proto__":{"c":[ ],"d":[[3],4]},"e":"[5]"}'

test('at any slice size it agrees with JSON.parse, also on a text that is cut or lacks a character', async () => {
  const damaged = Array.from(TEXT, (_, at) => [
    TEXT.slice(0, at),
    TEXT.slice(0, at) + TEXT.slice(at + 1),
  ])
  for (const text of [TEXT, '[1,2,3]', '[1,2}', '[1,,2]', '[ ,1]', ...damaged.flat()]) {
    for (const sliceBytes of [0, 1, 7, 30]) {
      const parsed = await parseLargeJson(Buffer.from(text), { sliceBytes }).catch(() => undefined)
      assert.deepEqual(parsed, parseJson(text), text)
    }
  }
})

test("a text of few bytes and many values isn't parsed", async () => {
  const bytes = Buffer.from(`{"a,[":[${'{},'.repeat(50)}{}]}`)
  assert.ok(await parseLargeJson(bytes, { mostValues: 200 }))
  await assert.rejects(parseLargeJson(bytes, { mostValues: 50 }), RangeError)
})

test("somebody else's text is only parsed if that can be done in slices", async () => {
  const names = Array.from({ length: 20 }, (_, i) => `"name ${i}":0`).join()
  for (const text of [`{"a":{${names}}}`, `{"a":[1],"b":{${names}},"c":[2]}`]) {
    const parsed = (mostValues?: number) =>
      parseLargeJson(Buffer.from(text), { sliceBytes: 30, ...(mostValues && { mostValues }) })
    assert.deepEqual(await parsed(), parseJson(text))
    await assert.rejects(parsed(200), RangeError)
  }
  const points = Buffer.from(`[0,{"points":[${'[0.25,0.5],'.repeat(1_100_000)}[1,1]]}]`)
  assert.ok(await parseLargeJson(points, { mostValues: 4_000_000 }))
})
