// What people do with notes and clips each week, beyond drawing them one by one.
import type { Action, Turn } from './actions.ts'

const hasNotes = ({ kind }: Record<string, unknown>): boolean => kind === 'midi'
const isArranged = ({ view }: Record<string, unknown>): boolean => view === 'arrangement'

/** All notes of a clip at once. */
const everyNote =
  (change: (props: Record<string, number>, turn: Turn) => Record<string, number>): Action =>
  (turn) => {
    const clip = turn.any('clip', hasNotes)
    const notes = turn.musician.live.set.tree.children(clip, 'note')
    const modify = notes.map(({ id, props }) => ({
      id,
      props: change(props as Record<string, number>, turn),
    }))
    return turn.hand.notes({ clip, modify })
  }

const played = ({ random }: Turn) =>
  Array.from({ length: 1 + random.int(8) }, () => ({
    pitch: 48 + random.int(24),
    start: 4 * random(),
    duration: 0.25,
  }))

export const CLIP_ACTS: Record<string, Action> = {
  transposeAll: (turn) => {
    const semitones = turn.random.pick([-12, -1, 2, 12])
    return everyNote(({ pitch }) => ({ pitch: Math.min(127, Math.max(0, pitch! + semitones)) }))(
      turn,
    )
  },
  quantize: everyNote(({ start }) => ({ start: Math.round(4 * start!) / 4 })),
  doubleLoop: ({ hand, any }) => hand.doubleLoop({ clip: any('clip', hasNotes) }),
  /** Alt-dragged or pasted to another track, in either view. */
  copyClip: ({ hand, any, random, beat }) =>
    hand.pasteTo({
      clip: any('clip'),
      track: any('track'),
      ...(random.chance(0.5) ? { scene: any('scene') } : { start: beat }),
    }),
  /** Nobody has seen yet whether Live takes the clip out of the view that it comes from. */
  toOtherView: ({ musician: { live }, hand, any, random, beat }) => {
    const clip = any('clip')
    const { parent, props } = live.set.get(clip)
    const place = isArranged(props) ? { scene: any('scene') } : { start: beat }
    return hand.pasteTo({ clip, track: parent!, cut: random.chance(0.5), ...place })
  },
  capture: (turn) => {
    const { hand, any, random, later } = turn
    later(5000, () => hand.stop())
    const place = { track: any('track', hasNotes), scene: any('scene') }
    return hand.captureMidi({ ...place, notes: played(turn), tempo: 70 + random.int(80) })
  },
  eraseWithAutomation: ({ hand, any, beat, random }) =>
    hand.eraseStretch({ tracks: [any('track')], at: beat, length: 1 + random.int(8) }),
  slice: ({ hand, any, random }) =>
    hand.slice({ clip: any('clip', ({ kind }) => kind === 'audio'), slices: 2 + random.int(6) }),
  /** A clip with a scale of its own, and whatever clip is selected next. */
  scale: async ({ hand, any, random }) => {
    const props = { 'scale.on': true, 'scale.root': random.int(12), 'scale.name': random.int(35) }
    await hand.set({ id: any('clip'), props })
    await hand.select({ clipId: any('clip') })
  },
}
