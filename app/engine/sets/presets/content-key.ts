// The key that is equal for presets with equal contents, whatever Live wrote for ids, view state and
// the last digits of its floats. The device's name and its chains' names and colours travel by
// themselves; one that Live chose counts as the person's once it was written into a Live. A rack runs to
// tens of megabytes: it is read once and never copied whole.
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

/** What is left out of the key. Of an element with a group, that group stays: a tag. */
const NOISE = [
  / Id="\d+"/,
  /<MacroDefaults\.\d+ Value="[^"]*" \/>/,
  new RegExp(`(<(?:${RUNNING_NUMBERS.join('|')})) Value="-?\\d+"(?= />)`),
  /(<(?:Upper|Lower)DisplayString) Value="[^"]*"(?= \/>)/,
  /(<DocumentColorIndex|<AutoColored) Value="[^"]*"(?= \/>)/,
  /(<(?:Instrument|AudioEffect|MidiEffect|Drum|Return)BranchPreset)(?: Id="\d+")?>\s*<Name Value="[^"]*"/,
]
const PRESET_REF = /<((?:Last)?PresetRef)>/
const FLOAT = / Value="(-?\d+\.\d+(?:[eE][+-]?\d+)?)"/
/** The first one is the device's own, before those of the devices inside it. */
const DEVICE_NAME = /(<UserName Value="[^"]*")/
const EDITED = [PRESET_REF, FLOAT, DEVICE_NAME, ...NOISE].map(({ source }) => source).join('|')

const SIGNIFICANT_DIGITS = 5
const CHUNK = 16_384

export function contentKey(xml: string): string {
  const hash = createHash('sha256')
  const edited = new RegExp(EDITED, 'g')
  let pending = ''
  let read = 0
  let isNamed = false
  for (let match; (match = edited.exec(xml)); read = edited.lastIndex) {
    const { 1: presetRef, 2: float, 3: deviceName } = match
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
    else if (deviceName) {
      if (isNamed) pending += deviceName
      isNamed = true
    } else pending += match[4] ?? match[5] ?? match[6] ?? match[7] ?? ''
    if (pending.length < CHUNK) continue
    hash.update(pending)
    pending = ''
  }
  return hash.update(pending).update(xml.slice(read)).digest('hex')
}
