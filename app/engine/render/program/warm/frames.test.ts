/*
 * Feeds one stream of good frames, garbage and a broken head to a new `FrameReader` for every
 * piece size, and checks the frames found and the bytes skipped.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FrameReader, encodeFrame } from './frames.ts'

/**
 * The data is 7 bytes per `re`, all opening braces, so it could itself pass for the start of a
 * head.
 */
const reply = (re: number): Buffer => encodeFrame(JSON.stringify({ re }), Buffer.alloc(re * 7, '{'))

test('frames are found behind garbage, however the output is cut into pieces', () => {
  const garbage = [
    Buffer.from('a plug-in says {"hello": 1}\n'),
    // Plausible lengths, and then no head.
    Buffer.from([9, 0, 0, 0, 0, 0, 0, 0, 120]),
    // Once the reader is lost, a head must also parse.
    Buffer.concat([Buffer.from('!'), encodeFrame('{not json', Buffer.alloc(3, 255))]),
  ]
  const output = Buffer.concat([
    garbage[0]!,
    reply(1),
    reply(2),
    garbage[1]!,
    reply(3),
    encodeFrame('{x'),
    garbage[2]!,
    reply(4),
  ])
  for (let size = 1; size <= output.length; size++) {
    const reader = new FrameReader()
    const found: unknown[] = []
    for (let at = 0; at < output.length; at += size) {
      for (const { head, data } of reader.push(output.subarray(at, at + size)))
        found.push(head.event ?? [head.re, data.length])
    }
    // `{x` arrives while the reader is in step, so it counts as a garbled frame and not as skipped
    // bytes.
    assert.deepEqual(found, [[1, 7], [2, 14], [3, 21], 'garbled', [4, 28]], `in pieces of ${size}`)
    assert.equal(reader.skipped, Buffer.concat(garbage).length)
  }
})
