// Parameters, the values that automation can point at, and what all devices begin with. Mixers and a
// track's sequencer are devices to Live, too.
import { XmlElement } from './xml.ts'

export type Range = readonly [min: number, max: number]

/** A 32-bit float is written with ten digits. */
export const floatText = (value: number): number =>
  Math.fround(value) === value ? Number(value.toPrecision(10)) : value

export const numberOf = (text = '0'): number =>
  text === 'true' ? 1 : text === 'false' ? 0 : Number(text)

export const isParameter = (element: XmlElement): boolean =>
  element.kids.some(({ tag }) => tag === 'Manual')

/** What envelopes point at. These `Id`s alone are unique in a whole Set; in presets all are 0. */
export const isPointee = ({ tag, attributes }: XmlElement): boolean =>
  attributes.Id !== undefined &&
  /(?:Automation|Modulation)Target$|^Pointee$|^ControllerTargets\./.test(tag)

export const addTarget = (to: XmlElement, tag: string): XmlElement =>
  to.append(tag, { Id: 0 }).put({ LockEnvelope: 0 })

/** Fills an element as a switch, which has no range, or as a knob or a choice. */
export function fillParameter(
  element: XmlElement,
  value: number | boolean,
  range?: Range,
  modulated = true,
): void {
  element.put({ LomId: 0, Manual: typeof value === 'number' ? floatText(value) : value })
  if (range) element.make('MidiControllerRange').put({ Min: range[0], Max: range[1] })
  addTarget(element, 'AutomationTarget')
  if (typeof value === 'boolean') element.make('MidiCCOnOffThresholds').put({ Min: 64, Max: 127 })
  else if (modulated) addTarget(element, 'ModulationTarget')
}

export function deviceElement(tag: string): XmlElement {
  const device = new XmlElement(tag).put({ LomId: 0, LomIdView: 0, IsExpanded: true })
  fillParameter(device.append('On'), true)
  device.put({ ModulationSourceCount: 0 })
  device.append('ParametersListWrapper', { LomId: 0 })
  device.append('Pointee', { Id: 0 })
  device.put({ LastSelectedTimeableIndex: 0, LastSelectedClipEnvelopeIndex: 0 })
  device.make('LastPresetRef/Value')
  device.make('LockedScripts')
  device.put({ IsFolded: false, ShouldShowPresetName: true, UserName: '', Annotation: '' })
  device.make('SourceContext/Value')
  return device
}

/** Every parameter below an element with its path, but not those of a rack's chains. */
export function parametersIn(element: XmlElement, above = ''): [path: string, XmlElement][] {
  return element.kids.flatMap((kid): [string, XmlElement][] => {
    if (kid.tag === 'Branches' || kid.tag === 'ReturnBranches' || kid.kids.length === 0) return []
    const path = above + kid.tag + (kid.attributes.Id === undefined ? '' : `#${kid.attributes.Id}`)
    return isParameter(kid) ? [[path, kid]] : parametersIn(kid, `${path}/`)
  })
}
