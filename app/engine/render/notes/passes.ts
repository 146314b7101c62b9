// The stretches of a clip, or of an envelope with a loop of its own, that one render plays.
import { isFiniteNumber } from '@vantoro/core'
import type { DocNode, Json } from '@vantoro/core'
import { EPS, mod, numberOr } from '../base/numbers.ts'
import type { ClipPlayback, Pass } from './types.ts'

const MAX_PASSES = 4096

export interface Region {
  length: number
  startMarker: number
  endMarker: number
  looping: boolean
  loopStart: number
  loopEnd: number
}

export function regionOf({ props }: DocNode, defaultLength = 0): Region {
  const length = numberOr(props.length, defaultLength)
  const startMarker = numberOr(props.startMarker, 0)
  const endMarker = numberOr(props.endMarker, startMarker + length)
  const loopStart = numberOr(props.loopStart, startMarker)
  const loopEnd = numberOr(props.loopEnd, endMarker)
  return { length, startMarker, endMarker, looping: props.looping === true, loopStart, loopEnd }
}

export const loops = ({ looping, loopStart, loopEnd }: Region): boolean =>
  looping && loopEnd - loopStart > EPS

/** Adds rounds of the loop from render beat `at` on. */
function withRounds(list: Pass[], from: number, span: number, at: number, total: number): Pass[] {
  for (; at < total - EPS && list.length < MAX_PASSES; at += span) {
    list.push({ from, to: from + Math.min(span, total - at), at })
  }
  return list
}

function loopedPasses({ startMarker, loopStart, loopEnd }: Region, total: number): Pass[] {
  const span = loopEnd - loopStart
  if (!(startMarker < loopEnd - EPS)) return withRounds([], loopStart, span, 0, total)
  const lead = loopEnd - startMarker
  const first = { from: startMarker, to: startMarker + Math.min(lead, total), at: 0 }
  return withRounds([first], loopStart, span, lead, total)
}

/** Of a playback that isn't in loop mode. Without a loop it stops at the end marker. */
export function passes(region: Region): Pass[] {
  if (loops(region)) return loopedPasses(region, region.length)
  const { startMarker, endMarker } = region
  const length = Math.min(region.length, endMarker - startMarker)
  return length > EPS ? [{ from: startMarker, to: startMarker + length, at: 0 }] : []
}

/** Of a render: a Session loop plays twice, and a clip without a loop for its whole length. */
export function passesOf(clip: DocNode, playback: ClipPlayback): Pass[] {
  const region = regionOf(clip, playback.length)
  const { startMarker, loopStart: from, loopEnd: to } = region
  if (playback.mode === 'loop') return [0, to - from].map((at) => ({ from, to, at }))
  if (loops(region)) return loopedPasses(region, playback.length)
  return [{ from: startMarker, to: startMarker + playback.length, at: 0 }]
}

/** Of an envelope's own loop; undefined unless that is switched on. */
export function ownPasses(loop: Json | undefined, total: number): Pass[] | undefined {
  const numbers = Array.isArray(loop) ? loop.slice(0, 5).filter(isFiniteNumber) : []
  const [start = 0, end = 0, startRelative = 0, , on] = numbers
  const span = end - start
  if (on !== 1 || !(span > EPS)) return undefined
  const into = mod(startRelative, span)
  const first = { from: start + into, to: start + Math.min(span, into + total), at: 0 }
  return withRounds([first], start, span, span - into, total)
}
