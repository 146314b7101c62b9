// Reading and writing preset files, and taking out the devices that must not travel or can't be loaded.
import { readFileSync, statSync } from 'node:fs'
import { gzipSync } from 'node:zlib'
import { readSharedXml } from '../../live/index.ts'
import { PLAYER_CLASS_ID } from './known-ids.ts'
import { A_MAX_DEVICE, MAX_DEVICE_RE, patchStemIn, userNameIn } from './preset-devices.ts'
import { replaceSpans } from './spans.ts'
import type { Span, SpanEdit } from './spans.ts'

const OWN_VST3_FIELDS = PLAYER_CLASS_ID.slice(0, 3).map(
  (word, index) => `<Fields.${index} Value="${word | 0}" />`,
)
const OWN_VST3_MARK = OWN_VST3_FIELDS[0]!
const OWN_VST3_UID_RE = new RegExp(['<Uid>', ...OWN_VST3_FIELDS].join('\\s*'))
const VST3_PRESET_RE = /<Vst3Preset(?:\s[^>]*)?(?<!\/)>/g
const VST3_PRESET_END = '</Vst3Preset>'
const OWN_PLUGIN_RE =
  /<PluginDevice\s(?:[^>]*\s)?Name="(?:Vantoro|Kestrin) (?:Player|Player FX|Tap)"/g
const DEVICE_PRESET_TAG_RE = /<(\/?)AbletonDevicePreset\b[^>]*>/g

/** Of the text: room for a rack of plug-ins that keep samples in their states. */
const MOST_BYTES = 64 * 2 ** 20
/** A Sampler has 150 for each sample. Some walks over a preset take a second for so many. */
const MOST_TAGS = 1_000_000

/** The text of a preset file, without the app's own plug-ins. */
export const presetXml = (bytes: Uint8Array): string =>
  stripOwnDevices(readSharedXml(bytes, MOST_BYTES, MOST_TAGS))

/** The file's bytes, for `presetXml`. */
export function readPreset(path: string): Buffer {
  if (statSync(path).size > MOST_BYTES) throw new RangeError('its file is too large')
  return readFileSync(path)
}

export const presetBytes = (xml: string, level?: number): Buffer => gzipSync(xml, { level })

/** `xml` is that of one plug-in. */
export const isOwnPlugin = (xml: string): boolean => OWN_VST3_UID_RE.test(xml)

/** The Player and its Tap are this computer's machinery. A preset that is one of them stays whole. */
function stripOwnDevices(xml: string): string {
  const text = xml.includes(OWN_VST3_MARK) ? cutWithLines(xml, ownVst3Presets(xml)) : xml
  const cut = cutDevices(text, positionsOf(text, OWN_PLUGIN_RE), () => '')
  return cut.whole ? text : cut.xml
}

function ownVst3Presets(xml: string): Span[] {
  const spans: Span[] = []
  const starts = positionsOf(xml, VST3_PRESET_RE)
  for (const [index, start] of starts.entries()) {
    const text = xml.slice(start, starts[index + 1])
    const close = text.indexOf(VST3_PRESET_END)
    if (close >= 0 && OWN_VST3_UID_RE.test(text.slice(0, close)))
      spans.push({ start, end: start + close + VST3_PRESET_END.length })
  }
  return spans
}

export interface DeviceCut {
  xml: string
  /** One name for each cut. */
  removed: string[]
  /** Some position lies in no entry of a rack: that device is the preset itself, and stays. */
  whole: boolean
}

/** Cuts out the innermost `AbletonDevicePreset` around each position. */
function cutDevices(
  xml: string,
  positions: readonly number[],
  nameOf: (element: string, position: number) => string,
): DeviceCut {
  if (positions.length === 0) return { xml, removed: [], whole: false }
  const entries = entriesAround(xml, positions)
  const firstPositions = new Map<Span, number>()
  let whole = false
  for (const [index, position] of positions.entries()) {
    const entry = entries[index]
    if (!entry) whole = true
    else if (!firstPositions.has(entry)) firstPositions.set(entry, position)
  }
  const cuts: Span[] = []
  for (const span of [...firstPositions.keys()].sort((a, b) => a.start - b.start)) {
    if (span.start >= (cuts.at(-1)?.end ?? 0)) cuts.push(span)
  }
  const removed = cuts.map((cut) => nameOf(xml.slice(cut.start, cut.end), firstPositions.get(cut)!))
  return { xml: cutWithLines(xml, cuts), removed, whole }
}

export const stripMaxDevices = (xml: string): DeviceCut =>
  cutDevices(
    xml,
    positionsOf(xml, MAX_DEVICE_RE),
    (element) => (patchStemIn(element) ?? userNameIn(element)) || A_MAX_DEVICE,
  )

const positionsOf = (xml: string, pattern: RegExp): number[] =>
  Array.from(xml.matchAll(pattern), ({ index }) => index)

/** For each position, of which each follows the last, the innermost entry that it lies in. */
function entriesAround(xml: string, positions: readonly number[]): (Span | undefined)[] {
  const found: (Span | undefined)[] = []
  const open: Span[] = []
  for (const { 0: tag, 1: closes, index } of xml.matchAll(DEVICE_PRESET_TAG_RE)) {
    while (positions[found.length]! < index) found.push(open.at(-1))
    if (tag.endsWith('/>')) continue
    if (closes) open.pop()!.end = index + tag.length
    else open.push({ start: index, end: -1 })
  }
  return found
}

/** An element that stands alone on its lines takes them with it. */
function cutWithLines(xml: string, spans: readonly Span[]): string {
  const cuts: SpanEdit[] = []
  for (const { start, end } of spans) {
    const floor = cuts.at(-1)?.end ?? 0
    let from = start
    while (from > floor && (xml[from - 1] === ' ' || xml[from - 1] === '\t')) from--
    const lineBreak = ['\r\n', '\n'].find((ending) => xml.startsWith(ending, end))
    const alone = lineBreak !== undefined && xml[from - 1] === '\n'
    cuts.push({
      ...(alone ? { start: from, end: end + lineBreak.length } : { start, end }),
      text: '',
    })
  }
  return replaceSpans(xml, cuts)
}
