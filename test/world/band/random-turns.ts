// People edit one Set at random, but in turns. Nothing crosses then, so every edit must stand as its
// maker left it, in every Set: an evening's end can't show an edit that was undone for everyone alike.
import { deepEqual } from 'node:assert/strict'
import { ACTIONS, PLUGINS, picker, unlessRefused } from './actions.ts'
import { band, waitOutThawLimit } from './band.ts'
import { randomHabits } from './habits.ts'
import { assertSameSets, describeSet, differences, differencesBetween } from './same-sets.ts'

export const THEMES = ['mixing', 'structure', 'clips', 'automation', 'contents']
/** Live derives a track's name a moment after the edit, and lists more parameters of a new device. */
export const DERIVED = /^(?:track|return) \d+ name:|\/device \d+ (?:params:|p:\d+: nothing against)/

/** Ann hosts a small Set, and Ben joins her. */
export function annAndBen(seed: number, macs: readonly number[] = []) {
  const live = (place: number) => ({ habits: randomHabits(seed, place), plugins: PLUGINS })
  return band(null, {
    seed,
    macs,
    people: {
      ann: { live: { ...live(0), fill: { tracks: 2, clips: 4, notes: 8 } } },
      ben: { live: live(1) },
    },
  })
}

export async function runRandomTurns(seed: number, turns = 40): Promise<void> {
  const group = await annAndBen(seed)
  const { ann, ben, clock, random, settle } = group
  const done: string[] = []
  const countPatches = (): number =>
    [ann, ben].flatMap(({ live }) =>
      [...live.set.tree.all()].filter(({ props }) => '_blobsig' in props),
    ).length
  try {
    while (done.length < turns) {
      const musician = random.pick([ann, ben])
      const [name, action] = random.chance(0.2)
        ? (['undo', ACTIONS.playing![1].undo!] as const)
        : random.pick(Object.entries(ACTIONS[random.pick(THEMES)]![1]))
      done.push(`${musician.name}: ${name}`)
      const any = picker(musician.live, random, () => false)
      const turn = { musician, hand: musician.live.do, random, any, beat: random.int(32) }
      const [told, written] = [musician.problems.length, musician.commandCount]
      await clock.finish(unlessRefused(() => action({ ...turn, later: () => {} })))
      const asLeft = describeSet(musician.live)
      const patches = countPatches()
      await settle(12)
      // While a Max patch loads, its data may go by itself, so nobody's clearing counts.
      if (countPatches() > patches) await clock.runAsync('30 s')
      // Without a command, what changed since is Live's own doing.
      if (name !== 'undo' && musician.commandCount > written && musician.problems.length === told) {
        const changed = differencesBetween(asLeft, describeSet(musician.live))
        deepEqual(
          changed.filter((line) => !DERIVED.test(line)),
          [],
        )
      }
      if (differences(ann.live, ben.live).length > 0) await waitOutThawLimit(group)
      assertSameSets(ann, ben)
    }
  } catch (error) {
    const last = done.slice(-3).join(', ')
    throw new Error(`turn ${done.length} of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
