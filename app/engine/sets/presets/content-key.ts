// The key that is equal for presets with equal contents, whatever Live wrote for ids, view state and
// the last digits of its floats.
import { createHash } from 'node:crypto'
import { replaceSpans } from './spans.ts'
import type { SpanEdit } from './spans.ts'

/** Numbers that Live counts up or draws as it runs. */
const RUNNING_NUMBERS = [
  'LomId',
  'LomIdView',
  'DeviceLomId',
  'DeviceViewLomId',
  'IsOnLomId',
  'ParametersListWrapperLomId',
  'OverwriteProtectionNumber',
  'RoundRobinRandomSeed',
  'LastModDate',
]

const NOISE: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/ Id="\d+"/g, ''],
  [new RegExp(`<(${RUNNING_NUMBERS.join('|')}) Value="-?\\d+" />`, 'g'), '<$1 />'],
  [/<((?:Upper|Lower)DisplayString) Value="[^"]*" \/>/g, '<$1 />'],
  [/<(DocumentColorIndex) Value="[^"]*" \/>(?=\s*<AutoColored Value="true" \/>)/g, '<$1 />'],
  [/<MacroDefaults\.\d+ Value="[^"]*" \/>/g, ''],
]
const FLOAT = / Value="(-?\d+\.\d+(?:[eE][+-]?\d+)?)"/g
const SIGNIFICANT_DIGITS = 5

export function contentKey(xml: string): string {
  let text = withoutPresetRefs(xml)
  for (const [pattern, replacement] of NOISE) text = text.replace(pattern, replacement)
  text = text.replace(
    FLOAT,
    (_, number: string) => ` Value="${Number(number).toPrecision(SIGNIFICANT_DIGITS)}"`,
  )
  return createHash('sha256').update(text).digest('hex')
}

function withoutPresetRefs(xml: string): string {
  const cuts: SpanEdit[] = []
  const openings = /<((?:Last)?PresetRef)>/g
  for (let match; (match = openings.exec(xml));) {
    const closing = `</${match[1]}>`
    const close = xml.indexOf(closing, match.index)
    if (close < 0) break
    openings.lastIndex = close + closing.length
    cuts.push({ start: match.index, end: openings.lastIndex, text: '' })
  }
  return replaceSpans(xml, cuts)
}
