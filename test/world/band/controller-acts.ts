// What people do without mouse or keyboard: with the knobs and faders of a MIDI controller.
import type { SeededRandom } from '@vantoro/core/testing'
import type { Action } from './actions.ts'

const MOST_STEPS = 90

/** From somewhere to somewhere else, step by step. */
function sweep(random: SeededRandom): number[] {
  const [from, to, steps] = [random(), random(), 2 + random.int(MOST_STEPS)]
  return Array.from({ length: steps }, (_, step) => from + ((to - from) * step) / (steps - 1))
}

export const CONTROLLER_ACTS: Record<string, Action> = {
  turnFader: ({ hand, any, random }) =>
    hand.turn({ id: any('track'), key: random.pick(['volume', 'pan']), values: sweep(random) }),
  /** Also a plug-in's, and a rack's macro. */
  turnKnob: ({ musician: { live }, hand, any, random }) => {
    const id = any('device')
    const knobs = Object.keys(live.set.tree.get(id)?.props ?? {}).filter((key) =>
      /^p:[1-8]$/.test(key),
    )
    return knobs.length > 0 && hand.turn({ id, key: random.pick(knobs), values: sweep(random) })
  },
  /** Whose window is closed is turned on the controller, or moves by itself. */
  lookAtPlugin: ({ hand, any, later }) => {
    const id = any('device', ({ className }) => className === 'PluginDevice')
    later(2000, () => hand.openWindow({ id, open: false }))
    return hand.openWindow({ id })
  },
}
