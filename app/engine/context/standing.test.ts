import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DocNode, Props } from '@vantoro/core'
import type { AppliedContents, PresetRecords } from './content-managers.ts'
import { standingOf } from './standing.ts'

const ref = (hex: string) => ({ sha256: hex.repeat(64), name: 'a', size: 1 })

/** A device of which Live was given the file "a" under the word "w1". */
function standing(session: Props, live: Props, { part = false } = {}) {
  const held: Partial<AppliedContents> = {
    available: true,
    knownOf: () => 'w1',
    appliedOf: () => ref('a').sha256,
  }
  const records: Partial<PresetRecords> = {
    loadedOf: () => ref('a').sha256,
    knownOf: () => ({ digest: 'w1' }),
    isShort: () => part,
    newerOf: () => false,
    partialOf: () => null,
  }
  const files = held as AppliedContents
  const presets = { records: records as PresetRecords, canReload: true, wants: () => true }
  const managers = { presets, plugins: files, blobs: files }
  const node: DocNode = { id: 'd', type: 'device', parent: 't', order: 'a0', props: session }
  const { ahead, behind } = standingOf(managers, node, { ...node, props: live })
  return [ahead && 'ahead', behind].filter(Boolean).join(', ')
}

test("a device is ahead of the session with the person's change, and behind until it holds the session's", () => {
  const [old, other] = [ref('a'), ref('b')]
  const cases: [session: Props, live: Props, expected: string][] = [
    [{ pluginState: old }, { _pstate: 'w1' }, ''],
    [{ pluginState: old }, { _pstate: 'w2' }, 'ahead'],
    [{ pluginState: other }, { _pstate: 'w1' }, 'wholly'],
    [{ pluginState: other }, { _pstate: 'w2' }, 'ahead, wholly'],
    // Live says that it holds the session's, whoever put it there.
    [{ pluginState: other, pluginSig: 'w2' }, { _pstate: 'w2' }, ''],
    [{ pluginState: other }, { _pstate: 'w1', _pmissing: true }, ''],
    [{ blob: other }, { _blobsig: 'w1' }, 'wholly'],
    [{ preset: other }, { _digest: 'w2' }, 'ahead, wholly'],
  ]
  for (const [session, live, expected] of cases)
    assert.equal(standing(session, live), expected, JSON.stringify([session, live]))
  assert.equal(standing({ preset: old }, { _digest: 'w1' }, { part: true }), 'partly')
})
