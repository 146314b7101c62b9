// What the Lives of a random evening do by themselves, beyond what every Live does. Left out are the
// habits by which a Live holds other values or bytes than it was given: those Sets differ by design.
import { seededRandom } from '@vantoro/core/testing'
import type { LiveOptions } from '../../../stand-ins/live/index.ts'

type Habits = NonNullable<LiveOptions['habits']>
type Choices = { [Name in keyof Habits]: Habits[Name][] }

const OF_EACH_LIVE: Choices = {
  echo: [false, 60, 60, 1500],
  insertJoinsGroup: [false, true],
  selects: [false, true],
  autoWarp: [false, 500],
  loadSettles: [false, true],
  patchLoads: [false, true],
  mapCleared: [false, true],
  swapLoses: [false, true],
}

/** A Live that gives every clip a colour can't be in a session with one that leaves clips without. */
const OF_ALL_LIVES: Choices = { defaults: [false, true] }

function choose(choices: Choices, seed: number): Habits {
  const random = seededRandom(seed)
  return Object.fromEntries(
    Object.entries(choices).map(([name, some]) => [name, random.pick(some!)]),
  )
}

export const randomHabits = (seed: number, place: number): Habits => ({
  ...choose(OF_ALL_LIVES, seed * 8 + 7),
  ...choose(OF_EACH_LIVE, seed * 8 + place),
})

/** Only where people also do what musicians do each week: other evenings stay as they are. */
const OF_EVERYDAY: Choices = {
  arrangementOff: [true],
  unwarped: ['all'],
  language: [false, false, 'fr', 'ja'],
}

/** Where only some Lives fade at each cut, some clips have a fade of 4 ms in those alone. */
const OF_EVERYDAY_BANDS: Choices = { edgeFades: [false, true] }

export const everydayHabits = (seed: number, place: number): Habits => ({
  ...choose(OF_EVERYDAY_BANDS, seed * 8 + 7),
  ...choose(OF_EVERYDAY, seed * 8 + place),
})
