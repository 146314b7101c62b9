// Kinds of devices: Live's own, plug-ins and Max for Live devices, and how each kind is shared.

type DeviceProps = Readonly<Record<string, unknown>>

const EXTERNAL: ReadonlyMap<unknown, 'plug-in' | 'Max for Live device'> = new Map([
  ['PluginDevice', 'plug-in'],
  ['AuPluginDevice', 'plug-in'],
  ['MxDeviceInstrument', 'Max for Live device'],
  ['MxDeviceAudioEffect', 'Max for Live device'],
  ['MxDeviceMidiEffect', 'Max for Live device'],
])

/** What a device from outside Live is; undefined for Live's own. */
export const externalKind = (deviceClass: unknown): 'plug-in' | 'Max for Live device' | undefined =>
  EXTERNAL.get(deviceClass)

export const liveOwnDevice = (deviceClass: unknown): deviceClass is string =>
  typeof deviceClass === 'string' && deviceClass !== '' && !EXTERNAL.has(deviceClass)

export const isMaxClass = (deviceClass: unknown): boolean =>
  EXTERNAL.get(deviceClass) === 'Max for Live device'

/** What Live calls a Max for Live device that holds no saved patch. */
const BLANK_MAX_NAMES = new Set(['', 'max audio effect', 'max instrument', 'max midi effect'])

/** Whether this is a Max for Live device with a name of its own, by which others can find it. */
export function maxNamed({ className, insertName }: DeviceProps): boolean {
  if (!isMaxClass(className) || typeof insertName !== 'string') return false
  return !BLANK_MAX_NAMES.has(insertName.replace(/\s+/g, ' ').trim().toLowerCase())
}

export const sharedItsOwnWay = (props: DeviceProps): boolean =>
  externalKind(props.className) === 'plug-in' || maxNamed(props)

const USER_IR_CATEGORY = 9

/** Whether this is a Hybrid Reverb that plays one of Live's own impulse responses. */
export const hybridLiveIr = (props: DeviceProps): boolean =>
  props.className === 'Hybrid' && props['x:ir_category_index'] !== USER_IR_CATEGORY

export const SIMPLER_CLASS = 'OriginalSimpler'

/** A rack or a sampler: it holds chains or files that its parameters don't describe. */
export interface ContentDevice {
  name: string
  /** What the others miss when it is shared by its knobs alone. */
  left: string
  /** A "file" device works without its file; a sampler or a rack is empty without its contents. */
  holds: 'chains' | 'samples' | 'file'
}

export const CONTENT_DEVICES: ReadonlyMap<unknown, ContentDevice> = new Map(
  (
    [
      [
        'InstrumentGroupDevice',
        'Instrument Rack',
        'its chains, nor the devices and samples in them',
        'chains',
      ],
      ['DrumGroupDevice', 'Drum Rack', 'its pads, nor the devices and samples in them', 'chains'],
      [
        'AudioEffectGroupDevice',
        'Audio Effect Rack',
        'its chains, nor the devices in them',
        'chains',
      ],
      [
        'MidiEffectGroupDevice',
        'MIDI Effect Rack',
        'its chains, nor the devices in them',
        'chains',
      ],
      ['MultiSampler', 'Sampler', 'its samples', 'samples'],
      ['InstrumentImpulse', 'Impulse', 'its samples', 'samples'],
      ['DrumCell', 'Drum Sampler', 'its sample', 'samples'],
      ['InstrumentVector', 'Wavetable', 'its user wavetables', 'file'],
      ['Hybrid', 'Hybrid Reverb', 'its own impulse response', 'file'],
    ] as const
  ).map(([deviceClass, name, left, holds]) => [deviceClass, { name, left, holds }]),
)

/** Replaced before Live 12. A device replaced since then has "Legacy" in its name instead. */
const LEGACY: ReadonlySet<unknown> = new Set([
  'Chorus',
  'Flanger',
  'FrequencyShifter',
  'Phaser',
  'Redux',
])

/** Live loads a legacy device from a Set or a preset, but can't insert it by name. */
const isLegacy = ({ className, insertName }: DeviceProps): boolean =>
  liveOwnDevice(className) &&
  (LEGACY.has(className) || (typeof insertName === 'string' && insertName.endsWith(' Legacy')))

/** Whether the device is shared as a preset. `multisample`: a Simpler plays several samples. */
export function needsPreset(props: DeviceProps, multisample: unknown = false): boolean {
  const { className } = props
  if (className === SIMPLER_CLASS) return multisample === true
  return isMaxClass(className) || CONTENT_DEVICES.has(className) || isLegacy(props)
}
