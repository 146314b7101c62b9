// What people do with notes and clips each week, beyond drawing them one by one.
import type { Action } from './actions.ts'

const hasNotes = ({ kind }: Record<string, unknown>): boolean => kind === 'midi'

export const CLIP_ACTS: Record<string, Action> = {
  transposeAll: ({ musician: { live }, hand, any, random }) => {
    const clip = any('clip', hasNotes)
    const semitones = random.pick([-12, -1, 2, 12])
    const modify = live.set.tree.children(clip, 'note').map(({ id, props }) => ({
      id,
      props: { pitch: Math.min(127, Math.max(0, Number(props.pitch) + semitones)) },
    }))
    return hand.notes({ clip, modify })
  },
}
