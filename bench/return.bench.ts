// Someone comes back to a large Set after both sides worked; and the look at a plug-in state that is
// nothing but noise.
import { createHash } from 'node:crypto'
import { Doc } from '@vantoro/core'
import { calm } from '../app/engine/return/index.ts'
import { band } from '../test/world/index.ts'
import type { Musician } from '../test/world/index.ts'
import { amount, report, timed } from './tools/index.ts'

const FILL = { tracks: 50, clips: 1000, notes: 49_000 }
const EDITS = 1000
const CONFLICTS = 100
const STATE_BYTES = 16 * 2 ** 20

/** The last few notes of one are the first of the other's, so that some edits collide. */
async function edit({ live, computer }: Musician, from: number, velocity: number): Promise<void> {
  // Ann takes notes 0 to 999 and Ben 980 to 1979, so 20 are edited by both, with velocities 1 and
  // 2. This counts on both trees listing the notes in the same order.
  const notes = [...live.set.tree.all()]
    .filter(({ type }) => type === 'note')
    .slice(from, from + EDITS)
  await computer.clock.finish(
    Promise.all(notes.map(({ id }) => live.do.set({ id, props: { velocity } }))),
  )
}

/** Each of these clips becomes a conflict. */
async function color({ live, computer }: Musician, to: number): Promise<void> {
  // Sorting by id makes the choice independent of the order in which a tree lists its clips.
  const clips = [...live.set.tree.all()]
    .filter(({ type }) => type === 'clip')
    .sort((a, b) => (a.id < b.id ? -1 : 1))
    .slice(0, CONFLICTS)
  await computer.clock.finish(
    Promise.all(clips.map(({ id }) => live.do.set({ id, props: { color: to } }))),
  )
}

async function comeBack(): Promise<void> {
  const { ann, ben, clock, close } = await band(null, {
    people: { ann: { live: { fill: FILL } }, ben: {} },
  })
  // Ben has to be gone before the edits. While he is connected, each side would get the other's
  // edits as they are made, and there would be nothing to merge.
  await clock.finish(ben.leave())
  await edit(ann, 0, 1)
  await edit(ben, EDITS - 20, 2)
  await color(ann, 1)
  await color(ben, 2)
  await clock.runAsync('5 s')

  const session = ben.newSession()
  const { bridge, client } = session
  const times = { snapshot: 0, merged: 0 }
  // The original is bound before it is replaced, or the wrapper would call itself. The time is
  // noted when the snapshot is there, so taking it isn't counted.
  const snapshot = bridge.snapshot.bind(bridge)
  bridge.snapshot = () => snapshot().finally(() => (times.snapshot = performance.now()))
  // Registered before the start, which is what leads to this event. Both times come from the real
  // clock, since the simulated one says nothing about work done.
  session.on('ready', () => (times.merged = performance.now()))
  await clock.finish(session.start())
  // Counted before `keep` below settles them, as the label needs the number.
  const conflicts = session.sync.conflicts.list().length
  const whole = client.confirmedDoc.toSnapshot()
  report(
    `${client.doc.size} nodes, ${EDITS} edits on each side, from Live's snapshot to the merge`,
    times.merged - times.snapshot,
    'ms',
    {
      atMost: 3000,
      beside: `loading one document: ${amount(timed(() => Doc.fromSnapshot(whole)))}`,
    },
  )
  report(
    `keeping all ${conflicts} conflicts`,
    timed(() => session.sync.conflicts.keep('mine', 'all')),
    'ms',
    { beside: `copying the document: ${amount(timed(() => client.doc.clone()))}` },
  )
  await close()
}

/**
 * Hashing gives the same noise at every run, so the results can be compared between runs.
 */
const state = createHash('shake128', { outputLength: STATE_BYTES }).digest()
const noisy = Buffer.from(state)
// Flipping all bits of a byte is sure to change it, which a new random value isn't. It happens at
// 0, 100, 200 and so on, 167,773 times.
for (let at = 0; at < STATE_BYTES; at += 100) noisy[at]! ^= 0xff
/**
 * The comparison needs a copy with memory of its own: a buffer equals itself without a byte being
 * read.
 */
const copy = Buffer.from(state)
report(
  'two states of 16 MiB that differ every 100 bytes',
  timed(() => calm(state, noisy)),
  'ms',
  { atMost: 500, beside: `comparing two equal ones: ${amount(timed(() => state.equals(copy)))}` },
)
await comeBack()
