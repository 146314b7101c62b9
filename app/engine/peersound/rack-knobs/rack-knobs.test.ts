import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { test } from 'node:test'
import { realFiles, withReal } from '../../../../test/real-files.ts'
import { presetXml } from '../../sets/index.ts'
import { innerTargets } from './inner-targets.ts'
import type { InnerPlace } from './inner-targets.ts'
import { rackKnobs } from './rack-knobs.ts'

const values = (fields: Record<string, unknown>): string =>
  Object.entries(fields)
    .map(([name, value]) => `<${name} Value="${String(value)}"/>`)
    .join('')
const inside = (names: string, body: string): string =>
  names.split(' ').reduceRight((inner, name) => `<${name}>${inner}</${name}>`, body)
const rack = (device: string, content: string): string =>
  inside(
    'GroupDevicePreset',
    inside('Device AudioEffectGroupDevice', device) +
      inside('BranchPresets Branch DevicePresets', content),
  )
const knob = (fields: Record<string, unknown>, more = ''): string =>
  inside('PluginParameterSettings', values({ Type: 'PluginFloatParameter', ...fields }) + more)
const mapping = (n: number, Channel: number): string =>
  inside(
    `MacroControls.${n}`,
    inside('KeyMidi', values({ Channel, NoteOrController: 0, IsNote: false })) +
      inside('MidiControllerRange', values({ Min: 20, Max: 100 })),
  )

const plugin = inside(
  'Vst3Preset',
  values({ PowerMacroControlIndex: -1 }) +
    inside(
      'ParameterSettings',
      knob(
        { VisualIndex: 1, ParameterId: 7, MacroControlIndex: 3 },
        inside('MidiControllerRange MidiControllerRange', values({ Min: 0.2, Max: 0.8 })),
      ) +
        knob({ VisualIndex: 0, ParameterId: 9 }) +
        knob({ VisualIndex: 2 }),
    ),
)
const nested = inside('Ableton', rack('', rack(mapping(3, 16) + mapping(4, 15), plugin)))

test('what is drawn for a rack moves the knobs of a plug-in in the rack inside it', () => {
  const map = rackKnobs(nested)
  assert.deepEqual(map.get('0.0')?.macros, [{ index: 3, outer: 0, min: 20, max: 100 }])
  const place: InnerPlace = {
    deviceId: 'd',
    name: 'Hall',
    rackId: 'r',
    path: '0.0.0.0',
    sig: 'abcdef',
    ...map.get('0.0.0.0'),
    racks: new Map([['0.0', map.get('0.0')!.macros!]]),
    steps: {},
  }
  const hits = (target: string, more: Partial<InnerPlace> = {}, windows = false): unknown =>
    innerTargets([{ ...place, ...more }], windows)
      .of(target)
      ?.map(({ deviceId: _id, ...hit }) => ('why' in hit ? hit.why : hit))
  const from = [20, 100].map((macro) => 0.2 + ((0.8 - 0.2) * macro) / 127)
  const own = (index: number): string => `r:n:abcdef:0.0.0.0:PluginDevice:${index}`
  assert.deepEqual(hits('r:1'), [{ id: 7, kind: 'f', max: 1, from }])
  assert.deepEqual([hits('r:2'), hits('r:0'), hits('other:1')], [[], [], undefined])
  assert.deepEqual(hits('r:1', { steps: { 2: 4 } }), [
    'a macro that moves a knob of Hall that takes steps is drawn',
  ])
  assert.deepEqual(hits(own(1), { steps: { 1: 4 } }), [{ id: 9, kind: 'e', max: 4 }])
  assert.deepEqual(hits(own(2)), ['a knob of Hall that a macro moves is drawn as well'])
  assert.deepEqual(hits(own(0)), ["Hall's Device On is automated"])
  assert.deepEqual(hits(own(0), {}, true), [{ id: 0, kind: 'b', max: 1, on: true }])
  assert.deepEqual(hits(own(1), { sig: '123456' }), [
    'what is drawn for the rack names it as it was made before',
  ])
})

/** Read with an ordinary XML parser: how many knobs are shown, with the first and the last id. */
const KNOWN_RACKS = [
  '11.3-four-vst3 0.0',
  '11.3-four-vst3 0.1 38 48 1636',
  '11.3-four-vst3 0.2 13 720135338 887087884',
  '11.3-four-vst3 0.3 13 720135338 887087884',
  '11.3-nested-effect-racks 0.0 0>0:0-127 1>1:0-127 2>2:0-127',
  '11.3-nested-with-vst2-and-vst3 0.2.0.1 7 212399277 163560644',
  '11.3-nested-with-vst2-and-vst3 0.2.0.6.0.0 37 0 36',
  '11.3-vst2-vocoder-shifter 0.0 1 36 36',
  '11.3-vst3-and-max-instrument 0.5 18 2004703496 783923006',
]

test("a collaborator's preset can't fill the memory with knobs or plug-ins", () => {
  const device = `<Device><PluginDevice Shown="${'1 '.repeat(2 ** 25)}"></PluginDevice></Device>`
  for (const many of [inside('AbletonDevicePreset', device), '<Vst3Preset/>'.repeat(100_000)])
    assert.ok(rackKnobs(inside('Ableton', rack('', many))).size < 50_000)
})

test('the racks that real Lives saved are read', withReal('adg'), () => {
  for (const { name, path } of realFiles('adg')) {
    const file = basename(name, '.adg')
    const found = [...rackKnobs(presetXml(readFileSync(path)))].map(
      ([at, { knobs, macros = [] }]) => {
        const moves = macros.map(({ outer, index, min, max }) => `${outer}>${index}:${min}-${max}`)
        const shown = knobs.length > 0 ? [knobs.length, knobs[0]!.id, knobs.at(-1)!.id] : []
        return [file, at, ...shown, ...moves].join(' ')
      },
    )
    const known = KNOWN_RACKS.filter((line) => line.startsWith(`${file} `))
    if (known.length > 0) assert.deepEqual(found, known)
  }
})
