// Somebody presses Record for everybody, and people jam on in the Session view. What each track played in the Live
// of whoever pressed it must then stand in every Arrangement, once, and around it what stood there before.
import { deepEqual } from 'node:assert/strict'
import { pause } from '@vantoro/core'
import { picker, unlessRefused } from './actions.ts'
import type { Action } from './actions.ts'
import { band, liveFarApart, removeUnsharedClips } from './band.ts'
import { assertSameSongs, saveOnMacs } from './macs.ts'
import type { Musician } from './musician.ts'

const PACES = [0, 50, 300, 1000, 2000, 4000, 8000]
const SONG_BEATS = 400
const LOOK_MS = 100

/** Loops are recorded into this scene, which nobody launches meanwhile. */
const LOOPS = 'Loops'

const ready = ({ view, _recording }: Record<string, unknown>): boolean =>
  view === 'session' && _recording !== true
const isForLoops = ({ name }: Record<string, unknown>): boolean => name === LOOPS
const notes = [{ pitch: 60 }]

const JAMMING: Record<string, Action> = {
  clip: ({ hand, any }) => hand.launch({ what: 'clip', id: any('clip', ready) }),
  scene: ({ hand, any }) =>
    hand.launch({ what: 'scene', id: any('scene', (scene) => !isForLoops(scene)) }),
  stopTrack: ({ hand, any }) => hand.launch({ what: 'stop', id: any('track') }),
  fader: ({ hand, any, random }) => hand.set({ id: any('track'), props: { volume: random() } }),
  velocity: ({ hand, any, random }) =>
    hand.set({ id: any('note'), props: { velocity: 1 + random.int(127) } }),
}

const RECORDING_LOOPS: Record<string, Action> = {
  loop: async ({ hand, any, later, random }) => {
    const track = any('track', ({ kind }) => kind === 'audio')
    const clip = await hand.record({ track, scene: any('scene', isForLoops) })
    const seconds = 1 + random.int(8)
    later(seconds * 1000, () => hand.finishTake({ clip, seconds }))
  },
}

/** By track and beat: what plays there, or stands there in the Arrangement. */
type Song = string[][]

const tracksOf = ({ live }: Musician): readonly string[] => live.set.tree.order('tracks')

function arranged(who: Musician): Song {
  const { tree } = who.live.set
  return tracksOf(who).map((track) => {
    const clips = tree.children(track, 'clip').filter(({ props }) => props.view === 'arrangement')
    return Array.from({ length: SONG_BEATS }, (_, beat) =>
      clips
        .filter(({ props }) => {
          const start = Number(props.start)
          return start <= beat + 0.5 && beat + 0.5 < start + Number(props.length)
        })
        .map(({ props }) => `${props.name as string}${props.take == null ? '' : ' (take lane)'}`)
        .join(' + '),
    )
  })
}

/** Notes what each track has played since a beat. What was stopped leaves in the Arrangement what stood there. */
function listen(who: Musician, song: Song, since: number): number {
  const { ui, tree } = who.live.set
  for (const [at, track] of tree.order('tracks').entries()) {
    const playing = who.live.playerFeed.launched.get(track)
    for (let beat = Math.ceil(since - 0.5); beat + 0.5 < ui.position; beat++)
      if (playing && playing.at <= beat) song[at]![beat] = playing.clip.props.name as string
  }
  return ui.position
}

/** Each track as a list of stretches, which reads better. */
const stretches = (song: Song): string[] =>
  song.map((track) =>
    track.flatMap((name, beat) => (name === track[beat - 1] ? [] : `${beat}: ${name}`)).join(', '),
  )

export async function runRandomRecordedJam(
  seed: number,
  macs: readonly number[] = [],
  steps = 20,
): Promise<void> {
  const people = { ann: { live: { tracks: 3 } }, ben: {}, cleo: {} }
  const group = await band(null, { seed, people, macs })
  const { ann, clock, random, musicians, settle } = group
  const isArranged = seed % 2 === 0
  const done: string[] = []
  let afterwards: Promise<unknown>[] = []
  const jam = async (rows: Record<string, Action>): Promise<void> => {
    for (let step = 0; step < steps; step++) {
      const musician = random.pick(musicians)
      const [name, action] = random.pick(Object.entries(rows))
      done.push(`${musician.name}: ${name}`)
      const any = picker(musician.live, random, () => false)
      const later = (ms: number, run: () => unknown): void =>
        void afterwards.push(pause(clock, ms).then(() => unlessRefused(run)))
      const turn = { musician, hand: musician.live.do, random, any, beat: 0, later }
      await unlessRefused(() => action(turn))
      await pause(clock, random.pick(PACES))
    }
    await Promise.all(afterwards)
    afterwards = []
  }
  const stop = async (): Promise<void> => {
    await random.pick(musicians).do.stop()
    await settle()
  }
  try {
    const { tree } = ann.live.set
    for (const [at, track] of tree.order('tracks').entries()) {
      for (const [place, scene] of tree.order('scenes').entries())
        if (random.chance(0.7))
          await ann.do.addClips({
            track,
            props: { view: 'session', scene, name: `Part ${at}.${place}`, length: 4 },
            notes,
          })
      const props = { view: 'arrangement', start: 0, length: SONG_BEATS, name: 'Old' }
      if (isArranged) await ann.do.addClips({ track, props, notes })
    }
    await ann.do.rename({ id: tree.order('scenes').at(-1)!, name: LOOPS })
    await ann.do.addTracks({ kind: 'audio' })
    for (const name of ['play', 'launch', 'record'] as const) ann.session.setSwitch(name, true)
    await settle()
    liveFarApart(group)

    await clock.finish(jam({ ...JAMMING, ...RECORDING_LOOPS }))
    await stop()
    const recorder = random.pick(musicians)
    done.push(`${recorder.name} presses Record`)
    recorder.live.set.ui.record(true, true)
    const song = arranged(ann)
    let heardTo = recorder.live.set.ui.position
    const stopListening = clock.every(LOOK_MS, () => {
      heardTo = listen(recorder, song, heardTo)
    })
    await clock.finish(jam(JAMMING))
    await stop()
    stopListening()
    await removeUnsharedClips(group)
    await saveOnMacs(group)
    assertSameSongs(...musicians)
    deepEqual(stretches(arranged(ann)), stretches(song))
  } catch (error) {
    const last = done.slice(-12).join(', ')
    throw new Error(`the recorded jam of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
