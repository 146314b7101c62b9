import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ACCOUNT_FULL_MARK } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import { PlaceGoneError } from '../place/index.ts'
import { WrongContent } from '../relay/index.ts'
import { lockedFile, retryable, transferTrouble } from './index.ts'
import { plainReason, shareTrouble, troubleDetail } from './transfer-trouble.ts'

const coded = (code: string): Error => Object.assign(new Error(code), { code })
const missing = { why: 'drive', drive: 'E:', path: 'E:\\Files', code: 'ENOENT' } as const

test('each failure has its message, and is retried only where that can help', () => {
  const cases: [error: Error, kind: string, words: RegExp, again: boolean][] = [
    [new PlaceGoneError(missing, null), 'folder-missing', /^E: isn't connected/, false],
    [coded('ENOSPC'), 'disk-full', /disk is full/, false],
    [coded('EBUSY'), 'blocked', /another program/, true],
    [coded('EACCES'), 'blocked', /another program/, false],
    [coded('ENOENT'), 'not-found', /isn't there on this computer/, false],
    [new ApiError(404, 'file not found'), 'missing', /hasn't uploaded it/, true],
    [new ApiError(507, 'full'), 'server-full', /out of disk space/, false],
    [new ApiError(403, 'view-only'), 'refused', /refused it/, false],
    [new ApiError(413, `x ${ACCOUNT_FULL_MARK} x`), 'refused', /no online storage left/, false],
    [new ApiError(413, 'it reached the storage limit'), 'refused', /no room left on its/, false],
    [new ApiError(413, 'file exceeds 5 bytes'), 'refused', /larger than/, false],
    [new ApiError(400, 'odd'), 'network', /connection/, false],
    [new ApiError(0, 'unreachable'), 'network', /connection/, true],
    [new ApiError(503, 'restarting'), 'network', /connection/, true],
    [new WrongContent('other bytes'), 'damaged', /damaged/, true],
    [new Error('upload stalled'), 'network', /connection/, true],
  ]
  for (const [error, kind, words, again] of cases) {
    const trouble = transferTrouble(error)
    assert.deepEqual([trouble.kind, retryable(error, 'linux')], [kind, again], error.message)
    assert.match(trouble.text, words)
  }
  assert.equal(troubleDetail(new ApiError(401, '')), 'The session server refused it.')
  assert.equal(
    troubleDetail(coded('ENOSPC')),
    "This computer's disk is full. Vantoro tries again by itself.",
  )
  assert.equal(
    plainReason(new ApiError(0, 'Cannot reach http://relay:8787', coded('ENETUNREACH'))),
    'the connection to the session server failed',
  )
  const denied = shareTrouble(coded('EPERM'), 'darwin')
  assert.deepEqual([denied.kind, /Files and Folders/.test(denied.text)], ['blocked', true])
  // Windows says "denied" of a file that is only in use.
  assert.deepEqual(
    (['win32', 'darwin'] as const).map((system) => lockedFile(coded('EPERM'), system)),
    [true, false],
  )
})
