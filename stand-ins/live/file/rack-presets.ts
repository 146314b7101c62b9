// A rack's preset is built otherwise than the rack in a Set: the chains stand beside the rack's element,
// each device in a wrapper, and of a plug-in there is only its state. This turns one into the other.
import { isPluginClass } from '../devices/contents.ts'
import { chainDevices, deviceList, emptyChain, withLetter } from './chains.ts'
import { isRackClass, nameOf } from './devices.ts'
import { protectionNumber } from './document.ts'
import { fileRef } from './file-refs.ts'
import { macroOf, mapToMacro } from './macros.ts'
import { deviceElement } from './parameters.ts'
import { PLUGIN_INFOS, addPluginKnob, pluginName, pluginPreset, shownKnobs } from './plugins.ts'
import { XmlElement } from './xml.ts'

/**
 * Converts racks in both directions by moving elements, so the tree handed in is used up. On the
 * way out `toRackPreset` wraps the rack, then empties its chain lists into the preset's, and
 * `chainPreset` sends nested racks back through it. On the way in `unwrap` lifts the device out
 * and `chainOf` rebuilds each chain, which unwraps its own entries in turn. Plug-ins take a
 * separate route, `pluginEntry` out and `pluginDevice` in, and these two have to agree on where
 * each knob's settings stand.
 */
const LISTS = { Branches: 'BranchPresets', ReturnBranches: 'ReturnBranchPresets' }

/** A chain's members in a Set and in a preset, in the preset's order. */
const chainMembers = (tag: string): Record<string, string> => ({
  BranchSelectorRange: 'BranchSelectorRange',
  Color: 'DocumentColorIndex',
  AutoColored: 'AutoColored',
  [tag === 'DrumBranch' ? 'BranchInfo' : 'ZoneSettings']: 'ZoneSettings',
})

/**
 * Renames the element itself, not a copy, and drops its `Id`. The result is a list of one, or an
 * empty one when the element is missing, so callers can spread or loop over it without a check.
 */
function retag(element: XmlElement | undefined, tag: string): XmlElement[] {
  if (!element) return []
  element.tag = tag
  delete element.attributes.Id
  return [element]
}

/** A real preset names a plug-in by its id alone. This Live knows plug-ins by name, and adds that. */
const nameFromId = (preset: XmlElement): string =>
  [preset.tag.replace('Preset', ''), preset.valueAt('UniqueId')]
    .concat(
      preset.under('Uid').map(({ attributes }) => (Number(attributes.Value) >>> 0).toString(16)),
    )
    .filter(Boolean)
    .join('-')

/**
 * The element handed on is the plug-in's state as the device holds it, with the device's name,
 * switch and knobs written into it. A device without such a state would throw at the first `put`.
 */
function pluginEntry(device: XmlElement): XmlElement {
  const preset = pluginPreset(device)!
  const name = pluginName(device)
  // A name that can be worked out from the id is left blank, and `pluginDevice` works it out
  // again. For a `VstPreset` with the UniqueId 1234 and no Uid that name is "Vst-1234".
  preset.put({
    Name: name === nameFromId(preset) ? '' : name,
    IsOn: device.valueAt('On/Manual') ?? true,
    PowerMacroControlIndex: macroOf(device.at('On')),
  })
  const settings = preset.make('ParameterSettings')
  // Settings that the state already had are dropped first, or the knobs would be listed twice.
  settings.kids = []
  for (const slot of shownKnobs(device)) {
    const knob = slot.make('ParameterValue')
    const setting = settings.list(new XmlElement('PluginParameterSettings')).put({
      Index: slot.attributes.Id ?? 0,
      VisualIndex: slot.numberAt('VisualIndex'),
      ParameterId: slot.numberAt('ParameterId'),
      Type: slot.tag,
      MacroControlIndex: macroOf(knob),
    })
    const range = setting.make('MidiControllerRange')
    // Only a knob on a macro, whose number is 0 or more, has its range carried over. The range
    // goes inside an element of the same tag, and that doubled path is what `pluginDevice` looks
    // for.
    if (macroOf(knob) >= 0) range.list(knob.make('MidiControllerRange'))
    setting.put({ LomId: 0 })
  }
  return preset
}

function pluginDevice(preset: XmlElement, first: boolean): XmlElement {
  const device = deviceElement(preset.tag === 'AuPreset' ? 'AuPluginDevice' : 'PluginDevice')
  const info = device.make(`PluginDesc/${PLUGIN_INFOS[preset.tag]}[0]`)
  // Has to be read here, as the last step blanks the preset's `Name`.
  const name = preset.valueAt('Name') || nameFromId(preset)
  info.make('Preset').list(preset)
  if (preset.tag === 'VstPreset') {
    // Nothing says what a VST2 is: at the head of an instrument's chain it is taken for one.
    info.put({ PlugName: name, UniqueId: preset.numberAt('UniqueId'), Category: first ? 2 : 1 })
  } else {
    // The preset keeps its own `Uid`, so the plug-in's info gets a clone.
    info.put({ Name: name }).kids.push(preset.make('Uid').clone())
    info.put({ DeviceType: preset.numberAt('DeviceType') })
  }
  device.put({ 'On/Manual': preset.valueAt('IsOn') ?? true }).make('ParameterList')
  // Without a stored number the macro counts as -1, the same as no macro.
  mapToMacro(device.make('On'), preset.numberAt('PowerMacroControlIndex', -1))
  for (const setting of preset.under('ParameterSettings')) {
    const id = setting.numberAt('ParameterId')
    const slot = addPluginKnob(device, { n: `Parameter ${id}`, min: 0, max: 1 }, id)
    // The kind of element and the `Id` that the slot had in the Set were stored as `Type` and
    // `Index`; here they replace what the new slot came with.
    slot.tag = setting.valueAt('Type') ?? slot.tag
    slot.attributes.Id = setting.valueAt('Index') ?? '0'
    const knob = slot.put({ VisualIndex: setting.numberAt('VisualIndex') }).make('ParameterValue')
    mapToMacro(knob, setting.numberAt('MacroControlIndex', -1))
    const range = setting.at('MidiControllerRange/MidiControllerRange')
    if (range) knob.make('MidiControllerRange').kids = range.kids
  }
  // The preset now sits inside the device, so this clears what belongs to presets alone. It must
  // come last: the name and the loop above read these very members.
  preset.put({ Name: '' }).make('ParameterSettings').kids = []
  return device
}

