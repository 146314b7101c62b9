// Plug-ins in files: what they are, their state, and the knobs that they show to Live.
import { firstSound, isContainer, joinState, pluginId, splitState } from '../devices/contents.ts'
import type { Parameter } from '../devices/parameter.ts'
import { protectionNumber } from './document.ts'
import { fillParameter } from './parameters.ts'
import { XmlElement } from './xml.ts'

/** From the element that holds a plug-in's state to the one that describes it. */
export const PLUGIN_INFOS: Record<string, string> = {
  Vst3Preset: 'Vst3PluginInfo',
  VstPreset: 'VstPluginInfo',
  AuPreset: 'AuPluginInfo',
}

const INSTRUMENT = 1
const EFFECT = 2
const VST2_SYNTH = 2
const VST2_EFFECT = 1

export const OWN_PLUGINS = ['Vantoro Player', 'Vantoro Player FX', 'Vantoro Tap'] as const

/** The four words of a VST3's class id. The app's own plug-ins differ in the last one only. */
function classId(name: string): number[] {
  const own = OWN_PLUGINS.findIndex((known) => known === name)
  if (own >= 0) return [0x56616e74, 0x6f726f50, 0x6c617965, 0x72000001 + own]
  return [0, 1, 2, 3].map((i) => parseInt(pluginId(name + '+'.repeat(i)), 16) | 0)
}

const pluginInfo = (device: XmlElement): XmlElement | undefined => device.under('PluginDesc')[0]

export const pluginPreset = (device: XmlElement): XmlElement | undefined =>
  pluginInfo(device)?.under('Preset')[0]

export const pluginName = (device: XmlElement): string =>
  pluginInfo(device)?.valueAt('PlugName') ?? pluginInfo(device)?.valueAt('Name') ?? ''

export function pluginKind(device: XmlElement): string {
  const info = pluginInfo(device)
  const synth =
    info?.numberAt('DeviceType') === INSTRUMENT || info?.numberAt('Category') === VST2_SYNTH
  return synth ? 'instrument' : 'audio_effect'
}

/** What describes a plug-in that no file has brought. Its state tells a VST2 from a VST3. */
export function describePlugin(
  device: XmlElement,
  { name, kind, state }: { name: string; kind: unknown; state: Uint8Array | undefined },
  minor: number,
): void {
  const vst = !state || isContainer(state) ? 'Vst3Preset' : 'VstPreset'
  const tag = device.tag === 'AuPluginDevice' ? 'AuPreset' : vst
  const info = device.make(`PluginDesc/${PLUGIN_INFOS[tag]}[0]`)
  const preset = info.make(`Preset/${tag}[0]`)
  preset.put({ OverwriteProtectionNumber: protectionNumber(minor), MpeEnabled: 0 })
  preset.make('ParameterSettings')
  preset.put({
    IsOn: true,
    PowerMacroControlIndex: -1,
    'PowerMacroMappingRange/Min': 64,
    'PowerMacroMappingRange/Max': 127,
    IsFolded: false,
    StoredAllParameters: true,
    DeviceLomId: 0,
    DeviceViewLomId: 0,
    IsOnLomId: 0,
    ParametersListWrapperLomId: 0,
  })
  const isSynth = kind === 'instrument'
  if (tag === 'VstPreset') {
    const UniqueId = classId(name)[0]!
    preset.put({ UniqueId })
    info.put({ PlugName: name, UniqueId, Category: isSynth ? VST2_SYNTH : VST2_EFFECT })
  } else {
    info.put({ Name: name })
    for (const element of [preset, info]) {
      classId(name).forEach((word, i) => element.put({ [`Uid/Fields.${i}`]: word }))
      element.put({ DeviceType: isSynth ? INSTRUMENT : EFFECT })
    }
  }
  putState(device, new Uint8Array())
  preset.put({ Name: '' }).make('PresetRef')
  device.make('ParameterList')
}

/** A plug-in that is given no state has the sound that it begins with. */
export function stateOf(device: XmlElement): Uint8Array {
  const preset = pluginPreset(device) ?? new XmlElement('')
  const sound = preset.bytesAt(preset.tag === 'Vst3Preset' ? 'ProcessorState' : 'Buffer')
  if (sound.length === 0) return firstSound(pluginName(device))
  return preset.tag === 'Vst3Preset' ? joinState(sound, preset.bytesAt('ControllerState')) : sound
}

export function putState(device: XmlElement, state: Uint8Array): void {
  const preset = pluginPreset(device)
  if (preset?.tag !== 'Vst3Preset') return preset?.putBytes('Buffer', state)
  const [sound, controller] = splitState(state)
  preset.putBytes('ProcessorState', sound)
  preset.putBytes('ControllerState', controller)
}

/** A Set has 128 slots for a plug-in's knobs, of which most are empty. */
export const shownKnobs = (device: XmlElement): XmlElement[] =>
  device
    .under('ParameterList')
    .filter((slot) => slot.numberAt('ParameterId') !== -1)
    .toSorted((a, b) => a.numberAt('VisualIndex') - b.numberAt('VisualIndex'))

export function addPluginKnob(device: XmlElement, info: Parameter, id: number): XmlElement {
  const slots = device.make('ParameterList')
  const place = slots.kids.length
  const slot = slots.list(new XmlElement('PluginFloatParameter'))
  slot.put({ ParameterName: info.n, ParameterId: id, VisualIndex: place })
  fillParameter(slot.make('ParameterValue'), info.min, [info.min, info.max])
  return slot
}
