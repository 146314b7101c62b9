// Bands in which somebody lacks a plug-in, and what their Lives play in its place.
import assert from 'node:assert/strict'
import { statSync } from 'node:fs'
import { basename } from 'node:path'
import type { TestContext } from 'node:test'
import type { Props } from '@vantoro/core'
import type { ContentChecker } from '../../app/engine/peersound/index.ts'
import { FileSync, sha256File } from '../../app/engine/storage/index.ts'
import type { ScoredClip } from '../../stand-ins/player/index.ts'
import { amplitudeAt, readWav } from '../../stand-ins/render/index.ts'
import type { Musician, MusicianOptions } from '../world/index.ts'

type Person = Pick<Musician, 'do' | 'live'>

/** Somebody with these plug-ins and the render program. Renders are cold, so that jobs can be counted. */
export const owner = (...plugins: string[]): MusicianOptions => ({
  render: true,
  live: { plugins },
  session: { render: { warm: false } },
})

export const note = (pitch: number, start = 0): Props => ({
  pitch,
  start,
  duration: 1,
  velocity: 100,
})

export const addClip = (
  person: Person,
  track: string,
  start: number,
  ...pitches: number[]
): Promise<string> =>
  person.do.addClips({
    track,
    props: { view: 'arrangement', start, length: 2 },
    notes: pitches.map((pitch) => note(pitch)),
  })

/** A track with the instrument "Nova", these effects, and a clip that plays an A. */
export async function synthTrack(person: Person, ...effects: string[]) {
  const track = await person.do.addTracks({ name: 'Lead' })
  const device = await person.do.load({ track, device: 'Nova', plugin: true, kind: 'instrument' })
  const after: string[] = []
  for (const effect of effects)
    after.push(await person.do.load({ track, device: effect, plugin: true }))
  return { track, device, effects: after, clip: await addClip(person, track, 0, 69) }
}

export const playersOn = ({ live }: Person, track: string) =>
  live.addOns.players.filter(({ id }) => id === track)

/** What the track's first Player plays. */
export function scoreOn(person: Person, track: string): ScoredClip[] {
  const [player] = playersOn(person, track)
  return player ? person.live.playerHost.clipsOf(player.link) : []
}

/** Which of the pitches from A to the G sharp above it sound in a file. */
export function pitchesIn(file: string | null | undefined): number[] {
  assert.ok(file, 'there is a sound file')
  const { samples, rate } = readWav(file)
  const levels = Array.from({ length: 12 }, (_, i) =>
    amplitudeAt(samples.subarray(0, rate / 2), 440 * 2 ** (i / 12), rate),
  )
  return levels.flatMap((level, i) => (level > Math.max(...levels) / 2 ? [69 + i] : []))
}

export const jobsOf = (...people: Musician[]): number[] =>
  people.map(
    ({ computer }) =>
      computer.render.started.filter(({ args }) => args.some((arg) => arg.includes('job-'))).length,
  )

export const told = ({ problems }: Musician, part: string): string[] =>
  problems
    .filter(({ code, message }) => code.startsWith('plugin_render') && message.includes(part))
    .map(({ message }) => message)

/** Files are hashed and named, but none reaches the relay. */
export function uploadsGiveUp(t: TestContext) {
  const hashOnly: FileSync['share'] = async (path, _wanted, ready) => {
    ready?.({ sha256: await sha256File(path), name: basename(path), size: statSync(path).size })
    throw new Error('gave up')
  }
  return t.mock.method(FileSync.prototype, 'share', hashOnly)
}

export const madeUpChecks = (own: Partial<ContentChecker>): ContentChecker => ({
  lacks: () => false,
  keptOut: () => false,
  allows: () => true,
  rendersHere: () => true,
  rendersSoon: () => false,
  provisional: () => false,
  ...own,
})
