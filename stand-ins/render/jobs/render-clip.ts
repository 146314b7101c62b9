// One clip through a chain of plug-ins.
import type { Plugin } from '../plugins/plugin.ts'
import { ECHO_S, RELEASE_S, applyEffect, playTones } from '../plugins/sound.ts'
import type { Controls } from '../plugins/sound.ts'
import type { Clip, Curve, Job } from './job.ts'
import { readWav } from './wav.ts'

const PITCH_BEND = '-2'
const LONGEST_CLIP_S = 1800

/**
 * The curve must be sorted and hold at least one point. Before its first point the first value
 * holds, and after the last one `findIndex` gives -1, which `at` takes as the last point. Of two
 * points at one place the later counts from there on, so a jump never divides by zero. `[[0, 100],
 * [4, 200]]` gives 125 at 1, or 100 when stepped.
 */
function valueAt(curve: Curve, at: number, stepped = false): number {
  const next = curve.findIndex(([place]) => place > at)
  if (next <= 0) return curve.at(next)![1]
  const [[from, low], [to, high]] = [curve[next - 1]!, curve[next]!]
  return stepped ? low : low + ((high - low) * (at - from)) / (to - from)
}

/** The seconds between two song beats, under a tempo that moves in straight lines over the beats. */
function secondsBetween(tempoMap: Curve, from: number, to: number): number {
  // Beats before the start give negative seconds, so `frameOf` also works for a point that lies
  // ahead of the clip.
  if (to < from) return -secondsBetween(tempoMap, to, from)
  const marks = [
    from,
    ...tempoMap.map(([beat]) => beat).filter((beat) => beat > from && beat < to),
    to,
  ]
  return marks.slice(1).reduce((seconds, end, index) => {
    const start = marks[index]!
    const first = valueAt(tempoMap, start)
    // Taken from the middle of the stretch, because `valueAt` at its end would already give the
    // tempo after a jump there.
    const rise = 2 * (valueAt(tempoMap, (start + end) / 2) - first)
    // This mean gives the exact time on a straight ramp: 4 beats from 120 to 240 have a mean of
    // 120 / ln 2 = 173.1 and last 1.386 s. On a flat stretch the formula would be 0 / 0.
    const meanTempo = Math.abs(rise) < 1e-9 ? first : rise / Math.log1p(rise / first)
    return seconds + (60 * (end - start)) / meanTempo
  }, 0)
}

function controlsOf(clip: Clip, index: number, frameOf: (beat: number) => number): Controls {
  const player = (curve: Curve, stepped: boolean, scale = 1): ((frame: number) => number) => {
    const byFrame: Curve = curve.map(([beat, value]) => [frameOf(beat), value / scale])
    byFrame.sort(([a], [b]) => a - b)
    return (frame) => valueAt(byFrame, frame, stepped)
  }
  const controls: Controls = { knobs: new Map(), controllers: [] }
  for (const [key, curve] of clip.knobs) {
    const [plugin, id, kind] = key.split('/')
    if (Number(plugin) !== index) continue
    // Kind `f` glides between its points; other kinds hold a value until the next point.
    const play = player(curve, kind !== 'f')
    if (kind === 'o') controls.on = (frame) => play(frame) >= 0.5
    else controls.knobs.set(Number(id), play)
  }
  // Controllers reach the first plug-in of the chain alone.
  for (const [controller, curve] of index === 0 ? clip.controllers : []) {
    if (controller === PITCH_BEND) controls.bend = player(curve, false, 8192)
    else controls.controllers?.push(player(curve, false, 127))
  }
  return controls
}

function readSource(path: string): Float32Array {
  try {
    return readWav(path).samples
  } catch {
    throw new Error('could not read the source')
  }
}

/** A clip that plays once is as long as its beats, or as its last sound if that is later. */
export function renderClip(job: Job, clip: Clip, chain: readonly Plugin[]): Float32Array {
  const { rate } = job
  const tempoMap: Curve = clip.steady || job.tempoMap.length === 0 ? [[0, job.tempo]] : job.tempoMap
  const frameOf = (beat: number): number =>
    Math.round(rate * secondsBetween(tempoMap, clip.startBeat, clip.startBeat + beat))
  const end = frameOf(clip.length)
  // Negated so that a NaN length fails too.
  if (!(end <= LONGEST_CLIP_S * rate)) throw new Error('the clip is too long')
  const loopFrom = clip.loopFrom === undefined ? undefined : frameOf(clip.loopFrom)
  const source = clip.source === undefined ? new Float32Array() : readSource(clip.source)
  // Room for the release and one echo per plug-in: two plug-ins get 0.25 s, or 11025 frames at
  // 44100.
  const frames =
    Math.max(end, source.length) + Math.ceil((RELEASE_S + chain.length * ECHO_S) * rate)

  let sound: Float32Array = new Float32Array(frames)
  sound.set(source)
  // The source of a loop holds one round.
  if (loopFrom !== undefined) sound.set(source.subarray(0, end - loopFrom), loopFrom)
  const tones = clip.notes.map(({ pitch, velocity, start, duration }) => ({
    pitch,
    velocity,
    start: frameOf(start),
    end: Math.min(frameOf(start + duration), end),
  }))
  for (const [index, plugin] of chain.entries()) {
    const controls = controlsOf(clip, index, frameOf)
    sound =
      plugin.role === 'instrument'
        ? playTones(plugin, tones, controls, { rate, frames })
        : applyEffect(plugin, sound, controls, rate)
  }
  if (loopFrom !== undefined) return sound.subarray(loopFrom, end)
  // In a silent sound `findLastIndex` gives -1, and the length falls back to `end`.
  return sound.subarray(0, Math.max(end, sound.findLastIndex((sample) => sample !== 0) + 1))
}
