// The planner's commands, carried out by a virtual Live with its habits on.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { Doc, keysBetween } from '@vantoro/core'
import type { DocOp, NodeType, Props } from '@vantoro/core'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { MirroredLive } from './mirrored-live.ts'
import type { Run } from './mirrored-live.ts'
import { followRandomSet } from './random-sets.ts'

const MAX_RUNS = 8

async function start(t: TestContext, options: LiveOptions): Promise<MirroredLive> {
  const mirrored = await MirroredLive.start(options)
  t.after(() => mirrored.live.stop())
  return mirrored
}

/** Follows the document to the end, and makes sure that Live has all of it. */
async function reach(mirrored: MirroredLive, doc: Doc): Promise<Run[]> {
  const runs = await mirrored.follow(doc, MAX_RUNS)
  assert.deepEqual(mirrored.differences(doc), [])
  assert.deepEqual(
    runs.flatMap(({ refused }) => refused),
    [],
  )
  return runs
}

const kinds = (runs: Run[]): string[][] =>
  runs.map(({ commands }) => commands.map(({ kind }) => kind))
const listOf = ({ shadow }: MirroredLive, key: string): string[] => shadow.orders.get(key)!
const create = (
  type: NodeType,
  id: string,
  parent: string,
  props: Props,
  order?: string,
): DocOp => ({
  op: 'create',
  type,
  id,
  parent,
  props,
  ...(order && { order }),
})

/** A clip with a note in each of these slots. */
async function fill(
  mirrored: MirroredLive,
  slots: [track: string, scene: string][],
): Promise<string[]> {
  const clips: string[] = []
  for (const [track, scene] of slots) {
    const clip = { track, props: { view: 'session', scene }, notes: [{ pitch: 60 }] }
    clips.push(await mirrored.settle(mirrored.live.do.addClips(clip)))
  }
  return clips
}

/** The document with its clips in other slots, as it stands after several moves. */
function withSlots(doc: Doc, slots: Map<string, [track: string, scene: string]>): Doc {
  const { schema, nodes } = doc.toSnapshot()
  for (const node of nodes) {
    const slot = slots.get(node.id)
    if (slot) [node.parent, node.props.scene] = slot
  }
  return Doc.fromSnapshot({ schema, nodes })
}

for (const seed of [1, 2, 3, 4, 5, 6, 7, 8, 39, 1695, 1870, 2413]) {
  test(`a random Live follows a random Set (seed ${seed})`, async () => {
    await followRandomSet(seed)
  })
}

test('thirty regrouped tracks give the same tree; one out of place costs one drag', async (t) => {
  const [author, follower] = [await start(t, { tracks: 30 }), await start(t, {})]
  const { do: hand } = author.live
  const tracks = listOf(author, 'tracks')
  const group = (pick: (i: number) => boolean): Promise<string> =>
    author.settle(hand.group({ tracks: tracks.filter((_, i) => pick(i)) }))
  const odd = await group((i) => i % 2 === 1)
  const first = await group((i) => i % 2 === 0 && i < 20)
  let doc = author.toDoc()
  await reach(follower, doc)

  await author.settle(hand.ungroup({ id: odd }))
  await group((i) => i % 2 === 1 && i % 3 === 0)
  await group((i) => i % 4 === 0 && i < 20)
  for (const id of tracks.slice(24))
    await author.settle(hand.move({ id, before: tracks[2]!, group: first }))
  await reach(follower, (doc = author.toDoc(doc)))
  assert.deepEqual(listOf(follower, 'tracks'), listOf(author, 'tracks'))

  await author.settle(hand.move({ id: tracks[1]!, before: null }))
  const runs = await reach(follower, author.toDoc(doc))
  assert.equal(
    kinds(runs)
      .flat()
      .filter((kind) => kind === 'reorder').length,
    1,
  )
})

test('two groups that exchange their only tracks both stand afterwards', async (t) => {
  const mirrored = await start(t, { tracks: 2 })
  const [one, two] = listOf(mirrored, 'tracks') as [string, string]
  const around = (id: string): Promise<string> =>
    mirrored.settle(mirrored.live.do.group({ tracks: [id] }))
  const groups = [await around(one), await around(two)]
  await mirrored.settle(mirrored.live.do.move({ id: groups[0]!, before: groups[1]! }))
  const doc = mirrored.edited(
    { op: 'set', id: one, props: { group: groups[1]! } },
    { op: 'set', id: two, props: { group: groups[0]! } },
  )
  await mirrored.follow(doc, MAX_RUNS)
  assert.deepEqual(listOf(mirrored, 'tracks'), [groups[0], two, groups[1], one])
})

