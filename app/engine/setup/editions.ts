// Live's editions: which may be in one session, and what each runs.
import { parseSessionKind } from '@vantoro/core'
import type { LiveEdition as Product, SessionKind } from '@vantoro/core'
import type { LiveEdition } from '../live/index.ts'
import { listed } from './listed.ts'

/** An edition's record or its product name. */
export type EditionLike = LiveEdition | Product | null | undefined

export const KINDS: Readonly<Record<Product, SessionKind>> = {
  lite: 'lite',
  intro: 'intro',
  standard: 'full',
  suite: 'full',
}
export const NAMES: Readonly<Record<Product, string>> = {
  lite: 'Lite',
  intro: 'Intro',
  standard: 'Standard',
  suite: 'Suite',
}

const DEVICE_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    Amp: 'Amp',
    AutoPan: 'Auto Pan',
    Cabinet: 'Cabinet',
    Collision: 'Collision',
    Corpus: 'Corpus',
    DrumBuss: 'Drum Buss',
    Echo: 'Echo',
    Eq8: 'EQ Eight',
    FilterDelay: 'Filter Delay',
    Flanger: 'Flanger',
    FrequencyShifter: 'Frequency Shifter',
    Gate: 'Gate',
    GlueCompressor: 'Glue Compressor',
    GrainDelay: 'Grain Delay',
    Hybrid: 'Hybrid Reverb',
    InstrumentMeld: 'Meld',
    InstrumentVector: 'Wavetable',
    Looper: 'Looper',
    LoungeLizard: 'Electric',
    MultiSampler: 'Sampler',
    MultibandDynamics: 'Multiband Dynamics',
    MxDeviceAudioEffect: 'a Max for Live audio effect',
    MxDeviceInstrument: 'a Max for Live instrument',
    MxDeviceMidiEffect: 'a Max for Live MIDI effect',
    Operator: 'Operator',
    Overdrive: 'Overdrive',
    Pedal: 'Pedal',
    Phaser: 'Phaser',
    ProxyAudioEffectDevice: 'External Audio Effect',
    ProxyInstrumentDevice: 'External Instrument',
    Resonator: 'Resonators',
    Roar: 'Roar',
    Shifter: 'Shifter',
    Spectral: 'Spectral Time',
    SpectrumAnalyzer: 'Spectrum',
    StringStudio: 'Tension',
    Transmute: 'Spectral Resonator',
    Tube: 'Dynamic Tube',
    UltraAnalog: 'Analog',
    Vinyl: 'Vinyl Distortion',
    Vocoder: 'Vocoder',
  }),
)

const EVERY: readonly Product[] = ['lite', 'intro', 'standard', 'suite']
const INTRO_UP: readonly Product[] = ['intro', 'standard', 'suite']
const STANDARD_UP: readonly Product[] = ['standard', 'suite']

/** Max for Live devices that come with Live, and where they run without the add-on. */
const LIVE_MAX_DEVICES: ReadonlyMap<string, readonly Product[]> = new Map([
  ['Expression Control', EVERY],
  ['Expression Control Legacy', EVERY],
  ['MIDI Monitor', EVERY],
  ['MPE Control', EVERY],
  ['LFO', INTRO_UP],
  ['Align Delay', STANDARD_UP],
  ['Envelope Follower', STANDARD_UP],
  ['Shaper', STANDARD_UP],
  ['Envelope MIDI', STANDARD_UP],
  ['Note Echo', STANDARD_UP],
  ['Shaper MIDI', STANDARD_UP],
  ['DS Clang', STANDARD_UP],
  ['DS Clap', STANDARD_UP],
  ['DS Cymbal', STANDARD_UP],
  ['DS FM', STANDARD_UP],
  ['DS HH', STANDARD_UP],
  ['DS Kick', STANDARD_UP],
  ['DS Sampler', STANDARD_UP],
  ['DS Snare', STANDARD_UP],
  ['DS Tom', STANDARD_UP],
])

export class EditionRefusedError extends Error {
  override readonly name = 'EditionRefusedError'
  readonly code = 'edition_refused'
}

const productOf = (edition: EditionLike): Product | null =>
  typeof edition === 'string' ? edition : (edition?.product ?? null)

export const kindLabel = (kind: SessionKind): string =>
  `Live ${listed(EVERY.filter((product) => KINDS[product] === kind).map((known) => NAMES[known]))}`

export function editionKind(edition: EditionLike): SessionKind | null {
  const product = productOf(edition)
  return product && KINDS[product]
}

export const sessionKindOf = (value: unknown): SessionKind => parseSessionKind(value) ?? 'full'

/** Whom a person with this edition can play with; null for an unknown edition. */
export function sessionsOf(edition: EditionLike): string | null {
  const product = productOf(edition)
  if (!product) return null
  const others = kindLabel(KINDS[product])
  return `Live ${NAMES[product]} works in sessions with other ${others} users.`
}

/** Why this edition can't join a session of the kind; null when it can or isn't known. */
export function kindRefusal(
  kind: SessionKind,
  edition: EditionLike,
  subject = 'This session',
): string | null {
  const product = productOf(edition)
  if (!product || KINDS[product] === kind) return null
  return (
    `${subject} is for ${kindLabel(kind)}, and your Live is ${NAMES[product]}. ` +
    `${sessionsOf(product)}`
  )
}

export function productLabel(edition: EditionLike): string {
  const product = productOf(edition)
  return product ? `Live ${NAMES[product]}` : 'this edition of Live'
}

export const deviceName = (deviceClass: string): string =>
  DEVICE_NAMES.get(deviceClass) ?? deviceClass

export const devicesOffOf = (edition: LiveEdition | null | undefined): Set<string> =>
  new Set(edition?.devicesOff)

/** Null when that isn't known. */
export function maxDeviceRuns(edition: EditionLike, builtinName: string | null): boolean | null {
  const product = productOf(edition)
  if (!product) return null
  const hasMax = typeof edition === 'object' ? edition?.has.maxForLive : null
  if (hasMax === true) return true
  const editions = LIVE_MAX_DEVICES.get(builtinName ?? '')
  if (editions) return editions.includes(product)
  return hasMax === false ? false : null
}

/** The Max for Live devices that come with this edition; null for an unknown one. */
export function liveMaxDevicesIn(edition: EditionLike): string[] | null {
  const product = productOf(edition)
  if (!product) return null
  return Array.from(LIVE_MAX_DEVICES)
    .filter(([name, editions]) => editions.includes(product) && !name.endsWith(' Legacy'))
    .map(([name]) => name)
    .toSorted()
}
