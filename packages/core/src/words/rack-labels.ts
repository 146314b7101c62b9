// Racks in words: their chains, and the devices, knobs and Max mappings inside them.
import { entry, letter, ordinal } from './phrases.ts'
import { settingLabel } from './setting-label.ts'

/** Live's device classes, as their own panels name them. */
export const INNER_DEVICES: Readonly<Record<string, string>> = {
  DrumCell: 'Drum Sampler',
  OriginalSimpler: 'Simpler',
  MultiSampler: 'Sampler',
  InstrumentImpulse: 'Impulse',
  Compressor2: 'Compressor',
  Eq8: 'EQ Eight',
  AutoFilter: 'Auto Filter',
  Reverb: 'Reverb',
  Delay: 'Delay',
  Saturator: 'Saturator',
  Limiter: 'Limiter',
  GlueCompressor: 'Glue Compressor',
  InstrumentGroupDevice: 'Instrument Rack',
  AudioEffectGroupDevice: 'Audio Effect Rack',
  DrumGroupDevice: 'Drum Rack',
  MxDeviceAudioEffect: 'Max Audio Effect',
  MxDeviceInstrument: 'Max Instrument',
  MxDeviceMidiEffect: 'Max MIDI Effect',
}

/** A chain's settings; what isn't listed ("volume", "mute") is a word already. */
const CHAIN_FIELDS: Readonly<Record<string, string>> = {
  choke: 'choke group',
  in: 'receive note',
  out: 'play note',
  info: 'info text',
  'z.audio_to': 'Audio To',
}
const ZONES: Readonly<Record<string, string>> = {
  sel: 'chain selector',
  key: 'key zone',
  vel: 'velocity zone',
}
const ZONE_PARTS: Readonly<Record<string, string>> = {
  min: 'start',
  max: 'end',
  fade_min: 'fade start',
  fade_max: 'fade end',
}

/** "chain 1" for "0", "return chain A" for "r0". */
export function chainPlace(chain: string): string {
  const match = /^(r?)(\d+)$/.exec(chain)
  if (!match) return 'chain ?'
  return match[1] ? `return chain ${letter(match[2]!)}` : `chain ${ordinal(match[2]!)}`
}

export const outerChain = (path: string): string => path.split('.')[0]!

function chainField(field: string): string {
  const send = /^(z\.send_on\.|send)(\d+)$/.exec(field)
  if (send) return `send ${letter(send[2]!)}${send[1] === 'send' ? '' : ' on/off'}`
  const zone = /^z\.(sel|key|vel)_(min|max|fade_min|fade_max)$/.exec(field)
  if (zone) return `${ZONES[zone[1]!]} ${ZONE_PARTS[zone[2]!]}`
  return entry(CHAIN_FIELDS, field) ?? field
}

/** A rack's "c:" key: "chain 1 volume", "a chain of a rack in chain 1 volume". */
export function chainLabel(key: string): string {
  const parts = key.slice('c:'.length).split(':')
  return parts.length === 3
    ? `a chain of a rack in ${chainPlace(outerChain(parts[1]!))} ${chainField(parts[2]!)}`
    : `${chainPlace(parts[0]!)} ${chainField(parts.slice(1).join(':'))}`
}

/** "the Simpler in chain 2", for "n:" and "nm:" keys: a rack signature, a path, a class and more. */
export function nestedLabel(key: string): string {
  const [, , path = '', className = ''] = key.split(':')
  const device = entry(INNER_DEVICES, className) ?? className
  return `the ${device} in ${chainPlace(outerChain(path))}`
}

/** The setting that an "n:" key names, or null for a numbered knob. */
export function nestedSetting(key: string): string | null {
  const knob = key.split(':')[4] ?? ''
  return /^[xe]\./.test(knob) ? settingLabel(knob.slice(2)) : null
}

export const nestedKnobLabel = (key: string): string =>
  `${nestedSetting(key) ?? 'a knob'} of ${nestedLabel(key)}`

/** Max's own mapping devices hold Map 1 to Map 8 in the objects obj-7 to obj-14. */
function mapNumber(reference: RegExpExecArray | null): number | null {
  const number = reference ? Number(reference[1]) - 6 : 0
  return number >= 1 && number <= 8 ? number : null
}

export function maxMapLabel(key: string): string {
  const map = mapNumber(/^mx:obj-(\d+)\.1::/.exec(key))
  return map === null ? 'what it is mapped to' : `what its Map ${map} points at`
}

export function nestedMaxMapLabel(key: string): string {
  const map = mapNumber(/^obj-(\d+)\.1$/.exec(key.split(':')[4] ?? ''))
  const device = nestedLabel(key)
  return map === null ? `what ${device} is mapped to` : `what Map ${map} of ${device} points at`
}
