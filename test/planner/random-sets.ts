// One person works at random; another Live, which began as a random Set of its own, follows.
import assert from 'node:assert/strict'
import { Doc } from '@vantoro/core'
import { seededIds, seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import type { Live } from '../../stand-ins/live/index.ts'
import { Refusal } from '../../stand-ins/live/index.ts'
import { assertInvariants } from '../../stand-ins/live/testing/invariants.ts'
import { randomEdit } from '../../stand-ins/live/testing/random-edits.ts'
import { MirroredLive } from './mirrored-live.ts'
import type { Run } from './mirrored-live.ts'

const ROUNDS = 4
const MAX_RUNS = 12

/** Gives the runs that each round took. */
export async function followRandomSet(seed: number): Promise<Run[][]> {
  const random = seededRandom(seed)
  const newId = seededIds(seed)
  // Automation lanes don't travel by the planner, and without its lane a value can't be overridden.
  const start = (): Promise<MirroredLive> =>
    MirroredLive.start({ demo: random.chance(0.5), newId, habits: { automated: false } })
  const [author, follower] = [await start(), await start()]
  try {
    // What a rack holds travels as a preset file, and no file is shared here.
    for (const { id, props } of author.shadow.nodes.values()) {
      if (props._nsig !== undefined) await author.settle(author.live.do.erase({ id }))
    }
    await work(follower, random, random.int(30))
    const rounds: Run[][] = []
    let doc = Doc.empty()
    while (rounds.length < ROUNDS) {
      await work(author, random, 1 + random.int(40))
      doc = author.toDoc(doc)
      const runs = await follower.follow(doc, MAX_RUNS)
      const last = JSON.stringify(runs.at(-1))
      assert.ok(runs.length < MAX_RUNS, `seed ${seed} doesn't come to rest: ${last}`)
      assert.deepEqual(follower.differences(doc), [], `seed ${seed}`)
      assertInvariants(follower.live.set)
      rounds.push(runs)
    }
    return rounds
  } finally {
    await Promise.all([author.live.stop(), follower.live.stop()])
  }
}

async function work(mirrored: MirroredLive, random: SeededRandom, edits: number): Promise<void> {
  const edit = async (): Promise<void> => {
    for (let i = 0; i < edits; i++)
      await random.pick([randomEdit, rearrange])(mirrored.live, random)
  }
  await mirrored.settle(edit())
}

/** The edits whose order matters: moves, groups, routings, links and freezes. */
async function rearrange(live: Live, random: SeededRandom): Promise<void> {
  const { do: hand } = live
  const any = (type: string, kind?: string): string => {
    const ids = [...live.set.tree.all()]
      .filter((one) => one.type === type && (!kind || one.props.kind === kind))
      .map(({ id }) => id)
    return ids.length > 0 ? random.pick(ids) : 'nothing'
  }
  const [track, other, scene, start] = [any('track'), any('track'), any('scene'), random.int(32)]
  const arranged = { view: 'arrangement', start, length: 4 }
  const edits: (() => Promise<unknown>)[] = [
    () => hand.addTracks({ kind: 'audio' }),
    () =>
      hand.addClips({
        track: any('track', 'audio'),
        props: arranged,
        path: `/samples/${start}.wav`,
      }),
    () => hand.add({ type: 'take', track }),
    () => hand.addClips({ track, props: { ...arranged, take: any('take') } }),
    () => hand.load({ track, device: random.pick(['Reverb', 'Delay', 'Saturator']) }),
    () => hand.group({ tracks: [...new Set([track, other])] }),
    () => hand.move({ id: track, before: null }),
    () => hand.move({ id: track, before: other, group: live.set.get(other).props.group as string }),
    () => hand.move({ id: scene, before: any('scene') }),
    () => hand.move({ id: any('return'), before: any('return') }),
    () => hand.move({ id: any('take'), before: null }),
    () => hand.move({ id: any('clip'), scene }),
    () => hand.move({ id: any('clip'), scene, track }),
    () => hand.move({ id: any('device'), index: random.int(3) }),
    () => hand.move({ id: any('device'), track }),
    () => hand.set({ id: any('clip'), props: { start } }),
    () => hand.set({ id: any('clip'), props: { grooveId: any('groove') } }),
    () => hand.set({ id: any('locator'), props: { time: start } }),
    () => hand.set({ id: track, props: { outType: `t:${other}` } }),
    () => hand.set({ id: track, props: { [`send:${any('return')}`]: random() } }),
    () => hand.set({ id: track, props: { frozen: random.chance(0.5) } }),
    () => hand.flatten({ id: any('track', 'midi') }),
    () => hand.erase({ id: any(random.pick(['return', 'take', 'groove', 'locator', 'note'])) }),
  ]
  try {
    await random.pick(edits)()
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
  }
}
