// A small song in which each sound has a number, and its automation has that as its value: so whatever people
// arrange, it can be told what is there, how often, and whether the automation still lies where it was drawn.
import { basename, join } from 'node:path'
import { textOf } from '@vantoro/core'
import type { Musician } from './musician.ts'

const CLIPS = 4
const BEATS = 8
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
}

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

export const clipsOf = ({ live: { set } }: Musician) =>
  set.tree.order('tracks').flatMap((track) => set.tree.children(track, 'clip'))

export function soundsOf({ live: { set } }: Musician, track: string): Sound[] {
  return set.tree.children(track, 'clip').flatMap(({ id: clip, props }) => {
    const [from, length] = [Number(props.startMarker), Number(props.length)]
    const notes = set.tree.children(clip, 'note').map(({ props: { pitch, velocity, start } }) => ({
      number: Number(pitch) * 100 + Number(velocity),
      start: Number(start),
    }))
    // What was consolidated has a file of another name.
    const part = typeof props._path === 'string' ? parseInt(basename(props._path)) || 0 : undefined
    const beats = beatsOf(part ?? 0).map((number) => ({ number, start: startOf(number) }))
    return (part === undefined ? notes : beats)
      .filter(({ start }) => start >= from && start < from + length)
      .map(({ number, start }) => ({
        number,
        clip,
        beat: Number(props.start) + start - from,
        isHeard: !props.take,
      }))
  })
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
    return [...points, ...sounds.map((one) => `${one.isHeard ? 'sound' : 'unheard'} ${one.number}`)]
  })
  const locators = tree
    .children('song', 'locator')
    .map(({ props }) => `locator ${textOf(props.name)}`)
  return [...inTracks, ...locators]
}

/** Lays the song out in new tracks, and deletes the former ones. */
export async function layOutSong({ do: hand, live, computer }: Musician): Promise<void> {
  const { tree } = live.set
  const former = [...tree.order('tracks')]
  const [notes, voice] = await Promise.all([
    hand.addTracks({ name: 'Notes' }),
    hand.addTracks({ name: 'Voice', kind: 'audio' }),
    ...tree.children('song', 'locator').map(({ id }) => hand.erase({ id })),
  ])
  const clips = Array.from({ length: CLIPS }, (_, place) => {
    const [part, sample] = [40 + place, 50 + place]
    const props = { view: 'arrangement', start: place * BEATS, length: BEATS, name: `${part}` }
    const path = join(computer.homeDir, `Samples/${sample}.wav`)
    return [
      hand.addClips({ track: notes, props, notes: notesOf(part) }),
      hand.addClips({ track: voice, props, path }),
      hand.add({ type: 'locator', props: { time: place * BEATS, name: `${part}` } }),
    ]
  })
  const lanes = [notes, voice].map((id, line) => {
    const points = Array.from({ length: CLIPS }, (_, place) => {
      const number = beatsOf(40 + line * 10 + place)[2]!
      return [place * BEATS + startOf(number), valueOf(number)]
    })
    return hand.draw({ id, target: LANE, points })
  })
  await Promise.all([...clips.flat(), ...lanes, ...former.map((id) => hand.erase({ id }))])
}

export function writeSamples({ computer }: Musician): void {
  for (let sample = 50; sample < 50 + CLIPS; sample++)
    computer.writeFile(`Samples/${sample}.wav`, `sound ${sample}`)
}
