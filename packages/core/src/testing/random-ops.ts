// Operations over the whole schema, as concurrent peers send them: most fit the document, some are
// stale, misdirected or absurd.
import { SONG_ID, envelopeId, keyBetween, laneId, setOwn } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode, DocOp, Props } from '../document/index.ts'
import { NODE_TYPES, SCHEMA, specFor } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { randomId, randomPoints, randomValue } from './random-values.ts'
import type { SeededRandom } from './random.ts'

/** Valid ids that break code that keeps them as keys of an object. */
const ODD_IDS = ['__proto__', 'constructor', 'toString']
/**
 * Given to keys that have no spec, and now and then to those that have one.
 */
const ABSURD_VALUES: Json[] = [null, -1, 1e300, 'x'.repeat(300), [], {}, [[[]]], true]
const ABSURD_KEYS = ['__proto__', 'constructor', 'volumen', 'send:', 'p:', '']

/** A few keys of every family that is named by a prefix; `id` is that of a return, device or scene. */
const FAMILY_KEYS: Partial<Record<NodeType, (id: string, n: number) => string[]>> = {
  song: (_, n) => ['nt:arp.rate', 'nt:stacks.chords', `nt:shape.level${n}`, 'ov:tempo'],
  master: (id, n) => ['ov:volume', `pas@${id}.${n}`],
  track: (id, n) => [`send:${id}`, `sendOn:${id}`, `ov:send:${id}`, 'ov:mute', `pas@${id}.${n}`],
  return: (id, n) => [`send:${id}`, `sendOn:${id}`, `ov:send:${id}`, `pas@${id}.${n}`],
  clip: (id, n) => ['ws:tones', `render@${id}`, `renderSig@${id}`, `cap@${id}`, `pas@${id}.${n}`],
  device: (_, n) => [
    `p:${n}`,
    `p:${n + 1}`,
    `ov:p:${n}`,
    'x:configure',
    'x:sample.slices',
    `x:macro_info.${n}`,
    `c:${n}:volume`,
    `c:r${n}:info`,
    `c:0a1b2c:0.${n}.1:pan`,
    `n:0a1b2c:0.${n}:Operator:7`,
    `n:0a1b2c:0.${n}:Operator:e.mode`,
    `vp:0011aaff.${n}`,
    `mx:Dial ${n}`,
    `nm:0a1b2c:0.${n}:MxDeviceInstrument:Dial`,
    ...['s', 'v', 'k', 'n', 'c'].map((what) => `np:0a1b2c:0.${n}:${what}`),
  ],
}

/**
 * A new maker for each operation, because it lists the nodes once, when it is built.
 */
export function randomOp(random: SeededRandom, doc: Doc): DocOp {
  return new OpMaker(random, doc).make()
}

/**
 * Draws one operation from the state of the document at construction. `node` and `idOf` choose
 * what it is about, `props`, `target` and `order` fill it in. All chance comes from `random`, so
 * the number and order of draws decide what a seed yields.
 */
class OpMaker {
  private readonly random: SeededRandom
  private readonly doc: Doc
  private readonly nodes: DocNode[]
  private readonly ids: string[]

  constructor(random: SeededRandom, doc: Doc) {
    this.random = random
    this.doc = doc
    this.nodes = doc.all()
    // Needs `random` and `nodes` to be set already, as `node()` reads both. The eight ids may
    // repeat.
    this.ids = [...Array.from({ length: 8 }, () => this.node().id), ...ODD_IDS, 'gone']
  }

  make(): DocOp {
    // One draw decides: 45% set, 30% create, 10% move, 8% splice and 7% delete. 0.8, for example,
    // is a move.
    const kind = this.random()
    if (kind < 0.45) return this.set(this.node())
    if (kind < 0.75) return this.create(this.random.pick(NODE_TYPES))
    if (kind < 0.85) return this.move(this.node())
    if (kind < 0.93) return this.splice()
    return { op: 'delete', id: this.random.pick([this.node().id, this.leaf().id, 'gone']) }
  }

  /**
   * When the document has no node of the type, any node will do, so callers can't count on the
   * type they asked for. That is one source of misdirected operations.
   */
  private node(type?: NodeType): DocNode {
    const nodes = type ? this.nodes.filter((node) => node.type === type) : this.nodes
    return this.random.pick(nodes.length > 0 ? nodes : this.nodes)
  }

  /** Mostly something small, so that documents don't melt away. */
  private leaf(): DocNode {
    // Gives up after five tries and takes any node, so a document with few leaves can't hold it
    // up.
    for (let i = 0; i < 5; i++) {
      const node = this.node()
      if (this.doc.childCount(node.id) === 0) return node
    }
    return this.node()
  }

  private idOf(type: NodeType): string {
    return this.random.chance(0.9) ? this.node(type).id : this.random.pick(this.ids)
  }

  private set(node: DocNode): DocOp {
    const props = this.props(node.type, 1 + this.random.int(3))
    // `props` skips most immutable keys and can come back empty; the operation still has to set
    // something.
    if (Object.keys(props).length === 0) props['name'] = 'x'
    return { op: 'set', id: node.id, props }
  }

