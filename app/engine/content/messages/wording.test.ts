import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { filesText } from './index.ts'
import { bytesText } from './wording.ts'

test('sizes keep one decimal below ten, and counts their separator', () => {
  deepEqual([1, 1023, 1024, 1536, 9.96 * 1024, 10240, 2 ** 20, 2 ** 51].map(bytesText), [
    '1 bytes',
    '1023 bytes',
    '1.0 KB',
    '1.5 KB',
    '10.0 KB',
    '10 KB',
    '1.0 MB',
    '2048 TB',
  ])
  deepEqual([0, 1, 1234].map(filesText), ['0 files', '1 file', '1,234 files'])
})
