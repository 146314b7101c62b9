// What a clip plays over one render: which notes, when, for how long and how loud.
import { clamp, isArrangementClip } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { notesInLive } from '../../context/index.ts'
import { dice32 } from '../base/dice.ts'
import { MAX_LAID_OUT } from '../base/limits.ts'
import { EPS, clampVelocity, countLeading, numberOr, round6 } from '../base/numbers.ts'
import { loops, passes, regionOf } from './passes.ts'
import type { ClipPlayback, Pass, PlayedNote } from './types.ts'

const MAX_NOTES = 25_000

export const byStartAndPitch = (a: PlayedNote, b: PlayedNote): number =>
  a.start - b.start || a.pitch - b.pitch

export const byStartPitchAndDuration = (a: PlayedNote, b: PlayedNote): number =>
  byStartAndPitch(a, b) || a.duration - b.duration

export const wholeVelocity = (velocity: number): number => clampVelocity(Math.round(velocity))

/**
 * Decides a note's probability and velocity deviation for the pass at render beat `pass`. Without one,
 * the note is of a Session loop and comes out the same in every round.
 */
function rollNote({ props }: DocNode, pass?: number): { sounds: boolean; velocity: number } {
  const chance = clamp(numberOr(props.probability, 1), 0, 1)
  const range = numberOr(props.velDev, 0)
  const velocity = numberOr(props.velocity, 100)
  if (chance >= 1 && range === 0) return { sounds: true, velocity }
  const own = [props.pitch, props.start, props.duration].map((value) => round6(numberOr(value, 0)))
  const dice = dice32([...own, pass === undefined ? 'loop' : round6(pass)].join('|'))
  const sounds = dice() < chance
  return { sounds, velocity: range === 0 ? velocity : Math.round(velocity + dice() * range) }
}

/** A note of the clip, at the clip's own beats. */
export interface ClipNote {
  node: DocNode
  pitch: number
  start: number
  duration: number
}

/** The notes that can sound, sorted by start. */
export function audibleNotes(nodes: readonly DocNode[]): ClipNote[] {
  const notes: ClipNote[] = []
  for (const node of notesInLive(nodes)) {
    const pitch = numberOr(node.props.pitch, NaN)
    const start = numberOr(node.props.start, NaN)
    const duration = numberOr(node.props.duration, 0)
    if (node.props.mute === true || Number.isNaN(pitch + start) || duration <= 0) continue
    notes.push({ node, pitch, start, duration })
  }
  return notes.sort((a, b) => a.start - b.start)
}

/**
 * Hands `take` each note that sounds, pass by pass, cut at its pass's end and with its rolled velocity,
 * until `take` says that it has enough. Returns false when there were too many to lay out.
 */
export function layOutNotes(
  notes: readonly ClipNote[],
  stretches: readonly Pass[],
  loop: boolean,
  take: (note: PlayedNote, node: DocNode) => 'more' | 'enough',
): boolean {
  let seen = 0
  for (const { from, to, at } of stretches) {
    const first = countLeading(notes, ({ start }) => start < from - EPS)
    const last = countLeading(notes, ({ start }) => start < to - EPS)
    for (const { node, pitch, start, duration } of notes.slice(first, last)) {
      if (++seen > MAX_LAID_OUT) return false
      const begins = at + (start - from)
      const lasts = at + (Math.min(start + duration, to) - from) - begins
      if (lasts <= EPS) continue
      const { sounds, velocity } = rollNote(node, loop ? undefined : at)
      if (!sounds) continue
      const note = { pitch, start: round6(begins), duration: round6(lasts), velocity }
      if (take(note, node) === 'enough') return true
    }
  }
  return true
}

export function playbackOf(clip: DocNode, nodes: readonly DocNode[]): ClipPlayback | undefined {
  if (clip.type !== 'clip' || clip.props.kind !== 'midi') return undefined
  const region = regionOf(clip)
  const { startMarker, endMarker, loopStart, loopEnd } = region
  const session = !isArrangementClip(clip)
  const loop = session && loops(region)
  let { length } = region
  if (loop) length = loopEnd - loopStart
  else if (session && endMarker - startMarker > EPS) length = endMarker - startMarker
  if (length <= EPS) return undefined

  const stretches = loop
    ? [{ from: loopStart, to: loopEnd, at: 0 }]
    : passes({ ...region, length, looping: region.looping && !session })
  const notes: PlayedNote[] = []
  layOutNotes(audibleNotes(nodes), stretches, loop, (note) => {
    notes.push({ ...note, velocity: wholeVelocity(note.velocity) })
    return notes.length < MAX_NOTES ? 'more' : 'enough'
  })
  notes.sort(byStartPitchAndDuration)
  return { mode: loop ? 'loop' : 'once', length: round6(length), notes }
}

export function audioPlaybackOf(clip: DocNode, tempo: number): ClipPlayback | undefined {
  if (clip.type !== 'clip' || clip.props.kind !== 'audio') return undefined
  const region = regionOf(clip)
  const warped = clip.props.warping !== false
  const session = !isArrangementClip(clip)
  const loop = session && warped && loops(region)
  // The markers of a clip that isn't warped count seconds.
  const span = region.endMarker - region.startMarker
  const beats = warped ? span : (span * Math.max(20, tempo)) / 60
  let { length } = region
  if (loop) length = region.loopEnd - region.loopStart
  else if (session && beats > EPS) length = beats
  if (length <= EPS) return undefined
  return { mode: loop ? 'loop' : 'once', length: round6(length), notes: [] }
}
