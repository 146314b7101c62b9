// People with other versions of Live, other plug-ins, little room or no native helper come and go beside one
// whose Live has everything, and leave the song alone: so must their Lives.
import { deepEqual } from 'node:assert/strict'
import type { LiveOptions } from '../../../stand-ins/live/index.ts'
import { ACTIONS, PLUGINS, picker, unlessRefused } from './actions.ts'
import { band } from './band.ts'
import { DERIVED, THEMES } from './random-turns.ts'
import { assertSameSets, describeSet, differencesBetween } from './same-sets.ts'

const WHOLE: LiveOptions = { liveVersion: '12.4.1', plugins: PLUGINS }
const NO_HELPER = { devices: 'outdated', capture: 'outdated', knobs: 'outdated' } as const

export async function runRandomUnlike(seed: number, turns = 20): Promise<void> {
  const group = await band(null, {
    seed,
    people: {
      ann: { live: { ...WHOLE, fill: { tracks: 4, clips: 6, notes: 8 } } },
      ben: {},
      cat: {},
    },
  })
  const { ann, ben, cat, clock, random, settle } = group
  const anyLive = (): LiveOptions => ({
    liveVersion: random.pick(['12.0.5', '12.4.1']),
    plugins: PLUGINS.filter(() => random.chance(0.5)),
    ...(random.chance(0.5) && { maxTracks: 4 }),
    services: random.chance(0.3) ? NO_HELPER : {},
  })
  const done: string[] = []
  try {
    while (done.length < turns) {
      if (random.chance(0.5)) {
        const [name, action] = random.pick(Object.entries(ACTIONS[random.pick(THEMES)]![1]))
        done.push(`ann: ${name}`)
        const any = picker(ann.live, random, () => false)
        const turn = { musician: ann, hand: ann.live.do, random, any, beat: random.int(32) }
        await clock.finish(unlessRefused(() => action({ ...turn, later: () => {} })))
        await settle()
        continue
      }
      const before = describeSet(ann.live)
      const guest = random.pick([ben, cat])
      done.push(`${guest.name}: another Live`)
      await guest.do.save({ path: `${guest.computer.homeDir}/Song.als` })
      await clock.finish(guest.leave())
      await clock.finish(guest.restartLive(anyLive()))
      await clock.finish(guest.join())
      await settle()
      deepEqual(
        differencesBetween(before, describeSet(ann.live)).filter((line) => !DERIVED.test(line)),
        [],
      )
    }
    const dan = await group.add('dan', { live: WHOLE })
    await clock.finish(dan.join())
    await settle(30)
    assertSameSets(ann, dan)
  } catch (error) {
    const last = done.slice(-3).join(', ')
    throw new Error(`turn ${done.length} of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