/**
 * The device is moved into the wrapper, and `DeviceId` repeats its tag. A mixer must therefore
 * have its preset tag before it comes here.
 */
function wrapped(tag: string, device: XmlElement, minor: number): XmlElement {
  const wrapper = new XmlElement(tag).put({ OverwriteProtectionNumber: protectionNumber(minor) })
  wrapper.make('Device').list(device)
  const origin = wrapper.make('PresetRef/AbletonDefaultPresetRef[0]')
  origin.kids.push(fileRef(''))
  origin.append('DeviceId', { Name: device.tag })
  return wrapper
}

function chainPreset(chain: XmlElement, minor: number): XmlElement {
  const preset = new XmlElement(`${chain.tag}Preset`).put({
    Name: chain.valueAt('Name/UserName') ?? '',
    IsSoloed: chain.valueAt('IsSoloed') ?? false,
  })
  const entries = preset.make('DevicePresets')
  // Entries follow the order of the devices, as `chainOf` rebuilds the chain by position.
  for (const device of chainDevices(chain)) {
    if (isRackClass(device.tag)) entries.list(toRackPreset(device, minor))
    else if (isPluginClass(device.tag)) entries.list(pluginEntry(device))
    else entries.list(wrapped('AbletonDevicePreset', device, minor))
  }
  // Only a `MidiEffectBranch` gets a `MidiBranchMixerDevice`; an `InstrumentBranch`, for one, gets
  // an `AudioBranchMixerDevice`. `chainOf` turns either back into `MixerDevice`.
  const signal = chain.tag === 'MidiEffectBranch' ? 'Midi' : 'Audio'
  for (const mixer of retag(chain.at('MixerDevice'), `${signal}BranchMixerDevice`)) {
    preset.make('MixerPreset').list(wrapped('AbletonDevicePreset', mixer, minor))
  }
  for (const [inSet, inPreset] of Object.entries(chainMembers(chain.tag))) {
    preset.kids.push(...retag(chain.at(inSet), inPreset))
  }
  return preset
}

/** Takes the rack's element apart for it. */
export function toRackPreset(rack: XmlElement, minor: number): XmlElement {
  const preset = wrapped('GroupDevicePreset', rack, minor)
  for (const [inSet, inPreset] of Object.entries(LISTS)) {
    const list = preset.make(inPreset)
    // `splice(0)` empties the rack's own list while handing over its chains, so no chain stands
    // both in the rack and beside it.
    for (const chain of rack.make(inSet).kids.splice(0)) list.list(chainPreset(chain, minor))
  }
  return preset
}

/** `place` is the chain's in its list. */
function chainOf(preset: XmlElement, place: number, isReturn: boolean): XmlElement {
  // "DrumBranchPreset" becomes "DrumBranch", but a return chain takes its tag from the list it
  // stood in.
  const chain = emptyChain(isReturn ? 'ReturnBranch' : preset.tag.replace(/Preset$/, ''))
  const name = preset.valueAt('Name') ?? ''
  chain.put({ IsSoloed: preset.valueAt('IsSoloed') ?? false })
  const devices = deviceList(chain)
  // Stays true while the devices so far have "Midi" in their tags. In an instrument chain of a
  // MIDI effect and two VST2 plug-ins, the first plug-in is taken for the instrument and the
  // second is not.
  let takesNotes = chain.tag === 'InstrumentBranch' || chain.tag === 'DrumBranch'
  for (const entry of preset.under('DevicePresets')) {
    const device = entry.tag in PLUGIN_INFOS ? pluginDevice(entry, takesNotes) : unwrap(entry)
    takesNotes &&= device.tag.includes('Midi')
    devices.list(device)
  }
  const shown = name || devices.kids.map(nameOf).join(' | ')
  // Only a return chain with a name of its own gets a letter, by its place. Without a name, it
  // shows its devices' names joined by " | ", like other chains.
  const EffectiveName = isReturn && name !== '' ? withLetter(name, place) : shown
  chain.make('Name').put({ EffectiveName, UserName: name })
  chain.kids.push(
    ...retag(preset.under('MixerPreset/AbletonDevicePreset/Device')[0], 'MixerDevice'),
  )
  for (const [inSet, inPreset] of Object.entries(chainMembers(chain.tag))) {
    chain.kids.push(...retag(preset.at(inPreset), inSet))
  }
  return chain
}

/** The device that a preset holds, as a Set would hold it. Takes the preset apart for it. */
export function unwrap(preset: XmlElement): XmlElement {
  // Both wrappers end in "DevicePreset". An element of another kind, or a wrapper that holds no
  // device, comes back as it is.
  const device = preset.tag.endsWith('DevicePreset') ? preset.under('Device')[0] : undefined
  if (!device) return preset
  for (const [inSet, inPreset] of Object.entries(LISTS)) {
    for (const [place, chain] of preset.under(inPreset).entries()) {
      device.make(inSet).list(chainOf(chain, place, inSet === 'ReturnBranches'))
    }
  }
  return device
}
