// What the plug-ins sound like. The instrument plays a tone at each note's pitch, from the note's very
// first frame to `RELEASE_S` after its end; the effect changes the level and adds one echo. Both take
// their colour from the state, and every knob sets their level. Sound is mono here.
import type { Plugin } from './plugin.ts'

export const RELEASE_S = 0.05
export const ECHO_S = 0.1
/** How strong a new note's overtone is beside its tone, and how much of what it hears an effect lets through. */
export const overtoneOf = (timbre: number): number => 0.1 + 0.4 * timbre
export const gainOf = (timbre: number): number => 0.4 + 0.4 * timbre
/** A plug-in reads its knobs once in so many frames. */
const BLOCK = 64
export const NOTE_LEVEL = 0.2
const BEND_SEMITONES = 2

export interface Tone {
  pitch: number
  velocity: number
  /** In frames, as is `end`. */
  start: number
  end: number
}

/** What moves a plug-in, by frame. */
export interface Controls {
  knobs: Map<number, (frame: number) => number>
  on?: (frame: number) => boolean
  /** From -1 to 1. */
  bend?: (frame: number) => number
  /** The other MIDI controllers, each from 0 to 1. */
  controllers?: ((frame: number) => number)[]
}

export const UNTOUCHED: Controls = { knobs: new Map() }

/** The level at a frame: a knob at 1 leaves it as it is, at 0 it is a quarter. */
function levelOf(plugin: Plugin, { knobs, controllers = [] }: Controls): (frame: number) => number {
  const standing = [...plugin.patch.knobs].filter(([id]) => !knobs.has(id))
  const sources = [
    ...standing.map(
      ([, value]) =>
        () =>
          value,
    ),
    ...knobs.values(),
    ...controllers,
  ]
  return (frame) => sources.reduce((level, valueAt) => level * (0.25 + 0.75 * valueAt(frame)), 1)
}

/** `frames` frames, of which the first is frame `from`. */
export function playTones(
  plugin: Plugin,
  tones: readonly Tone[],
  controls: Controls,
  { rate, frames, from = 0 }: { rate: number; frames: number; from?: number },
): Float32Array {
  const sound = new Float32Array(frames)
  const overtone = overtoneOf(plugin.timbre)
  const release = Math.round(RELEASE_S * rate)
  const levelAt = levelOf(plugin, controls)
  for (const { pitch, velocity, start, end } of plugin.silent ? [] : tones) {
    const stepAt = (frame: number): number =>
      ((2 * Math.PI * 440) / rate) *
      2 ** ((pitch - 69 + BEND_SEMITONES * (controls.bend?.(frame) ?? 0)) / 12)
    const [first, last] = [Math.max(start, from), Math.min(end + release, from + frames)]
    let [phase, step, level] = [(first - start) * stepAt(first), 0, 0]
    for (let frame = first; frame < last; frame++, phase += step) {
      if (frame === first || frame % BLOCK === 0) {
        step = stepAt(frame)
        level = controls.on?.(frame) === false ? 0 : (NOTE_LEVEL * velocity * levelAt(frame)) / 127
      }
      const wave = Math.cos(phase)
      const fade = frame < end ? 1 : 1 - (frame - end) / release
      sound[frame - from]! += level * fade * (wave + overtone * (2 * wave * wave - 1))
    }
  }
  return sound
}

/** As long as its input. */
export function applyEffect(
  plugin: Plugin,
  input: Float32Array,
  controls: Controls,
  rate: number,
): Float32Array {
  const gain = plugin.silent ? 0 : gainOf(plugin.timbre)
  const echo = Math.round(ECHO_S * rate)
  const levelAt = levelOf(plugin, controls)
  let [on, level] = [true, 0]
  return input.map((sample, frame) => {
    if (frame % BLOCK === 0) [on, level] = [controls.on?.(frame) !== false, gain * levelAt(frame)]
    return on ? level * (sample + (frame < echo ? 0 : input[frame - echo]! / 4)) : sample
  })
}

export const peakOf = (sound: Float32Array): number =>
  sound.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0)

/** How strong one frequency is in a sound: a sine's own amplitude at its frequency. */
export function amplitudeAt(sound: Float32Array, hertz: number, rate: number): number {
  const turn = 2 * Math.cos((2 * Math.PI * hertz) / rate)
  let [last, before] = [0, 0]
  for (const sample of sound) {
    const next = sample + turn * last - before
    before = last
    last = next
  }
  return (2 * Math.sqrt(Math.max(0, last ** 2 + before ** 2 - turn * last * before))) / sound.length
}
