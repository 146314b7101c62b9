// What people do with sound that isn't warped, as one-shots are from the start.
import type { Action } from './actions.ts'

/**
 * Each act works on arrangement audio through the musician's hand: oneShot adds a new clip with
 * warping off, while the others change a clip that this filter lets through.
 */
const isSound = ({ kind, view }: Record<string, unknown>): boolean =>
  kind === 'audio' && view === 'arrangement'

export const UNWARPED_ACTS: Record<string, Action> = {
  oneShot: ({ musician: { computer }, hand, any, random, beat }) => {
    const path = computer.writeFile(`Samples/${computer.newId()}.wav`, `hit ${random()}`)
    const track = any('track', ({ kind }) => kind === 'audio')
    const props = { view: 'arrangement', start: beat, length: 0.5 + 2 * random(), warping: false }
    return hand.addClips({ track, props, path })
  },
  switchWarp: ({ hand, any, random }) =>
    hand.set({ id: any('clip', isSound), props: { warping: random.chance(0.3) } }),
  // Subtracting 12 centres the draw on zero: 0 becomes -12, 12 leaves the pitch alone, 24 becomes
  // 12.
  transpose: ({ hand, any, random }) =>
    hand.set({ id: any('clip', isSound), props: { pitchCoarse: random.int(25) - 12 } }),
}
