// Reading and writing preset files, and taking out the devices that must not travel or can't be loaded.
import { gzipSync } from 'node:zlib'
import { gunzipText } from '../../live/index.ts'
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

/** The text of a preset file, without the app's own plug-ins. */
export const presetXml = (bytes: Uint8Array): string => stripOwnDevices(gunzipText(bytes))

export const presetBytes = (xml: string, level?: number): Buffer => gzipSync(xml, { level })

/** The Player and its Tap are this computer's machinery. A preset that is one of them stays whole. */
function stripOwnDevices(xml: string): string {
  const text = xml.includes(OWN_VST3_MARK) ? cutWithLines(xml, ownVst3Presets(xml)) : xml
  const cut = cutDevices(text, positionsOf(text, OWN_PLUGIN_RE), () => '')
  return cut.whole ? text : cut.xml
}

function ownVst3Presets(xml: string): Span[] {
  const spans: Span[] = []
  let reached = 0
  for (const start of positionsOf(xml, VST3_PRESET_RE)) {
    const close = xml.indexOf(VST3_PRESET_END, start)
    if (close < 0) break
    if (start < reached || !OWN_VST3_UID_RE.test(xml.slice(start, close))) continue
    reached = close + VST3_PRESET_END.length
    spans.push({ start, end: reached })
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
  const entries = devicePresetSpans(xml)
  const firstPositions = new Map<Span, number>()
  let whole = false
  for (const position of positions) {
    const entry = entries.find(({ start, end }) => start < position && position < end)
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

/** In the order in which they close: an element comes before those around it. */
function devicePresetSpans(xml: string): Span[] {
  const spans: Span[] = []
  const open: number[] = []
  for (const { 0: tag, 1: closes, index } of xml.matchAll(DEVICE_PRESET_TAG_RE)) {
    if (tag.endsWith('/>')) continue
    if (!closes) open.push(index)
    else if (open.length > 0) spans.push({ start: open.pop()!, end: index + tag.length })
  }
  return spans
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
