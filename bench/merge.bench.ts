// Two people worked apart for hours on a large Set: how long the engine blocks to merge them.
import { Doc, keyBetween, merge3, provenanceOf } from '@vantoro/core'
import type { DocNode, DocOp } from '@vantoro/core'
import { randomId, randomSong, seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { amount, durations, median, report } from './tools/index.ts'

const NODES = 50_000
const RUNS = 7
const EDITS = 10_000

/** Mostly notes and knobs, some automation, now and then a whole clip or device. */
function edit(random: SeededRandom, base: Doc, doc: Doc): DocOp[] {
  // Targets come from the common base, not from the document being edited. Both sides therefore
  // draw from the same nodes and can change the same one, and a target may already be deleted on
  // its own side.
  const nodes = Map.groupBy(base.all(), (node) => node.type)
  const pick = (type: DocNode['type']): DocNode => random.pick(nodes.get(type)!)
  const note = () => ({ pitch: 36 + random.int(48), start: random.int(64) / 4, duration: 0.25 })
  // How often an entry is repeated sets its chance: of the 99 entries, 65 change, add or delete a
  // note, and each of the last four comes up about once in a hundred. The values are drawn only
  // when an entry is called.
  const edits: (() => DocOp)[] = [
    ...Array.from({ length: 30 }, () => () => {
      return { op: 'set', id: pick('note').id, props: { velocity: random.int(127) } } as const
    }),
    ...Array.from({ length: 20 }, () => () => {
      const props = { [`p:${random.int(8)}`]: random() }
      return { op: 'set', id: pick('device').id, props } as const
    }),
    ...Array.from({ length: 20 }, () => () => {
      const parent = pick('clip').id
      return { op: 'create', id: randomId(random), type: 'note', parent, props: note() } as const
    }),
    ...Array.from({ length: 15 }, () => () => ({ op: 'delete', id: pick('note').id }) as const),
    ...Array.from({ length: 10 }, () => () => {
      const from = random.int(250)
      const points = [[from, random()]]
      return { op: 'splice', id: pick('lane').id, from, to: from + 1, points } as const
    }),
    () => ({ op: 'set', id: pick('track').id, props: { volume: random() } }),
    () => ({ op: 'set', id: pick('clip').id, props: { scene: pick('scene').id } }),
    () => {
      const { id, parent, order } = pick('device')
      // The new key lies after the device's old one, and null sets no upper bound.
      return { op: 'move', id, parent: parent!, order: keyBetween(order, null) }
    },
    () => ({ op: 'delete', id: random.chance(0.1) ? pick('clip').id : pick('envelope').id }),
  ]
  const ops: DocOp[] = []
  // Counts only what was applied, so an edit to a node that is already gone is replaced by another
  // draw, and each side ends with exactly 10,000.
  while (ops.length < EDITS) {
    const result = doc.apply(random.pick(edits)())
    if (result.status === 'applied') ops.push(result.op)
  }
  return ops
}

/** The least that any merge does: looks at every key of every node on three sides. */
function lookThrough([base, mine, current]: Map<string, DocNode>[]): number {
  let differences = 0
  for (const [id, { props }] of mine!) {
    // A node missing on another side gives undefined here, so its keys count as differences
    // instead of failing.
    const before = base!.get(id)?.props
    const now = current!.get(id)?.props
    for (const key in props) {
      if (props[key] !== before?.[key] || props[key] !== now?.[key]) differences++
    }
  }
  return differences
}

/**
 * One generator feeds the song and then both sides in turn. Changing the order of these calls, or
 * adding a draw, changes all the data after it.
 */
const random = seededRandom(7)
const base = randomSong(random, NODES)
/**
 * Both sides edit clones, as the merge needs the base as it was before they parted.
 */
const [mine, current] = [base.clone(), base.clone()]
edit(random, base, mine)
/**
 * Only this side's operations are kept, because the provenance tells who made the changes that
 * Ann's are merged with.
 */
const theirs = edit(random, base, current)
const actor = { name: 'Ben', color: '#ffffff', kind: 'live' } as const
const provenance = provenanceOf([{ actor, ops: theirs }], () => false)
const options = { author: { name: 'Ann' }, provenance }
/**
 * The deep copy shares no object with the original, as after loading from storage, so equal values
 * can no longer be recognised by identity.
 */
const fromDisk = (doc: Doc): Doc => Doc.fromSnapshot(structuredClone(doc.snapshotView()))
const stored = [fromDisk(base), fromDisk(mine)] as const
/**
 * The order is base, mine, current, as `lookThrough` takes them apart.
 */
const plain = [...stored, fromDisk(current)].map(
  (doc) => new Map(doc.all().map((node) => [node.id, node])),
)

const bare = median(durations(RUNS, () => lookThrough(plain)))
/**
 * The first case merges documents that still share what cloning left shared; the second has a base
 * and an own side that were rebuilt from snapshots.
 */
const merges = {
  'back online': () => merge3(base, mine, current, options),
  'back after a restart': () => merge3(...stored, current, options),
}
// Someone who comes back waits for the first run.
const firsts = Object.entries(merges).map(([what, merge]) => {
  const times = durations(RUNS, merge)
  report(`50,000 nodes, 10,000 edits on each side, ${what}`, times[0]!, 'ms', {
    atMost: 300,
    beside: `later runs: ${amount(median(times))}; plain Maps looked through: ${amount(bare)}`,
  })
  // The first run is passed on, not the median, so the pause below is the slower of the two first
  // merges.
  return times[0]!
})
report('longest pause, as a merge is one call', Math.max(...firsts), 'ms', { atMost: 50 })
