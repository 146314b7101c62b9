// Which devices a preset holds, and which of them an edition of Live can't run.
import { isMaxClass } from '../../live/index.ts'
import { deviceName } from '../../setup/index.ts'
import { IN_LIVE, fieldOf, lastSegment, unescapeXmlValue } from './file-refs.ts'
import type { BeyondEdition } from './types.ts'

export const A_MAX_DEVICE = 'a Max for Live device'
export const MAX_DEVICE_RE = /<MxDevice(?:Instrument|AudioEffect|MidiEffect)\b/g

const MAX_DEVICE_END_RE = /<\/MxDevice(?:Instrument|AudioEffect|MidiEffect)>/g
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

function maxPatchOf(xml: string, at: number): MaxPatch {
  const device = xml.slice(at, matchFrom(MAX_DEVICE_END_RE, xml, at)?.index)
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
  const devices = Array.from(xml.matchAll(DEVICE_CLASS_RE), deviceOf)
  const beyond: BeyondEdition = { own: false, found: [] }
  for (const { cls, at } of own ? [own, ...devices] : devices) {
    const entry = isMaxClass(cls)
      ? maxBeyond(maxPatchOf(xml, at), maxRuns)
      : classesOff.has(cls) && { key: `class:${cls}`, name: deviceName(cls), max: false }
    if (!entry) continue
    beyond.own ||= at === own?.at
    if (!beyond.found.some(({ key }) => key === entry.key)) beyond.found.push(entry)
  }
  return beyond
}

function maxBeyond(
  { builtin, file, user }: MaxPatch,
  runs: (builtin: string | null) => boolean | null,
): BeyondEdition['found'][number] | null {
  if (runs(builtin) !== false) return null
  const name = user ?? builtin ?? file ?? A_MAX_DEVICE
  return { key: `max:${builtin ?? file ?? name}`, name, max: true }
}
