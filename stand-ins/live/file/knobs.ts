// A device's knobs in its element. Those of a device that this Live has a model of are found by name; a
// plug-in, a Max device and any other one has the knobs that the file lists.
import { isPluginClass } from '../devices/contents.ts'
import { findDevice, listParameters } from '../devices/library.ts'
import { toggle, type Listed, type Parameter } from '../devices/parameter.ts'
import { knobPath } from './knob-paths.ts'
import { fillParameter, floatText, isParameter, numberOf, parametersIn } from './parameters.ts'
import { addPluginKnob, shownKnobs } from './plugins.ts'
import { XmlElement } from './xml.ts'

/** A knob with the value that it has while the file lacks it. */
export interface Knob extends Listed {
  element: XmlElement | undefined
}

const MAX_KNOBS = 'ParameterList/ParameterList'
const ON = toggle('Device On', 1)

export const isMaxClass = (className: string): boolean => className.startsWith('MxDevice')

const isSwitch = (knob: XmlElement): boolean =>
  /^(?:true|false)$/.test(knob.valueAt('Manual') ?? '')

const listed = (info: Parameter, element: XmlElement | undefined): Knob => ({
  info,
  value: info.min,
  element,
})

/** The file gives the range over which a controller moves a knob, which is its own unless it is mapped. */
function described(n: string, element: XmlElement): Knob {
  if (isSwitch(element)) return listed(toggle(n).info, element)
  const steps = !element.at('ModulationTarget')
  const ends = [
    element.numberAt('MidiControllerRange/Min'),
    element.numberAt('MidiControllerRange/Max', steps ? 127 : 1),
    element.numberAt('Manual'),
  ]
  const range = { min: Math.min(...ends), max: Math.max(...ends) }
  return listed({ n, ...range, ...(steps && { q: true }) }, element)
}

function maxKnob(slot: XmlElement): Knob {
  const items = slot.under('Names').map((name) => name.valueAt('Name') ?? '')
  const info: Parameter = {
    n: slot.valueAt('Name') ?? '',
    min: slot.numberAt('MinValue'),
    max: slot.numberAt('MaxValue'),
    ...(slot.tag !== 'MxDFloatParameter' && { q: true }),
    ...(items.length > 0 && { items }),
  }
  return listed(info, slot.at('Timeable'))
}

function fileKnobs(device: XmlElement): Knob[] {
  if (isMaxClass(device.tag)) return device.under(MAX_KNOBS).map(maxKnob)
  if (isPluginClass(device.tag)) {
    return shownKnobs(device).map((slot) =>
      listed({ n: slot.valueAt('ParameterName') ?? '', min: 0, max: 1 }, slot.at('ParameterValue')),
    )
  }
  return parametersIn(device)
    .filter(([path]) => path !== 'On')
    .map(([path, element]) =>
      described(path.replace(/\/Slot\/Value|#\d+/g, '').replaceAll('/', ' '), element),
    )
}

/** In the order in which this Live lists them, the on switch first. */
export function knobsOf(device: XmlElement, minor: number): Knob[] {
  const model = findDevice(device.tag, minor)
  if (model?.className !== device.tag) {
    return [{ ...ON, element: device.at('On') }, ...fileKnobs(device)]
  }
  return listParameters(model, minor).map(({ info, value }) => {
    const element = device.at(knobPath(device.tag, info.n))
    const shown =
      element && device.valueAt(element.tag.replace('MacroControls', 'MacroDisplayNames'))
    const renamed = element?.tag.startsWith('MacroControls') && shown && shown !== info.n
    return { info: renamed ? { ...info, n: shown, on: info.n } : info, value, element }
  })
}

/** A model's range may be another than the real knob's: what lies beyond it shows as its end. */
export function knobValue({ info, value, element }: Knob): number {
  const text = element?.valueAt('Manual') ?? element?.attributes.Value
  const held = Math.min(Math.max(text === undefined ? value : numberOf(text), info.min), info.max)
  return info.q ? Math.round(held) : Math.fround(held)
}

/** A knob that nobody moved keeps its digits. `adds`: a knob that the element lacks is made anyway. */
export function putKnob(device: XmlElement, knob: Knob, value: number, adds: boolean): void {
  const { info, element } = knob
  if (value === knobValue(knob) && (element || !adds)) return
  if (!element) {
    const made = device.make(knobPath(device.tag, info.on ?? info.n))
    if (info.items?.join() === 'Off,On') fillParameter(made, value !== 0)
    else fillParameter(made, value, [info.min, info.max], !info.q)
  } else if (isParameter(element)) {
    element.put({ Manual: isSwitch(element) ? value !== 0 : floatText(value) })
  } else element.attributes.Value = String(value !== 0)
}

/** Has a plug-in or a Max device show these knobs behind its on switch. */
export function listKnobs(device: XmlElement, params: readonly Parameter[], ids: number[]): void {
  const slots = device.make(isMaxClass(device.tag) ? MAX_KNOBS : 'ParameterList')
  slots.kids = []
  for (const [i, info] of params.slice(1).entries()) {
    if (!isMaxClass(device.tag)) {
      addPluginKnob(device, info, ids[i] ?? i)
      continue
    }
    const { n, min, max, q, items } = info
    const [type, kind] = items ? [2, 'Enum'] : q ? [1, 'Int'] : [0, 'Float']
    const slot = slots.list(new XmlElement(`MxD${kind}Parameter`))
    slot.put({ Index: i, Type: type, Name: n, ShortName: n, MinValue: min, MaxValue: max })
    fillParameter(slot.make('Timeable'), min, [min, max], !items)
    for (const item of items ?? [])
      slot.make('Names').list(new XmlElement('Name').put({ Name: item }))
  }
}
