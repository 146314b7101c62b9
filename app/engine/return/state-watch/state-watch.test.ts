import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { test } from 'node:test'
import { StateWatch, calm, componentOf, sameJsonSound } from './index.ts'
import { mapRegions } from './regions.ts'
import { shiftDiff } from './shift-diff.ts'

const noise = (size: number, seed = 'a'): Buffer =>
  createHash('shake128', { outputLength: size }).update(seed).digest()

function flipped(bytes: Buffer, ...places: number[]): Buffer {
  const copy = Buffer.from(bytes)
  for (const at of places) copy[at]! ^= 0xff
  return copy
}

const spliced = (bytes: Buffer, at: number, removed: number, added: Buffer): Buffer =>
  Buffer.concat([bytes.subarray(0, at), added, bytes.subarray(at + removed)])

const state = noise(8000)

test('differences are found again after inserted, removed and padded bytes', () => {
  const padded = spliced(state, 100, 60, Buffer.alloc(60))
  const cases: [Buffer, Buffer, number[][]][] = [
    [state, state, []],
    [Buffer.alloc(0), state, [[0, 0, 0, 8000]]],
    [state, flipped(state, 7990), [[7990, 8000, 7990, 8000]]],
    [state, spliced(state, 50, 0, noise(10, 'b')), [[50, 50, 50, 60]]],
    [state, spliced(state, 50, 10, Buffer.alloc(0)), [[50, 60, 50, 50]]],
    [padded, flipped(padded, 99), [[99, 147, 99, 147]]],
  ]
  for (const [a, b, sites] of cases) assert.deepEqual([...shiftDiff(a, b)], sites)
})

test('a counter is learned, moves with an accepted insertion, and hides no other change', () => {
  const watch = new StateWatch()
  watch.reset(state)
  watch.learnPair(flipped(state, 500), flipped(state, 501, 502))
  assert.ok(watch.same(flipped(state, 502)))
  assert.deepEqual(watch.changes(flipped(state, 502, 3000)), [[3000, 3001, 3000, 3001]])
  const longer = spliced(state, 50, 0, noise(10, 'b'))
  watch.accept(longer)
  assert.ok(watch.same(flipped(longer, 511)))
  assert.ok(!watch.same(flipped(longer, 501)))
  assert.deepEqual(mapRegions(state, [[500, 504]], spliced(state, 400, 300, noise(300, 'c'))), [])
})

test('a state that changes all over yields no regions, and too many regions end the learning', () => {
  const everywhere = flipped(state, ...Array.from({ length: 400 }, (_, i) => i * 20))
  assert.ok(!calm(state, everywhere))
  const watch = new StateWatch()
  watch.reset(state)
  watch.learnPair(state, everywhere)
  assert.deepEqual([watch.regions, watch.refused], [[], false])
  watch.grow([[0, 4]])
  watch.grow([[1000, 2000]])
  assert.ok(!watch.same(flipped(state, 1)))
  watch.reset(state)
  assert.ok(watch.refused && watch.same(state))
})

test('only the component of a whole container is compared', () => {
  const container = Buffer.from('KTV3\x01\0\0\0\x03\0\0\0\x02\0\0\0abcde', 'latin1')
  assert.equal(componentOf(container).toString(), 'abc')
  assert.equal(componentOf(container.subarray(0, -1)).length, 20)
})

test('a shifted table inside embedded JSON is the same sound', () => {
  const sound = (shift: number, size = 900, head = 'hd'): Buffer => {
    const table = Buffer.concat([Buffer.alloc(shift), noise(size)]).subarray(0, size)
    return Buffer.from(`${head}{"name":"a\\"}","waves":["${table.toString('base64')}"]}end`)
  }
  assert.ok(sameJsonSound(sound(0), sound(8)) && sameJsonSound(sound(64), sound(0)))
  assert.ok(!sameJsonSound(sound(0), sound(65)))
  assert.ok(!sameJsonSound(sound(0, 600), sound(8, 600)))
  assert.ok(!sameJsonSound(sound(0), sound(8, 900, 'HD')))
})
