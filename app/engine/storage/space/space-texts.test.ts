/*
 * Pins the exact wording and rounding of the sizes that people read. Plain sizes round to the
 * nearest, while missing space always rounds up, so that freeing the amount shown is enough.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { needText, sizeText, waitText } from './index.ts'

const MiB = 1024 * 1024
const GiB = 1024 * MiB

test('sizes are formatted briefly, and missing space is rounded up in steps', () => {
  const sizes: [number, string][] = [
    [-5, '0 bytes'],
    [1023, '1023 bytes'],
    [1536, '2 KB'],
    [MiB, '1.0 MB'],
    [10 * MiB, '10 MB'],
    [1.25 * GiB, '1.3 GB'],
    [10 * GiB, '10 GB'],
  ]
  for (const [bytes, text] of sizes) assert.equal(sizeText(bytes), text)
  // The pairs sit at the edges of the steps: one byte over 100 MB moves to steps of 10 MB, one
  // over 990 MB to tenths of a GB.
  const needs: [number, string][] = [
    [1, '1 MB'],
    [100 * MiB, '100 MB'],
    [100 * MiB + 1, '110 MB'],
    [990 * MiB + 1, '1.0 GB'],
    [1500 * MiB, '1.5 GB'],
    [10 * GiB + 1, '11 GB'],
  ]
  for (const [bytes, text] of needs) assert.equal(needText(bytes), text)
  assert.equal(
    waitText('E:', MiB, { name: 'vox.wav', size: 1536 }),
    'Not enough space on E: for “vox.wav” (2 KB): free up 1 MB and it comes by itself',
  )
  assert.equal(waitText('E:', 0), "Not enough space on E:: it comes by itself once there's room")
})
