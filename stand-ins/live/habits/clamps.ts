// This Live can't hold every value: {"volume": [0, 0.5]} keeps volumes at most at 0.5.
import { isPlainObject } from '@vantoro/core'
import type { Habit } from './habit.ts'

export const clamps: Habit = {
  start: false,
  accepts: (setting) => isPlainObject(setting) && Object.values(setting).every(Array.isArray),
  keep: (_set, { key, value }, setting) => {
    const range = isPlainObject(setting) ? setting[key] : undefined
    if (!Array.isArray(range) || typeof value !== 'number') return value
    return Math.fround(Math.min(Math.max(value, Number(range[0])), Number(range[1])))
  },
}