test('clips rotate through their slots by way of a free scene; without one, one is made anew', async (t) => {
  for (const free of [true, false]) {
    const mirrored = await start(t, { tracks: 1 })
    const track = listOf(mirrored, 'tracks')[0]!
    const scenes = listOf(mirrored, 'scenes').slice(free ? 1 : 0)
    const clips = await fill(
      mirrored,
      scenes.map((scene) => [track, scene]),
    )
    const slots = new Map<string, [string, string]>(
      clips.map((id, i) => [id, [track, scenes.at(i - 1)!]]),
    )
    const runs = await reach(mirrored, withSlots(mirrored.toDoc(), slots))
    assert.equal(kinds(runs)[0]!.length, clips.length + (free ? 1 : 2))
  }
})

test('clips swap tracks, and cross to a slot whose neighbours are taken', async (t) => {
  const mirrored = await start(t, { tracks: 1 })
  const a = listOf(mirrored, 'tracks')[0]!
  const b = await mirrored.settle(mirrored.live.do.addTracks({}))
  const [x, y, z] = listOf(mirrored, 'scenes') as [string, string, string]
  const [ax, bx, ay] = await fill(mirrored, [
    [a, x],
    [b, x],
    [a, y],
    [b, y],
    [a, z],
  ])
  const slots = new Map<string, [string, string]>([
    [ax!, [b, x]],
    [bx!, [a, x]],
    [ay!, [b, z]],
  ])
  assert.equal((await reach(mirrored, withSlots(mirrored.toDoc(), slots))).length, 1)
})

test('notes for a frozen track: it is thawed, written and frozen again', async (t) => {
  const mirrored = await start(t, { tracks: 1 })
  const track = listOf(mirrored, 'tracks')[0]!
  const [clip] = await fill(mirrored, [[track, listOf(mirrored, 'scenes')[0]!]])
  await mirrored.settle(mirrored.live.do.freeze({ id: track }))
  const doc = mirrored.edited(create('note', 'tone', clip!, { pitch: 64, start: 0, duration: 1 }))
  const runs = await mirrored.follow(doc, MAX_RUNS)
  assert.deepEqual(kinds(runs), [['set'], ['notes'], ['set']])
  assert.deepEqual(
    [mirrored.shadow.has('tone'), mirrored.shadow.prop(track, 'frozen')],
    [true, true],
  )
})

test('a track changes from MIDI to audio, under its id and with its new clip', async (t) => {
  const [author, follower] = [await start(t, { tracks: 1 }), await start(t, {})]
  const id = listOf(author, 'tracks')[0]!
  await fill(author, [[id, listOf(author, 'scenes')[0]!]])
  await reach(follower, author.toDoc())
  await author.settle(author.live.do.flatten({ id }))
  assert.deepEqual(kinds(await reach(follower, author.toDoc())), [['delete'], ['retype', 'create']])
})

test('a routing to a track of the same batch is written once that stands', async (t) => {
  const mirrored = await start(t, {})
  const [first, second] = keysBetween('az', null, 2)
  const doc = mirrored.edited(
    create('track', 'from', 'song', { kind: 'audio' }, first),
    create('track', 'into', 'song', { kind: 'audio' }, second),
    { op: 'set', id: 'from', props: { outType: 't:into' } },
  )
  assert.deepEqual(kinds(await mirrored.follow(doc, MAX_RUNS)), [['create', 'create'], ['set']])
  assert.equal(mirrored.shadow.prop('from', 'outType'), 't:into')
})

test('when every scene is replaced, Live’s last goes only once another is there', async (t) => {
  const mirrored = await start(t, {})
  const scenes = listOf(mirrored, 'scenes')
  const doc = mirrored.edited(
    create('scene', 'only', 'song', {}, 'a0'),
    ...scenes.map((id): DocOp => ({ op: 'delete', id })),
  )
  const runs = await mirrored.follow(doc, MAX_RUNS)
  assert.deepEqual(
    [runs.length, runs[0]!.refused, kinds(runs)[0]!.slice(-2)],
    [1, [], ['create', 'delete']],
  )
  assert.deepEqual(listOf(mirrored, 'scenes'), ['only'])
})
