// The key that is equal for presets with equal contents, whatever Live wrote for ids, view state and
// the last digits of its floats. A rack runs to tens of megabytes: it is read once and never copied whole.
import { createHash } from 'node:crypto'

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

/** What is left out of the key. Of an element with a group, that group stays: its name. */
const NOISE = [
  / Id="\d+"/,
  /<MacroDefaults\.\d+ Value="[^"]*" \/>/,
  new RegExp(`(<(?:${RUNNING_NUMBERS.join('|')})) Value="-?\\d+"(?= />)`),
  /(<(?:Upper|Lower)DisplayString) Value="[^"]*"(?= \/>)/,
  /(<DocumentColorIndex) Value="[^"]*"(?= \/>\s*<AutoColored Value="true" \/>)/,
]
const PRESET_REF = /<((?:Last)?PresetRef)>/
const FLOAT = / Value="(-?\d+\.\d+(?:[eE][+-]?\d+)?)"/
const EDITED = [PRESET_REF, FLOAT, ...NOISE].map(({ source }) => source).join('|')

const SIGNIFICANT_DIGITS = 5
const CHUNK = 16_384

export function contentKey(xml: string): string {
  const hash = createHash('sha256')
  const edited = new RegExp(EDITED, 'g')
  let pending = ''
  let read = 0
  for (let match; (match = edited.exec(xml)); read = edited.lastIndex) {
    const { 1: presetRef, 2: float } = match
    pending += xml.slice(read, match.index)
    if (presetRef) {
      const closing = `</${presetRef}>`
      const close = xml.indexOf(closing, match.index)
      if (close < 0) {
        read = match.index
        break
      }
      edited.lastIndex = close + closing.length
    } else if (float) pending += ` Value="${Number(float).toPrecision(SIGNIFICANT_DIGITS)}"`
    else pending += match[3] ?? match[4] ?? match[5] ?? ''
    if (pending.length < CHUNK) continue
    hash.update(pending)
    pending = ''
  }
  return hash.update(pending).update(xml.slice(read)).digest('hex')
}
