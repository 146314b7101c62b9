import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DocNode, Props } from '@vantoro/core'
import type { AppliedContents, PresetRecords } from './content-managers.ts'
import { blobStanding, playsOther, presetStanding, soundStanding } from './standing.ts'

const ref = (hex: string) => ({ sha256: hex.repeat(64), name: 'a', size: 1 })
const [old, other] = [ref('a'), ref('b')]

/** Live was given the file "a" under the word "w1". */
const held: Partial<AppliedContents> = {
  available: true,
  knownOf: () => 'w1',
  appliedOf: () => old.sha256,
}
const files = held as AppliedContents
const presets = (isShort: boolean) => {
  const records: Partial<PresetRecords> = {
    loadedOf: () => old.sha256,
    knownOf: () => ({ digest: 'w1' }),
    isShort: () => isShort,
    newerOf: () => false,
    partialOf: () => null,
  }
  return { records: records as PresetRecords, canReload: true, wants: () => true }
}
const device = (props: Props): DocNode => ({
  id: 'd',
  type: 'device',
  parent: 't',
  order: 'a0',
  props,
})

const KINDS = {
  sound: soundStanding.bind(null, files),
  blob: blobStanding.bind(null, files),
  preset: presetStanding.bind(null, presets(false)),
  'short preset': presetStanding.bind(null, presets(true)),
}

test("a device is ahead of the session with the person's change, and behind until it holds the session's", () => {
  const cases: [kind: keyof typeof KINDS, session: Props, live: Props, expected: string][] = [
    ['sound', { pluginState: old }, { _pstate: 'w1' }, ''],
    ['sound', { pluginState: old }, { _pstate: 'w2' }, 'ahead'],
    ['sound', { pluginState: other }, { _pstate: 'w1' }, 'wholly'],
    ['sound', { pluginState: other }, { _pstate: 'w2' }, 'ahead, wholly'],
    // Live says that it holds the session's, whoever put it there.
    ['sound', { pluginState: other, pluginSig: 'w2' }, { _pstate: 'w2' }, ''],
    ['blob', { blob: other }, { _blobsig: 'w1' }, 'wholly'],
    ['preset', { preset: other }, { _digest: 'w2' }, 'ahead, wholly'],
    ['short preset', { preset: old }, { _digest: 'w1' }, 'partly'],
  ]
  for (const [kind, session, live, expected] of cases) {
    const { ahead, behind } = KINDS[kind](device(session), device(live))
    const said = [ahead && 'ahead', behind].filter(Boolean).join(', ')
    assert.equal(said, expected, JSON.stringify([kind, session, live]))
  }
})

test('a plug-in that changes by itself plays the session, one that the person is at does not', () => {
  const plays = (live: Props, touched = false): boolean => {
    const plugins = { ...files, knobs: { touchedSince: () => touched } }
    const managers = { presets: presets(false), plugins, blobs: files }
    return !playsOther(managers, device({ pluginState: old }), device(live))
  }
  assert.ok(plays({ _pstate: 'w2' }))
  assert.ok(!plays({ _pstate: 'w2', _pedit: true }))
  assert.ok(!plays({ _pstate: 'w2' }, true), 'its window was open a moment ago')
})
