// Where a track's mixer keeps each value, and by which target automation names it.
import type { Json } from '@vantoro/core'

export interface Control {
  key: string
  tag: string
  target: string
  write: (value: Json) => string | number | boolean
  read: (text: string) => Json
}

const ZERO_DB = 0.85
const KNEE = 0.4

/** Faders say where they stand, files by how much they change the sound: 0.85 is 0 dB, a gain of 1. */
function gainOf(volume: number): number {
  const straight = Math.max(volume, KNEE)
  const gain = 10 ** ((40 * (straight - ZERO_DB)) / 20)
  return volume >= KNEE ? gain : gain * (volume / KNEE) ** 3
}

function volumeOf(gain: number): number {
  const knee = gainOf(KNEE)
  return gain >= knee ? ZERO_DB + Math.log10(gain) / 2 : KNEE * Math.cbrt(gain / knee)
}

const plain = (key: string, tag: string, target = `mixer:${key}`): Control => ({
  key,
  tag,
  target,
  write: (value) => value as number,
  read: (text) => Math.fround(Number(text)),
})

export const VOLUME: Control = {
  ...plain('volume', 'Volume'),
  write: (value) => gainOf(value as number),
  read: (text) => Math.fround(volumeOf(Number(text))),
}

const COMMON: readonly Control[] = [
  VOLUME,
  plain('pan', 'Pan'),
  plain('panL', 'SplitStereoPanL'),
  plain('panR', 'SplitStereoPanR'),
]

export const TRACK_CONTROLS: readonly Control[] = [
  ...COMMON,
  {
    ...plain('mute', 'Speaker', 'mixer:speaker'),
    write: (muted) => !muted,
    read: (text) => text !== 'true',
  },
  plain('xfade', 'CrossFadeState', 'mixer:crossfadestate'),
]

export const MASTER_CONTROLS: readonly Control[] = [
  ...COMMON,
  plain('crossfader', 'CrossFade', 'mixer:crossfade'),
]

/** The song's own values that stand in the main track's mixer. */
export const SONG_CONTROLS: readonly Control[] = [
  plain('tempo', 'Tempo', 'mixer:Tempo'),
  plain('groove', 'GlobalGrooveAmount', 'mixer:GlobalGrooveAmount'),
]

export const signatureNumber = (numerator: number, denominator: number): number =>
  numerator - 1 + 99 * Math.log2(denominator)

export const signatureOf = (number: number): { sigNum: number; sigDen: number } => ({
  sigNum: (number % 99) + 1,
  sigDen: 2 ** Math.floor(number / 99),
})
