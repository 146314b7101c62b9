// With every new sound a plug-in moves a knob by itself, as under its own modulation, and then stops:
// its first listed knob, or else one of its window. The setting is for how long, in milliseconds.
import { knobKey } from '../actions/plugins.ts'
import type { OpenSet } from '../set/open-set.ts'
import { isDelay, touched, type Habit } from './habit.ts'

const USUAL_MS = 15_000
const STEP_MS = 500

export const knobMoves: Habit = {
  start: false,
  accepts: isDelay,
  settle: (set, changes, setting) => {
    if (set.by === 'live') return
    const steps = Math.floor((setting === true ? USUAL_MS : Number(setting)) / STEP_MS)
    const sounding = changes.filter(({ what }) => what !== 'moved')
    for (const { id, props } of touched(set, sounding, 'device', ['_pstate'])) {
      if (props._pstate !== undefined) move(set, id, steps)
    }
  },
}

function move(set: OpenSet, id: string, stepsLeft: number): void {
  if (stepsLeft <= 0) return
  set.later(STEP_MS, () => {
    const device = set.tree.get(id)
    if (!device) return
    const key = 'p:1' in device.props ? 'p:1' : knobKey(device, 0)
    set.put(device, { [key]: (1 + Math.sin(stepsLeft)) / 2 })
    move(set, id, stepsLeft - 1)
  })
}
