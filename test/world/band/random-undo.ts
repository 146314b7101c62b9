// Someone edits, and presses Undo and Redo any number of times at any pace, alone or while a collaborator
// works on something else. Each press must take back one step, neither more nor less.
import { deepEqual, doesNotMatch } from 'node:assert/strict'
import { pause } from '@vantoro/core'
import { ACTIONS, PLUGINS, picker, unlessRefused } from './actions.ts'
import { band, waitOutThawLimit } from './band.ts'
import { assertSameSongs, isOnMac, sharedOnMac } from './macs.ts'
import { DERIVED } from './random-turns.ts'
import { describeSet, differencesBetween } from './same-sets.ts'

const PACES = [0, 0, 10, 30, 30, 100, 400, 2000]
/** Where Live doesn't tell of its own steps, one ends after a quiet time, in which a new object is read. */
const STEP_MS = 3000
/** Nobody but Ben has a locator this late, or moves the master's pan. */
const BENS = /^(?:locator \d{3}|master pan)/
/** No command takes the sample out of a device. */
const EMPTIED = /^\S+ \d+\/device \d+ file: nothing against /

const ACTIONS_TO_UNDO = ['mixing', 'structure', 'clips']
  .flatMap((theme) => Object.entries(ACTIONS[theme]![1]))
  // Each keeps their own solo, and Live gives a Session clip the length of its loop again.
  .filter(([name]) => name !== 'solo' && name !== 'resize')

/** On a Mac the app doesn't share these, and so can't take them back. */
const NEED_HELPER = new Set(['moveTrack', 'group', 'ungroup', 'freeze', 'reorder'])

export async function runRandomUndo(
  seed: number,
  macs: readonly number[] = [],
  rounds = 12,
): Promise<void> {
  const tellsSteps = seed % 3 !== 0
  const song = { plugins: PLUGINS, fill: { tracks: 3, clips: 4, notes: 8 } }
  const live = tellsSteps ? song : { ...song, lacks: ['undo-live'] }
  const group = await band(null, {
    seed,
    people: { ann: { live }, ben: { live: { plugins: PLUGINS } } },
    macs,
  })
  const { ann, ben, clock, random, settle } = group
  const { tree, history } = ann.live.set
  const isAlone = random.chance(0.5)
  const done: string[] = []
  const describe = (): Map<string, unknown> =>
    describeSet(isOnMac(ann) ? sharedOnMac(ann) : ann.live)
  /** The Set after each of Ann's steps, and where she is among them. */
  let states = [describe()]
  let at = 0
  let contentAt = -Infinity

  /** Which of two empty scenes stands where, or whether a locator or note was replaced, can't be seen otherwise. */
  const orders = (): string => {
    const owners = [...tree.order('tracks'), ...tree.order('returns')]
    const devices = owners.map((id) => tree.order(`devices:${id}`))
    const replaced = [...tree.all()].filter(({ type }) => type === 'locator' || type === 'note')
    const ids = replaced.map(({ id }) => id)
    return JSON.stringify([tree.order('scenes'), owners, devices, ids])
  }

  const actions = ACTIONS_TO_UNDO.filter(([name]) => !isOnMac(ann) || !NEED_HELPER.has(name))
  const edit = async (): Promise<void> => {
    const [name, action] =
      tellsSteps && !isOnMac(ann) && random.chance(0.3)
        ? (['content', ACTIONS.contents![1].content!] as const)
        : random.pick(actions)
    // What changes again at once is shared as one change.
    if (name === 'content') await clock.runAsync(Math.max(0, contentAt + 3000 - clock.monotonic()))
    // What comes into Live during a drag cuts it into two steps.
    if (name === 'drag' && !isAlone) await clock.runAsync('1 s')
    const any = picker(ann.live, random, () => false)
    const turn = { musician: ann, hand: ann.live.do, random, any, beat: random.int(32) }
    const [before, order, { serial }] = [describe(), orders(), history]
    await clock.finish(unlessRefused(() => action({ ...turn, later: () => {} })))
    const now = describe()
    const isStep = tellsSteps
      ? history.since(serial).some(({ kind }) => kind === 'person')
      : order !== orders() || differencesBetween(before, now).length > 0
    if (!isStep) return
    states = [...states.slice(0, ++at), now]
    done.push(name)
    if (name === 'content') contentAt = clock.monotonic()
  }

  const editAsBen = (): unknown =>
    random.chance(0.5)
      ? ben.do.add({ type: 'locator', props: { time: 500 + random.int(400) } })
      : ben.do.set({ id: 'master', props: { pan: random() } })

  const press = async (): Promise<void> => {
    const way = random.chance(0.7) ? 'undo' : 'redo'
    const presses: Promise<{ message: string }>[] = []
    for (let count = 1 + random.int(5); count > 0; count--) {
      at = way === 'undo' ? Math.max(at - 1, 0) : Math.min(at + 1, states.length - 1)
      presses.push(ann.session.undo[`${way}Step`]())
      await pause(clock, random.pick(PACES))
    }
    for (const { message } of await Promise.all(presses)) {
      done.push(`${way}: ${message}`)
      doesNotMatch(message, /somebody else/)
    }
  }

  try {
    for (let round = 0; round < rounds; round++) {
      for (let edits = 1 + random.int(3); edits > 0; edits--) {
        await clock.runAsync(tellsSteps ? random.pick(PACES) : STEP_MS)
        await edit()
        if (!isAlone && random.chance(0.5)) await editAsBen()
      }
      await clock.runAsync(random.pick(PACES))
      if (random.chance(0.2)) void ann.do.hang({ ms: random.int(3000) })
      await clock.finish(press())
      await settle(4)
      await waitOutThawLimit(group)
      const now = describe()
      const differing = differencesBetween(states[at]!, now)
      deepEqual(
        differing.filter((line) => ![BENS, EMPTIED, DERIVED].some((one) => one.test(line))),
        [],
      )
      assertSameSongs(ann, ben)
      states[at] = now
    }
  } catch (error) {
    const last = done.slice(-12).join('\n  ')
    throw new Error(`an Undo of seed ${seed} went wrong:\n  ${last}`, { cause: error })
  } finally {
    await group.close()
  }
}
