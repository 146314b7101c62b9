// People jam in the Session view: they launch, loop, record, delete and undo at once. Afterwards all Sets are
// equal, and every Live plays what was launched last, at the same place.
import { deepEqual } from 'node:assert/strict'
import { pause } from '@vantoro/core'
import { ACTIONS, picker, unlessRefused } from './actions.ts'
import type { Action } from './actions.ts'
import { addScenesForMoves, band, liveFarApart, removeUnsharedClips } from './band.ts'
import { assertSameSongs, saveOnMacs } from './macs.ts'
import type { Musician } from './musician.ts'

const PACES = [0, 30, 100, 300, 1000, 3000]
const BAR = 4
/** Playheads this many beats apart still play together. */
const TOGETHER = 0.2
/** Launches at rest cost little, and find what a jam of 60 steps hides. */
const CLOSING_ROUNDS = 12

const slots = ({ view }: Record<string, unknown>): boolean => view === 'session'
const audio = ({ kind }: Record<string, unknown>): boolean => kind === 'audio'

const PLAYING: Record<string, Action> = {
  play: ({ hand, random }) => hand.play({ at: BAR * random.int(20) }),
  stop: ({ hand }) => hand.stop(),
  jump: ({ hand, random }) => hand.jump({ at: BAR * random.int(20) }),
  clip: ({ hand, any }) => hand.launch({ what: 'clip', id: any('clip', slots) }),
  scene: ({ hand, any }) => hand.launch({ what: 'scene', id: any('scene') }),
  stopTrack: ({ hand, any }) => hand.launch({ what: 'stop', id: any('track') }),
  stopAll: ({ hand }) => hand.launch({ what: 'stopAll' }),
}

const JAMMING: Record<string, Action> = {
  ...PLAYING,
  ...Object.fromEntries(
    Object.values(ACTIONS)
      .flatMap(([, rows]) => Object.entries(rows))
      .filter(([name]) =>
        ['slotClip', 'moveToSlot', 'addNote', 'editNote', 'mute', 'fader', 'undo'].includes(name),
      ),
  ),
  loop: ({ hand, any, random }) => {
    const loopStart = random.int(4)
    const props = { loopStart, loopEnd: loopStart + 1 + random.int(4) }
    return hand.set({ id: any('clip', slots), props })
  },
  duplicate: ({ musician: { live }, hand, any, random }) => {
    const takes = [...live.set.tree.all()].filter(({ props }) => props._recording)
    const id = any(random.pick(['clip', 'scene']))
    // What is being recorded can't be copied yet.
    return takes.some((take) => take.id === id || take.props.scene === id)
      ? undefined
      : hand.duplicate({ id })
  },
  erase: ({ hand, any, random }) => hand.erase({ id: any(random.pick(['clip', 'clip', 'scene'])) }),
  add: ({ hand }) => hand.add({ type: 'scene' }),
  recordSong: ({ musician: { live }, later, random }) => {
    live.set.ui.record(true, true)
    later(random.int(10_000), () => live.set.ui.record(false, true))
  },
  record: async ({ musician: { live }, hand, any, later, random }) => {
    await hand.record({ track: any('track', audio), scene: any('scene') })
    const seconds = 1 + random.int(8)
    later(seconds * 1000, async () => {
      live.set.ui.record(false, true)
      // That ends every take.
      const takes = [...live.set.tree.all()].filter(({ props }) => props._recording)
      for (const { id } of takes) await hand.finishTake({ clip: id, seconds })
    })
  },
}

/** The scene of the clip that each track plays, and the beat at which the song is. */
function heardBy({ live }: Musician): { clips: (number | null)[]; beat: number | null } {
  const { tree, ui } = live.set
  const clips = tree.order('tracks').map((track) => {
    const clip = live.playerFeed.launched.get(track)?.clip
    return clip && tree.has(clip.id)
      ? tree.order('scenes').indexOf(clip.props.scene as string)
      : null
  })
  return { clips, beat: ui.playing ? ui.position : null }
}

export async function runRandomJam(
  seed: number,
  macs: readonly number[] = [],
  steps = 60,
): Promise<void> {
  const song = { fill: { tracks: 4, clips: 16, notes: 32 } }
  const group = await band(null, {
    seed,
    people: { ann: { live: song }, ben: {}, cleo: {} },
    macs,
  })
  const { ann, clock, random, musicians, settle } = group
  const done: string[] = []
  const afterwards: Promise<unknown>[] = []
  const act = async (rows: Record<string, Action>): Promise<void> => {
    const musician = random.pick(musicians)
    const [name, action] = random.pick(Object.entries(rows))
    done.push(`${musician.name}: ${name}`)
    const later = (ms: number, run: () => unknown): void =>
      void afterwards.push(pause(clock, ms).then(() => unlessRefused(run)))
    const any = picker(musician.live, random, () => false)
    const turn = { musician, hand: musician.live.do, random, any, beat: 0, later }
    await unlessRefused(() => action(turn))
    await pause(clock, random.pick(PACES))
  }
  const launchTogether = async (): Promise<void> => {
    await ann.do.launch({ what: 'scene', id: ann.live.set.tree.order('scenes')[0]! })
    await pause(clock, 2000)
    for (let moves = 1 + random.int(4); moves > 0; moves--) await act(PLAYING)
  }
  try {
    await ann.do.addTracks({ kind: 'audio' })
    for (const name of ['play', 'launch', 'record', 'transport'] as const)
      ann.session.setSwitch(name, true)
    await settle()
    liveFarApart(group)
    for (let step = 0; step < steps; step++) await clock.finish(act(JAMMING))
    await clock.finish(Promise.all(afterwards))
    await settle()
    await removeUnsharedClips(group)
    await addScenesForMoves(group)
    for (const { session } of musicians) session.sync.conflicts.keep('theirs', 'all')
    await settle()
    await saveOnMacs(group)
    assertSameSongs(...musicians)
    for (let round = 0; round < CLOSING_ROUNDS; round++) {
      done.push('and then')
      await clock.finish(launchTogether())
      await clock.runAsync('5 s')
      const [first, ...others] = musicians.map(heardBy)
      for (const { clips, beat } of others) {
        deepEqual([clips, beat === null], [first!.clips, first!.beat === null])
        if (beat !== null) deepEqual(Math.abs(beat - first!.beat!) < TOGETHER, true)
      }
    }
  } catch (error) {
    const last = done.slice(-12).join(', ')
    throw new Error(`the jam of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
