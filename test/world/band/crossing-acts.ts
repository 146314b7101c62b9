// What people do to the clips at one place of a numbered song.
import { pause } from '@vantoro/core'
import type { Action, Turn } from './actions.ts'
import * as song from './numbered-song.ts'
import { ARRANGING } from './random-arranging.ts'

/** One of the sounds that a clip at their place plays. */
function anySound({ musician, any, random }: Turn, test?: Parameters<Turn['any']>[1]) {
  const clip = any('clip', test)
  const track = musician.live.set.get(clip).parent!
  const sounds = song.soundsOf(musician, track).filter((sound) => sound.clip === clip)
  return { track, ...random.pick(sounds) }
}

/** Samples, too. */
const withSamples =
  (action: Action): Action =>
  (turn) =>
    action({ ...turn, any: (type) => turn.any(type) })

const write: Action = (turn) => {
  const { clip, number } = anySound(turn, ({ kind }) => kind === 'midi')
  const props = song.noteOf(song.firstOfBeat(number) + 1 + turn.random.int(9))
  return turn.hand.notes({ clip, add: [{ props }] })
}

export const ACTS: Record<string, Action> = {
  insertTime: ARRANGING.insertTime!,
  deleteTime: ARRANGING.deleteTime!,
  duplicateTime: ARRANGING.duplicateTime!,
  moveTime: ARRANGING.moveTime!,
  consolidate: ARRANGING.consolidate!,
  duplicate: withSamples(ARRANGING.duplicate!),
  split: withSamples(ARRANGING.split!),
  crop: withSamples(ARRANGING.crop!),
  erase: withSamples(ARRANGING.erase!),
  trim: ({ musician, hand, any, random }) => {
    const clip = any('clip')
    const { start, length } = musician.live.set.get(clip).props
    const cut = 1 + random.int(4)
    const at = Number(start) + (random.chance(0.5) ? cut : 0)
    return hand.crop({ clip, at, length: Number(length) - cut })
  },
  slide: ({ musician, hand, any, random }) => {
    const id = any('clip')
    const startMarker = Number(musician.live.set.get(id).props.startMarker) + 1 + random.int(3)
    return hand.set({ id, props: { startMarker } })
  },
  stretch: ({ hand, any }) =>
    hand.set({ id: any('clip', ({ kind }) => kind === 'audio'), props: { warps: song.SLOW } }),
  drag: ({ hand, any, beat, random }) =>
    hand.set({ id: any('clip'), props: { start: beat + random.int(9) } }),
  /** Over whatever lies there, as is a take. */
  draw: ({ musician, hand, beat, random }) => {
    const [track] = musician.live.set.tree.order('tracks')
    const [part, start] = [60 + random.int(30), beat + random.int(5)]
    const props = { view: 'arrangement', start, length: 4, name: `${part}` }
    return hand.addClips({ track: track!, props, notes: song.notesOf(part).slice(0, 4) })
  },
  record: async ({ musician, hand, beat, random }) => {
    const [, track] = musician.live.set.tree.order('tracks')
    const seconds = song.secondsOf(90 + random.int(10))
    await hand.play({ at: beat + random.int(5) })
    const clip = await hand.record({ track: track! })
    await pause(musician.computer.clock, seconds * 1000)
    try {
      await hand.finishTake({ clip, seconds })
    } finally {
      // Also once a collaborator's clip has ended the take.
      await hand.stop()
    }
  },
  write,
  mark: (turn) => {
    const { track, beat, number } = anySound(turn, ({ take }) => !take)
    const lane = turn.musician.live.set.tree.lane(track, song.LANE)?.points ?? []
    const points = [...lane.filter(([at]) => at !== beat), [beat, song.valueOf(number)]]
    return turn.hand.draw({
      id: track,
      target: song.LANE,
      points: points.sort(([a], [b]) => a! - b!),
    })
  },
}

/** In the Session view. */
export const SLOT_ACTS: Record<string, Action> = {
  drop: ({ hand, any }) => hand.move({ id: any('clip'), scene: any('scene') }),
  duplicate: ({ hand, any }) => hand.duplicate({ id: any('clip') }),
  erase: ({ hand, any }) => hand.erase({ id: any('clip') }),
  write,
}
