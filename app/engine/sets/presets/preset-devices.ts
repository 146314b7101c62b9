// Which devices a preset holds, and which of them an edition of Live can't run.
import { isMaxClass } from '../../live/index.ts'
import { deviceName } from '../../setup/index.ts'
import { IN_LIVE, fieldOf, lastSegment, unescapeXmlValue } from './file-refs.ts'
import type { BeyondEdition } from './types.ts'

export const A_MAX_DEVICE = 'a Max for Live device'
export const MAX_DEVICE_RE = /<MxDevice(?:Instrument|AudioEffect|MidiEffect)\b/g

const MAX_DEVICE_END_RE = /<\/MxDevice(?:Instrument|AudioEffect|MidiEffect)>/
const DEVICE_CLASS_RE = /<Device>\s*<([A-Za-z]\w*)(?=[\s/>])/g
const ROOT_CHILD_RE = /<Ableton\b[^>]*>\s*<([A-Za-z]\w*)(?=[\s/>])/
const PRESET_WRAPPERS = new Set(['GroupDevicePreset', 'AbletonDevicePreset', 'DevicePreset'])

/** `at`: the position of its open tag. */
export interface PresetDevice {
  cls: string
  at: number
}

const deviceOf = ({ 0: text, 1: cls = '', index }: RegExpExecArray): PresetDevice => ({
  cls,
  at: index + text.length - cls.length - 1,
})

function matchFrom(pattern: RegExp, xml: string, from: number): RegExpExecArray | null {
  const search = new RegExp(pattern)
  search.lastIndex = from
  return search.exec(xml)
}

export function presetOwnDevice(xml: string): PresetDevice | null {
  const root = ROOT_CHILD_RE.exec(xml)
  const child = root && deviceOf(root)
  if (child && !PRESET_WRAPPERS.has(child.cls)) return child
  const wrapped = matchFrom(DEVICE_CLASS_RE, xml, child?.at ?? 0)
  return wrapped && deviceOf(wrapped)
}

/** The name of the first Max patch that the text refers to, without its extension. */
export function patchStemIn(text: string): string | undefined {
  const path = /<(?:Relative)?Path Value="([^"]*)\.amxd"/i.exec(text)?.[1]
  return path && lastSegment(unescapeXmlValue(path))
}

export function userNameIn(text: string): string | undefined {
  const name = /<UserName Value="([^"]+)"/.exec(text)?.[1]
  return name && unescapeXmlValue(name)
}

export interface MaxPatch {
  /** The patch's name when it comes with Live; else that is `file`. */
  builtin: string | null
  file: string | null
  /** What the person named the device. */
  user: string | null
}

/** `text`: from the device's tag on. */
function maxPatchOf(text: string): MaxPatch {
  const device = text.slice(0, MAX_DEVICE_END_RE.exec(text)?.index)
  const slot = device.indexOf('<PatchSlot>')
  const reference = slot < 0 ? '' : device.slice(slot)
  const stem = patchStemIn(reference) || null
  const isBuiltin = fieldOf(reference, 'RelativePathType') === `${IN_LIVE}`
  return {
    builtin: isBuiltin ? stem : null,
    file: isBuiltin ? null : stem,
    user: userNameIn(slot < 0 ? device : device.slice(0, slot)) ?? null,
  }
}

/** `maxRuns` answers null when it can't tell, which counts as running. */
export function presetBeyond(
  xml: string,
  classesOff: ReadonlySet<string>,
  maxRuns: (builtin: string | null) => boolean | null,
): BeyondEdition {
  const own = presetOwnDevice(xml)
  const inside = Array.from(xml.matchAll(DEVICE_CLASS_RE), deviceOf)
  const devices = own && own.at !== inside[0]?.at ? [own, ...inside] : inside
  const found = new Map<string, BeyondEdition['found'][number]>()
  let isOwnBeyond = false
  for (const [index, { cls, at }] of devices.entries()) {
    const entry = isMaxClass(cls)
      ? maxBeyond(maxPatchOf(xml.slice(at, devices[index + 1]?.at)), maxRuns)
      : classesOff.has(cls) && { key: `class:${cls}`, name: deviceName(cls), max: false }
    if (!entry) continue
    isOwnBeyond ||= at === own?.at
    if (!found.has(entry.key)) found.set(entry.key, entry)
  }
  return { own: isOwnBeyond, found: [...found.values()] }
}

function maxBeyond(
  { builtin, file, user }: MaxPatch,
  runs: (builtin: string | null) => boolean | null,
): BeyondEdition['found'][number] | null {
  if (runs(builtin) !== false) return null
  const name = user ?? builtin ?? file ?? A_MAX_DEVICE
  return { key: `max:${builtin ?? file ?? name}`, name, max: true }
}
