import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hybridLiveIr, maxNamed, needsPreset, sharedItsOwnWay } from './device-classes.ts'

const RULES = { maxNamed, sharedItsOwnWay, hybridLiveIr, needsPreset }

test('each kind of device is shared in its way', () => {
  const cases: [props: Record<string, unknown>, holds: string][] = [
    [{ className: 'Operator', insertName: 'Operator' }, ''],
    [{ className: 'AuPluginDevice', insertName: 'Strings Legacy' }, 'sharedItsOwnWay'],
    [
      { className: 'MxDeviceMidiEffect', insertName: 'LFO' },
      'maxNamed sharedItsOwnWay needsPreset',
    ],
    [{ className: 'MxDeviceMidiEffect', insertName: ' Max \t MIDI  effect ' }, 'needsPreset'],
    [{ className: 'MxDeviceInstrument', insertName: null }, 'needsPreset'],
    [{ className: 'Hybrid' }, 'hybridLiveIr needsPreset'],
    [{ className: 'Hybrid', 'x:ir_category_index': 9 }, 'needsPreset'],
    [{ className: 'AutoFilter', insertName: 'Auto Filter' }, ''],
    [{ className: 'AutoFilter', insertName: 'Auto Filter Legacy' }, 'needsPreset'],
    [{ className: 'OriginalSimpler' }, ''],
  ]
  for (const [props, holds] of cases) {
    const found = Object.entries(RULES).filter(([, rule]) => rule(props))
    assert.equal(found.map(([name]) => name).join(' '), holds, JSON.stringify(props))
  }
  assert.equal(needsPreset({ className: 'OriginalSimpler' }, true), true)
})
