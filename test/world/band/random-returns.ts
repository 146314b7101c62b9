// People go away in turns, work at random without the app and come back. Nobody else edits meanwhile, so
// every edit must stand as its maker left it, in every Set. In the end they also come back without having worked.
import { deepEqual } from 'node:assert/strict'
import { join } from 'node:path'
import { ACTIONS, picker, unlessRefused } from './actions.ts'
import { waitOutThawLimit } from './band.ts'
import { assertIdleAfterSave } from './idle-return.ts'
import { assertSameSongs, differencesOf, saveOnMacs } from './macs.ts'
import type { Musician } from './musician.ts'
import { decideConflicts } from './random-band.ts'
import { DERIVED, THEMES, annAndBen } from './random-turns.ts'
import { describeSet, differencesBetween } from './same-sets.ts'

/** A Live that is started again has forgotten which controls a hand had taken from their lanes. */
const isOverride = (line: string, changed: string[]): boolean =>
  changed.some((other) => {
    const [, place, key] = /^(.*) ov:(\S+): nothing against true$/.exec(other) ?? []
    return line === other || (key !== undefined && line.startsWith(`${place} ${key}:`))
  })

export async function runRandomReturns(
  seed: number,
  macs: readonly number[] = [],
  returns = 12,
): Promise<void> {
  const group = await annAndBen(seed, macs)
  const { ann, ben, clock, random, settle } = group
  if (seed % 3 === 0) ann.live.options.lanesDelayMs = 300
  const done: string[] = []
  const act = async (musician: Musician): Promise<void> => {
    const [name, action] = random.pick(Object.entries(ACTIONS[random.pick(THEMES)]![1]))
    done.push(name)
    musician.computer.log.debug('does', { action: name })
    const any = picker(musician.live, random, () => false)
    const turn = { musician, hand: musician.live.do, random, any, beat: random.int(32) }
    await clock.finish(unlessRefused(() => action({ ...turn, later: () => {} })))
  }
  const undo = async (musician: Musician): Promise<void> => {
    done.push("Live's Undo")
    await musician.do.undo()
  }
  const assertSame = async (): Promise<void> => {
    await saveOnMacs(group)
    if (differencesOf(ann, ben).length > 0) await waitOutThawLimit(group)
    assertSameSongs(ann, ben)
  }
  try {
    for (const { computer } of [ann, ben])
      await computer.do.save({ path: join(computer.homeDir, 'Song.als') })
    for (let count = 0; count < returns; count++) {
      await clock.runAsync(random.pick(['100 ms', '3 s', '20 s']))
      const musician = random.pick([ann, ben])
      const how = random.pick(['kill', 'leave'] as const)
      done.push(`${musician.name}: ${how}`)
      await clock.finish(musician[how]())
      for (let edits = 1 + random.int(4); edits > 0; edits--) {
        await act(musician)
        if (random.chance(0.2)) await undo(musician)
        await clock.runAsync(random.pick(['10 ms', '1 s']))
        if (random.chance(0.15)) {
          done.push('save and restart Live')
          await musician.do.save({})
          await clock.finish(musician.restartLive())
        }
      }
      await clock.runAsync('30 s')
      const asLeft = describeSet(musician.live)
      const told = musician.problems.length + musician.asked.length
      while (random.chance(0.4)) {
        done.push('killed on return')
        const joined = musician.join().catch(() => {})
        await clock.runAsync(1 + random.int(random.pick([100, 400, 2500])))
        await clock.finish(Promise.all([musician.inSession && musician.kill(), joined]))
      }
      await clock.finish(musician.join())
      await settle(12)
      if (musician.problems.length + musician.asked.length === told) {
        const changed = differencesBetween(asLeft, describeSet(musician.live))
        deepEqual(
          changed.filter((line) => !DERIVED.test(line) && !isOverride(line, changed)),
          [],
        )
      }
      // The groups and racks that somebody makes on a Mac may meet those of others, which never came there.
      if (macs.length > 0) await decideConflicts(group)
      else deepEqual(musician.session.sync.conflicts.list(), [])
      await assertSame()
    }
    for (let count = 0; count < returns / 2; count++) {
      const musician = random.pick([ann, ben])
      done.push(`${musician.name}: save`)
      await assertIdleAfterSave(group, musician, async () => {
        if (random.chance(0.3)) return act(musician === ann ? ben : ann)
        if (random.chance(0.7)) return act(musician)
        if (random.chance(0.5)) return undo(musician)
        done.push('undo')
        await musician.session.undo.undoStep()
      })
      // One of them may have deleted what the other was just working on.
      if ([ann, ben].some(({ session }) => session.sync.conflicts.list().length > 0))
        await decideConflicts(group)
      await assertSame()
    }
  } catch (error) {
    const last = done.slice(-9).join(', ')
    throw new Error(`a return of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