  private create(type: NodeType): DocOp {
    const { parents, ordered, props: keys } = SCHEMA[type]
    // A type that lists no parents gets one of an arbitrary type.
    const parent = this.idOf(this.random.pick(parents.length > 0 ? parents : NODE_TYPES))
    const props = this.props(type, this.random.int(4))
    // Required keys are drawn last and replace what `props` chose for them, absurd values too, so
    // that most creations fit the schema.
    for (const [key, spec] of keys) {
      if (spec.required) props[key] = randomValue(this.random, spec, this.ids)
    }
    // One in twenty takes an id from the list, which is often in use already.
    let id = this.random.chance(0.95) ? randomId(this.random) : this.random.pick(this.ids)
    // Has to follow the required keys, since it removes or replaces some of them.
    if (type === 'clip') this.placeClip(parent, props)
    if (type === 'envelope' || type === 'lane') {
      const target = this.target(parent)
      props['target'] = target
      // Replaces the random id by one made from the parent and the target, so creating the same
      // automation twice gives the same id twice.
      id = type === 'lane' ? laneId(parent, target) : envelopeId(parent, target)
    }
    return { op: 'create', id, type, parent, ...(ordered && { order: this.order(type) }), props }
  }

  /**
   * Makes the clip's place agree with its view: a session clip gets a scene and no start, any
   * other a start and no scene. Its kind follows the track's, or is "midi" when the parent is
   * unknown or has none.
   */
  private placeClip(trackId: string, props: Props): void {
    delete props['scene']
    delete props['start']
    delete props['take']
    props['kind'] = this.doc.get(trackId)?.props['kind'] ?? 'midi'
    if (props['view'] === 'session') props['scene'] = this.idOf('scene')
    else props['start'] = this.random.int(64)
    const take = this.doc.children(trackId, 'take')[0]
    if (take && this.random.chance(0.3)) props['take'] = take.id
  }

  private target(parentId: string): string {
    const parent = this.doc.get(parentId)
    // An envelope's parent is a clip, whose devices are those of the track above it.
    const trackId = parent?.type === 'clip' ? parent.parent! : parentId
    const device = this.doc.children(trackId, 'device')[0]?.id ?? this.idOf('device')
    const suffix = this.random.chance(0.2) ? ':mod' : ''
    // With device "d1" and 2 drawn this gives "d1:2", or "d1:2:mod" for one in five.
    return (
      this.random.pick([
        `${device}:${this.random.int(4)}`,
        `mixer:send:${this.idOf('return')}`,
        'mixer:volume',
        'clip:gain',
        'midi:7',
      ]) + suffix
    )
  }

  private move(node: DocNode): DocOp {
    const { parents, ordered } = SCHEMA[node.type]
    // Four in ten stay under their parent, so that at most their order changes. The root has no
    // parent and names the song.
    const parent = this.random.chance(0.4)
      ? (node.parent ?? SONG_ID)
      : this.idOf(this.random.pick(parents.length > 0 ? parents : NODE_TYPES))
    const order = ordered && this.random.chance(0.7) ? { order: this.order(node.type) } : {}
    return { op: 'move', id: node.id, parent, ...order }
  }

  /**
   * Takes a key before or after that of some node, without regard to its neighbours, or the fixed
   * "a0". Two nodes can thus end up with equal keys.
   */
  private order(type: NodeType): string {
    const key = this.node(type).order
    return this.random.pick([keyBetween(null, key), keyBetween(key, null), 'a0'])
  }

  private splice(): DocOp {
    const { id } = this.node(this.random.pick(['lane', 'envelope']))
    // Both ends are multiples of 4: draws of 3 and 2 give 12 to 20. A second draw of 0 gives an
    // empty range, whose points all share one time.
    const from = this.random.int(16) * 4
    const to = from + this.random.int(5) * 4
    return {
      op: 'splice',
      id,
      from,
      to,
      points: randomPoints(this.random, this.random.int(5), from, to),
    }
  }

  private props(type: NodeType, count: number): Props {
    const id = this.idOf(type === 'clip' ? 'device' : 'return')
    const keys = [
      ...SCHEMA[type].props.keys(),
      ...(FAMILY_KEYS[type]?.(id, this.random.int(12)) ?? []),
    ]
    const props: Props = {}
    for (let i = 0; i < count; i++) {
      const key = this.random.chance(0.02) ? this.random.pick(ABSURD_KEYS) : this.random.pick(keys)
      const spec = specFor(type, key)
      // Skipped, not drawn again, so the result may hold fewer than `count` keys; a key drawn
      // twice has the same effect.
      if (spec?.immutable && this.random.chance(0.9)) continue
      const value =
        spec && this.random.chance(0.97)
          ? randomValue(this.random, spec, this.ids)
          : this.random.pick(ABSURD_VALUES)
      // A plain assignment to `__proto__` would set the prototype instead of adding a key.
      setOwn(props, key, value)
    }
    return props
  }
}
