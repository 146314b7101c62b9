// Edits that people make in a small song, where two who work apart soon touch the same things.
import { SONG_ID, envelopeId, keyBetween, laneId } from '../base/index.ts'
import type { Doc, DocNode, DocOp, Props } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { randomId, randomPoints } from '../testing/index.ts'
import type { SeededRandom } from '../testing/index.ts'

type Edit = (random: SeededRandom, pick: (type: NodeType) => DocNode, doc: Doc) => DocOp

const set = (node: DocNode, props: Props): DocOp => ({ op: 'set', id: node.id, props })

const create = (
  random: SeededRandom,
  type: NodeType,
  parent: DocNode | string,
  props: Props,
  order?: string,
): DocOp => ({
  op: 'create',
  id: randomId(random),
  type,
  parent: typeof parent === 'string' ? parent : parent.id,
  ...(order !== undefined && { order }),
  props,
})

function orderIn(random: SeededRandom, doc: Doc, parent: string, type: NodeType): string {
  const row = doc.children(parent, type)
  const at = random.int(row.length + 1)
  const [before, after] = [row[at - 1]?.order ?? null, row[at]?.order ?? null]
  // Two who insert at one place at once make equal keys.
  return before !== null && before === after ? before : keyBetween(before, after)
}

const NAMED: NodeType[] = ['track', 'scene', 'clip', 'device', 'return', 'groove', 'take']
const ROWS: NodeType[] = ['track', 'scene', 'device', 'return', 'take']

const MAKE: Edit[] = [
  (random, _, doc) =>
    create(
      random,
      'track',
      SONG_ID,
      { kind: random.pick(['midi', 'midi', 'audio', 'group']) },
      orderIn(random, doc, SONG_ID, 'track'),
    ),
  (random, _, doc) => create(random, 'scene', SONG_ID, {}, orderIn(random, doc, SONG_ID, 'scene')),
  (random, _, doc) =>
    create(random, 'return', SONG_ID, {}, orderIn(random, doc, SONG_ID, 'return')),
  (random) => create(random, 'groove', SONG_ID, { name: random.pick(['Swing', 'Shuffle']) }),
  (random, pick, doc) => {
    const parent = pick(random.pick(['track', 'track', 'return', 'master']))
    const kind = random.pick(['instrument', 'audio_effect'])
    const order = orderIn(random, doc, parent.id, 'device')
    return create(random, 'device', parent, { className: 'Operator', kind }, order)
  },
  (random, pick, doc) => {
    const track = pick('track')
    return create(random, 'take', track, {}, orderIn(random, doc, track.id, 'take'))
  },
  (random, pick) => {
    const track = pick('track')
    const kind = track.props.kind ?? 'midi'
    const scene = pick('scene').id
    return create(random, 'clip', track, { view: 'session', kind, scene, length: 4 })
  },
  (random, pick, doc) => {
    const track = pick('track')
    const kind = track.props.kind ?? 'midi'
    const take = doc.children(track.id, 'take')[0]
    const props = { view: 'arrangement', kind, start: random.int(8), length: 4 }
    return create(random, 'clip', track, { ...props, ...(take && { take: take.id }) })
  },
  (random, pick) =>
    create(random, 'note', pick('clip'), { pitch: 60, start: random.int(4), duration: 1 }),
  (random, pick) => {
    const device = pick('device')
    const target = random.pick([`${device.id}:1`, `mixer:send:${pick('return').id}`])
    const parent = device.parent ?? SONG_ID
    const props = { target, kind: 'float', points: randomPoints(random, 6, 0, 16) }
    return { op: 'create', id: laneId(parent, target), type: 'lane', parent, props }
  },
  (random, pick) => {
    const clip = pick('clip')
    const target = random.pick([`${pick('device').id}:1`, `mixer:send:${pick('return').id}`])
    const props = { target, points: randomPoints(random, 6, 0, 16) }
    return {
      op: 'create',
      id: envelopeId(clip.id, target),
      type: 'envelope',
      parent: clip.id,
      props,
    }
  },
]

const CHANGE: Edit[] = [
  (random, pick) => set(pick(random.pick(NAMED)), { name: `Name ${random.int(9)}` }),
  (random, pick) => set(pick(random.pick(['track', 'return'])), { volume: random.int(5) / 4 }),
  (random, pick) => set(pick('note'), { pitch: 60 + random.int(9) }),
  (_, pick) => set(pick('clip'), { scene: pick('scene').id }),
  (random, pick) => set(pick('clip'), { start: random.int(16) }),
  (random, pick) =>
    set(pick(random.pick(['track', 'return'])), { [`send:${pick('return').id}`]: random() }),
  (_, pick) => set(pick('track'), { group: pick('track').id }),
  (random, pick) =>
    set(pick('track'), { [random.pick(['inType', 'outType'])]: `t:${pick('track').id}` }),
  (_, pick) => {
    const { id, props } = pick('groove')
    return set(pick('clip'), { groove: props.name ?? 'Swing', grooveId: id })
  },
  (random, pick) => {
    const from = random.int(16)
    const to = from + random.int(4)
    const { id } = pick(random.pick(['lane', 'envelope']))
    return { op: 'splice', id, from, to, points: randomPoints(random, random.int(4), from, to) }
  },
  (random, pick, doc) => {
    const node = pick(random.pick(ROWS))
    const parent = node.parent ?? SONG_ID
    return { op: 'move', id: node.id, parent, order: orderIn(random, doc, parent, node.type) }
  },
  (random, pick, doc) => {
    const parent = pick(random.pick(['track', 'track', 'return', 'master'])).id
    return {
      op: 'move',
      id: pick('device').id,
      parent,
      order: orderIn(random, doc, parent, 'device'),
    }
  },
  (_, pick) => ({ op: 'move', id: pick('clip').id, parent: pick('track').id }),
  (_, pick) => ({ op: 'move', id: pick('note').id, parent: pick('clip').id }),
]

const DELETABLE: NodeType[] = [...NAMED, 'note', 'lane', 'envelope']

/** An edit that may not fit: the document says. `making` is the share of new things. */
export function songEdit(random: SeededRandom, doc: Doc, making = 0.35): DocOp {
  const nodes = Map.groupBy(doc.all(), (node) => node.type)
  const pick = (type: NodeType): DocNode => random.pick(nodes.get(type) ?? nodes.get('song')!)
  if (random.chance(making)) return random.pick(MAKE)(random, pick, doc)
  if (random.chance(0.25)) return { op: 'delete', id: pick(random.pick(DELETABLE)).id }
  return random.pick(CHANGE)(random, pick, doc)
}
