import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { pluginStateAt, withStatesOf, withoutPluginStates } from './plugin-states.ts'

const plugin = (states: string): string => `<Vst3Preset Id="0"><Uid />${states}</Vst3Preset>`
const rack = (...entries: string[]): string =>
  `<Ableton><GroupDevicePreset><Device><InstrumentGroupDevice /></Device><BranchPresets><InstrumentBranchPreset Id="0"><DevicePresets>${entries.join('')}</DevicePresets></InstrumentBranchPreset></BranchPresets></GroupDevicePreset></Ableton>`

const STATES = '<ProcessorState>\n\t0A0b\n</ProcessorState><ControllerState>0C</ControllerState>'
const BARE = '<ProcessorState></ProcessorState><ControllerState></ControllerState>'
const OTHERS = '<ProcessorState>FF</ProcessorState><ControllerState />'

test("a preset loses its plug-ins' states, but for those that stay", () => {
  const xml = rack(plugin(STATES), plugin(OTHERS))
  equal(
    withoutPluginStates(xml),
    rack(plugin(BARE), plugin('<ProcessorState></ProcessorState><ControllerState />')),
  )
  equal(withoutPluginStates(xml, new Set(['0.1'])), rack(plugin(BARE), plugin(OTHERS)))
  // Comments and tags inside a state hide none of it.
  equal(withoutPluginStates('<Buffer a="1">AA<!-- -->BB<x/></Buffer >'), '<Buffer a="1"></Buffer >')
})

test('a state is read as Live saves it, and given to a plug-in in another place', () => {
  const xml = rack(plugin(STATES))
  const { bytes, sound } = pluginStateAt(xml, '0.0')!
  deepEqual([sound.toString('hex'), bytes.toString('hex', 16)], ['0a0b', '0a0b0c'])
  deepEqual(
    [1, 2, 3].map((word) => bytes.readUInt32LE(4 * word)),
    [1, 2, 1],
  )
  equal(pluginStateAt(rack(plugin(BARE)), '0.0'), undefined)
  equal(
    withStatesOf(
      rack(plugin(OTHERS), plugin('<ProcessorState /><ControllerState />')),
      xml,
      new Map([['0.1', '0.0']]),
    ),
    rack(plugin(OTHERS), plugin(STATES)),
  )
})
