// Target texts name what an envelope or a lane automates: a mixer control, a clip setting, a MIDI
// controller, a device's parameter, or a knob inside a rack.

export const MODULATION_SUFFIX = ':mod'
export const NESTED_TARGET_MARK = ':n:'
export const CHAIN_TARGET_MARK = ':c:'
const MIDI_CTRL_COUNT = 131
export const CLIP_ENVELOPE_NAMES: readonly string[] = [
  'gain',
  'pitch',
  'benv',
  'grain',
  'flux',
  'offset',
  'formants',
  'cpenv',
]

const SIG = '[0-9a-f]{6}'
const RETURN_CHAIN = 'r(?:0|[1-9][0-9]?)'
const CHAIN = `(?:[0-9]{1,3}|${RETURN_CHAIN})`
const DEVICE = '[0-9]{1,3}'
const STEP = `${CHAIN}\\.${DEVICE}`
const NESTED_KNOB = new RegExp(
  `^n:${SIG}:${STEP}(?:\\.${STEP}){0,4}:[A-Za-z][A-Za-z0-9_]{0,63}:(?:0|[1-9][0-9]{0,14})$`,
)
const CHAIN_SETTING = new RegExp(
  `^c:${SIG}:${CHAIN}(?:\\.${DEVICE}\\.${CHAIN}){0,4}:(?:volume|pan|speaker|send(?:0|[1-9][0-9]?))$`,
)
const MIDI_CTRL = /^midi:(0|[1-9][0-9]{0,2})$/
const DEVICE_PARAMETER = /^[A-Za-z0-9_-]{4,64}:(?:0|[1-9][0-9]{0,4})$/
const API_MIXER: ReadonlySet<string> = new Set([
  'mixer:volume',
  'mixer:pan',
  'mixer:panL',
  'mixer:panR',
])

export const isModulationTarget = (target: string): boolean => target.endsWith(MODULATION_SUFFIX)

export const envelopeBaseTarget = (target: string): string =>
  isModulationTarget(target) ? target.slice(0, -MODULATION_SUFFIX.length) : target

export interface RackTarget {
  rack: string
  key: string
}

function rackTarget(base: string, mark: string, grammar: RegExp): RackTarget | null {
  const at = base.indexOf(mark)
  if (at < 1) return null
  const rack = base.slice(0, at)
  const key = base.slice(at + 1)
  return rack.includes(':') || !grammar.test(key) ? null : { rack, key }
}

/** The rack and the key of a knob of a device inside it. */
export const nestedTarget = (base: string): RackTarget | null =>
  rackTarget(base, NESTED_TARGET_MARK, NESTED_KNOB)

/** The rack and the key of a mixer setting of one of its chains. */
export const chainTarget = (base: string): RackTarget | null =>
  rackTarget(base, CHAIN_TARGET_MARK, CHAIN_SETTING)

export function isMidiCtrlTarget(target: string): boolean {
  const match = MIDI_CTRL.exec(target)
  return match !== null && Number(match[1]) < MIDI_CTRL_COUNT
}

/** Whether Live's API addresses a clip envelope of this target. */
export function isApiEnvelopeTarget(target: string): boolean {
  if (API_MIXER.has(target)) return true
  if (target.startsWith('mixer:send:')) return !isModulationTarget(target)
  if (/^(?:mixer|clip|midi):/.test(target)) return false
  return DEVICE_PARAMETER.test(target)
}

/** Whether the Remote Script's own module in Live must write this envelope. */
export const isNativeEnvelope = (view: unknown, target: string): boolean =>
  view !== 'session' || !isApiEnvelopeTarget(target)

/** Whether a target names a device or a return, which then can't go without it. */
export function targetReferences(target: unknown, nodeId: string): boolean {
  if (typeof target !== 'string') return false
  const base = envelopeBaseTarget(target)
  return base.startsWith(`${nodeId}:`) || base === `mixer:send:${nodeId}`
}
