// Bands in which a plug-in's sound has to be recorded inside Live.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { tapSound } from '../../stand-ins/player/index.ts'
import type { SongNote } from '../../stand-ins/player/index.ts'
import { firstState, overtoneOf, timbreOf } from '../../stand-ins/render/index.ts'
import { band } from '../world/index.ts'
import type { Musician, MusicianOptions } from '../world/index.ts'
import { note, owner, playersOn, synthTrack } from './peer-sound.testing.ts'

/** Somebody whose Live has the plug-ins, without the render program. */
export const player = (...plugins: string[]): MusicianOptions => ({ live: { plugins } })

export const tapsOn = (person: Musician, track: string) =>
  playersOn(person, track).filter(({ kind }) => kind === 'tap')
export const isArmed = ({ live }: Musician, link: number): boolean =>
  existsSync(join(live.playerFolder, 'taps', `${link}`, 'arm'))
export const propsOf = ({ session }: Musician, id: string) => session.client.doc.get(id)!.props
export const eventsOf = ({ session }: Musician): string =>
  session.sync.devices.explain().events.join('\n')
const unfollowable = { device: 'Echoes', max: { className: 'MxDeviceMidiEffect' } } as const

/** What a tap after Nova records of the notes. */
export const novaSound = (
  notes: readonly SongNote[],
  frames: number,
  state: Uint8Array = firstState('Nova'),
): Float32Array => {
  const overtone = overtoneOf(timbreOf('Nova', Buffer.from(state)))
  return tapSound({ voices: [{ notes, overtone }], beat: 0, tempo: 120, frames })
}

interface People {
  ann: MusicianOptions
  ben?: MusicianOptions
  cy?: MusicianOptions
}

/** Ben has no plug-ins. */
export async function song(t: TestContext, { ann, ben = {}, cy = {} }: People, seed = 1) {
  const hearsNothing = { session: { render: { hear: false } } }
  const made = await band(t, { seed, people: { ann, ben, cy: { ...hearsNothing, ...cy } } })
  const play = async (person: Musician, ms: number, at = 0): Promise<void> => {
    await person.do.play({ at })
    await made.clock.runAsync(ms)
    await person.do.stop()
    await made.clock.runAsync('8 s')
  }
  return { ...made, play }
}

/** Ben lacks an instrument behind a MIDI effect that only Live can play. */
export async function behindEffect(
  t: TestContext,
  ann: MusicianOptions,
  cy: MusicianOptions = {},
  seed?: number,
) {
  const made = await song(t, { ann, cy }, seed)
  const parts = await synthTrack(made.ann)
  await made.ann.do.load({ track: parts.track, ...unfollowable })
  await made.clock.runAsync('20 s')
  return { ...made, ...parts }
}

/** Ben lacks an effect behind one of Live's own instruments. */
export async function longClip(t: TestContext, people: People, length: number) {
  const made = await song(t, people)
  const track = await made.ann.do.addTracks({})
  await made.ann.do.load({ track, device: 'Operator' })
  const hall = await made.ann.do.load({ track, device: 'Hall', plugin: true })
  const props = { view: 'arrangement', start: 0, length }
  const clip = await made.ann.do.addClips({ track, props, notes: [note(69), note(72, length - 1)] })
  await made.clock.runAsync('20 s')
  return { ...made, track, hall, clip }
}

export const quiet = (...plugins: string[]): MusicianOptions => ({
  ...owner(...plugins),
  session: { render: { warm: false }, capture: { capture: false } },
})
