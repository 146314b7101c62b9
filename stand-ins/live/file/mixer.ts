// Where a mixer keeps each value, in which unit, and by which target automation names it.
import type { Json } from '@vantoro/core'
import type { Props } from '../set/objects.ts'
import { fillParameter, floatText, numberOf, type Range } from './parameters.ts'
import type { XmlElement } from './xml.ts'

export interface Control {
  key: string
  tag: string
  /** Behind "mixer:", or behind a chain's path. */
  target: string
  range?: Range
  /** A choice, which no modulation moves. */
  steps?: true
  write: (value: Json) => number | boolean
  read: (value: number) => Json
}

const ZERO_DB = Math.fround(0.85)
const KNEE = 0.4
/** -70 dB, which Live shows as -inf. */
const SILENT = 0.0003162277571
const KNEE_GAIN = 10 ** (2 * (KNEE - ZERO_DB))

/** Faders say where they stand, files by how much they change the sound: 0.85 is 0 dB, a gain of 1. */
const gainOf = (volume: number): number =>
  volume >= KNEE
    ? 10 ** (2 * (volume - ZERO_DB))
    : SILENT + (KNEE_GAIN - SILENT) * (volume / KNEE) ** 3

const volumeOf = (gain: number): number =>
  gain >= KNEE_GAIN
    ? ZERO_DB + Math.log10(gain) / 2
    : KNEE * Math.cbrt(Math.max(gain - SILENT, 0) / (KNEE_GAIN - SILENT))

const plain = (key: string, tag: string, range: Range, target = key): Control => ({
  key,
  tag,
  target,
  range,
  write: (value) => value as number,
  read: Math.fround,
})

/** `top` is where a track's fader would stand for the loudest that this one gets. */
const fader = (key: string, tag: string, top: number): Control => ({
  ...plain(key, tag, [SILENT, floatText(Math.fround(gainOf(top)))]),
  write: (value) => gainOf((value as number) * top),
  read: (gain) => Math.min(Math.fround(volumeOf(gain) / top), 1),
})

export const SEND = fader('send', 'Send', ZERO_DB)
const VOLUME = fader('volume', 'Volume', 1)
const SPEAKER: Control = {
  key: 'mute',
  tag: 'Speaker',
  target: 'speaker',
  write: (muted) => !muted,
  read: (on) => on === 0,
}
const PAN: Range = [-1, 1]

export const TRACK_CONTROLS: readonly Control[] = [
  SPEAKER,
  plain('pan', 'Pan', PAN),
  plain('panL', 'SplitStereoPanL', PAN),
  plain('panR', 'SplitStereoPanR', PAN),
  VOLUME,
  { ...plain('xfade', 'CrossFadeState', [0, 2], 'crossfadestate'), steps: true },
]

export const CHAIN_CONTROLS: readonly Control[] = [SPEAKER, VOLUME, plain('pan', 'Panorama', PAN)]

/** The main track's mixer also holds values of the song. */
export const MAIN_CONTROLS: readonly Control[] = [
  ...TRACK_CONTROLS,
  plain('tempo', 'Tempo', [60, 200], 'Tempo'),
  { ...plain('signature', 'TimeSignature', [0, 494], 'TimeSignature'), steps: true },
  {
    ...plain('groove', 'GlobalGrooveAmount', [0, 131.25], 'GlobalGrooveAmount'),
    write: (amount) => (amount as number) * 100,
    read: (percent) => Math.fround(percent / 100),
  },
  plain('crossfader', 'CrossFade', PAN, 'crossfade'),
]

export function readControl(mixer: XmlElement, { tag, read }: Control): Json | undefined {
  const text = mixer.valueAt(`${tag}/Manual`)
  return text === undefined ? undefined : read(numberOf(text))
}

export function readControls(mixer: XmlElement, controls: readonly Control[]): Props {
  const props: Props = {}
  for (const control of controls) {
    const value = readControl(mixer, control)
    if (value !== undefined) props[control.key] = value
  }
  return props
}

/** A control that came from a file keeps its mapping, and its digits while nobody moves it. */
export function writeControl(mixer: XmlElement, control: Control, value: Json): void {
  const { tag, range, steps, write } = control
  const held = readControl(mixer, control)
  if (held === undefined) fillParameter(mixer.make(tag), write(value), range, !steps)
  else if (held !== value) mixer.put({ [`${tag}/Manual`]: write(value) })
}

/** Live 11 says `Active`. */
export const isSendOn = (holder: XmlElement): boolean =>
  (holder.valueAt('EnabledByUser') ?? holder.valueAt('Active')) !== 'false'

export const signatureNumber = ({ sigNum, sigDen }: Props): number =>
  Number(sigNum ?? 4) - 1 + 99 * Math.log2(Number(sigDen ?? 4))

export const signatureOf = (number: number): Props => ({
  sigNum: (number % 99) + 1,
  sigDen: 2 ** Math.floor(number / 99),
})
