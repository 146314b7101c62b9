// A small song in which each sound has a number, and its automation has that as its value: so whatever people
// arrange, it can be told what is there, how often, and whether the automation still lies where it was drawn.
import { existsSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { textOf } from '@vantoro/core'
import type { Musician } from './musician.ts'

const CLIPS = 4
const BEATS = 8
/** The part that equal loops have. */
const LOOP = 41
export const LANE = 'mixer:volume'

/** A note, or a beat of a sample. */
export interface Sound {
  /** 4230 is the third beat of clip 42, and 4231 to 4239 are notes that people add to it. */
  number: number
  clip: string
  /** In the Arrangement. */
  beat: number
  /** In a take lane it isn't. */
  isHeard: boolean
  isSlow: boolean
}

/** The warp markers of a sample that plays at half its speed. */
export const SLOW = [
  [0, 0],
  [BEATS, BEATS],
]

export const firstOfBeat = (number: number): number => Math.floor(number / 10) * 10
export const valueOf = (number: number): number => number / 1e4
/** In its clip; cuts are made between beats. */
const startOf = (number: number): number => (number % 100) / 10 + 0.05

export const noteOf = (number: number) => ({
  pitch: Math.floor(number / 100),
  velocity: number % 100,
  start: startOf(number),
  duration: 0.05,
})

const beatsOf = (part: number): number[] =>
  Array.from({ length: BEATS }, (_, beat) => part * 100 + beat * 10)

export const notesOf = (part: number) => beatsOf(part).map(noteOf)

/** The first of those parts that are recorded. */
const TAKES = 90
const TAKE_BEATS = 4
const HEADER = 44
const BYTES_PER_SECOND = 88_200

/** A take's file has a random name, so its length tells which part it is: a bar at 120 bpm, or a little less. */
export const secondsOf = (take: number): number => 2 - (take - TAKES) / 1000

function partOf(path: string): number {
  const named = /^\d+\b/.exec(basename(path))
  if (named) return Number(named[0])
  const seconds = existsSync(path) ? (statSync(path).size - HEADER) / BYTES_PER_SECOND : 0
  // What was consolidated has none.
  return seconds > 1 ? TAKES + Math.round((2 - seconds) * 1000) : 0
}

export const clipsOf = ({ live: { set } }: Musician) =>
  set.tree.order('tracks').flatMap((track) => set.tree.children(track, 'clip'))

export function soundsOf({ live: { set } }: Musician, track: string): Sound[] {
  return set.tree.children(track, 'clip').flatMap(({ id: clip, props }) => {
    const [from, length] = [Number(props.startMarker), Number(props.length)]
    const [loopStart, loopEnd] = [Number(props.loopStart), Number(props.loopEnd)]
    /** Behind its end, a loop goes on with its beginning. */
    const heardAt = (start: number): number =>
      props.looping && loopStart <= start && start < from
        ? loopEnd - from + start - loopStart
        : start - from
    const notes = set.tree.children(clip, 'note').map(({ props: { pitch, velocity, start } }) => ({
      number: Number(pitch) * 100 + Number(velocity),
      start: Number(start),
    }))
    const part = typeof props._path === 'string' ? partOf(props._path) : undefined
    const beats = beatsOf(part ?? 0).map((number) => ({ number, start: startOf(number) }))
    return (part === undefined ? notes : beats)
      .map(({ number, start }) => ({ number, at: heardAt(start) }))
      .filter(({ at }) => at >= 0 && at < length)
      .map(({ number, at }) => ({
        number,
        clip,
        beat: Number(props.start) + at,
        isHeard: !props.take,
        isSlow: isDeepStrictEqual(props.warps, SLOW),
      }))
  })
}

/** What somebody's recording will replace. */
export function soundsUnderTake(musician: Musician): Sound[] {
  const take = clipsOf(musician).find(({ props }) => props._recording)
  if (!take) return []
  const [start, end] = [Number(take.props.start), Number(take.props.start) + TAKE_BEATS]
  return soundsOf(musician, take.parent!).filter(({ beat }) => beat > start && beat < end)
}

/** All that is in the song, such as "sound 4230" and "automation 4230", each as often as it is there. */
export function contentsOf(musician: Musician): string[] {
  const { tree } = musician.live.set
  const inTracks = tree.order('tracks').flatMap((track) => {
    const sounds = soundsOf(musician, track)
    const points = (tree.lane(track, LANE)?.points ?? []).map(([beat, value]) => {
      const number = Math.round(value! * 1e4)
      const isInPlace = sounds.some(
        (one) => one.isHeard && one.number === number && Math.abs(one.beat - beat!) < 1e-5,
      )
      return `${isInPlace ? 'automation' : 'stray automation'} ${number}`
    })
    const heard = sounds.map((one) => `${one.isHeard ? 'sound' : 'unheard'} ${one.number}`)
    const slow = sounds.filter((one) => one.isSlow).map(({ number }) => `slow ${number}`)
    return [...points, ...heard, ...slow]
  })
  const locators = tree
    .children('song', 'locator')
    .map(({ props }) => `locator ${textOf(props.name)}`)
  return [...inTracks, ...locators]
}

/** Arranged clips that are named after their parts, arranged loops without names that are all alike, or Session clips. */
export type Layout = 'song' | 'loops' | 'slots'

/** Lays the song out in new tracks, and deletes the former ones. */
export async function layOutSong(
  { do: hand, live, computer }: Musician,
  layout: Layout = 'song',
): Promise<void> {
  const { tree } = live.set
  const [former, scenes] = [[...tree.order('tracks')], tree.order('scenes')]
  const [notes, voice] = await Promise.all([
    hand.addTracks({ name: 'Notes' }),
    hand.addTracks({ name: 'Voice', kind: 'audio' }),
    ...tree.children('song', 'locator').map(({ id }) => hand.erase({ id })),
  ])
  const places = Array.from({ length: CLIPS }, (_, place) => place)
  const partAt = (place: number): number => (layout === 'loops' ? LOOP : 40 + place)
  const clips = places.map((place) => {
    const [part, sample] = [partAt(place), partAt(place) + 10]
    const props = {
      length: BEATS,
      ...(layout === 'slots'
        ? { view: 'session', scene: scenes[place]! }
        : { view: 'arrangement', start: place * BEATS }),
      ...(layout !== 'loops' && { name: `${part}` }),
    }
    const path = join(computer.homeDir, `Samples/${sample}.wav`)
    return [
      hand.addClips({ track: notes, props, notes: notesOf(part) }),
      hand.addClips({ track: voice, props, path }),
      hand.add({ type: 'locator', props: { time: place * BEATS, name: `${40 + place}` } }),
    ]
  })
  const lanes = [notes, voice].map((id, line) => {
    const points = places.map((place) => {
      const number = beatsOf(partAt(place) + line * 10)[2]!
      return [place * BEATS + startOf(number), valueOf(number)]
    })
    return hand.draw({ id, target: LANE, points: layout === 'slots' ? [] : points })
  })
  await Promise.all([...clips.flat(), ...lanes, ...former.map((id) => hand.erase({ id }))])
}

export function writeSamples({ computer }: Musician): void {
  for (let sample = 50; sample < 50 + CLIPS; sample++)
    computer.writeFile(`Samples/${sample}.wav`, `sound ${sample}`)
}
