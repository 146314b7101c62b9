// Every knob that someone turns changes the document three times on each computer: what one operation
// costs with the schema checked and the checksum read after each batch. The baseline is Yjs, a library
// for shared data, which does neither.
import { Doc, laneId } from '@vantoro/core'
import type { CreateOp, DocNode, DocOp, Props, SetOp } from '@vantoro/core'
import { deviceProps, randomSong, seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import * as Y from 'yjs'
import { amount, collectGarbage, durations, median, report, timed } from './tools/index.ts'

const OPS = 100_000
const BATCH = 100
const ROUNDS = 4

/** What people change most, and to what. */
const KNOBS: Partial<Record<DocNode['type'], (random: SeededRandom) => Props>> = {
  // `int` leaves out its upper bound, as its use for indexes further down shows, so this gives 1
  // to 127.
  note: (random) => ({ velocity: 1 + random.int(127) }),
  clip: (random) => ({ length: 1 + random.int(64) }),
  device: (random) => ({ 'p:3': random() }),
  track: (random) => ({ volume: random() }),
  return: (random) => ({ volume: random() }),
}

/** Nine property sets to one new note, anywhere among the song's first nodes. */
function edits(
  random: SeededRandom,
  doc: Doc,
  round: number,
  among = doc.size,
): (SetOp | CreateOp)[] {
  // `among` cuts the list before the filter, so it counts nodes of every type. The filter drops
  // types without an entry in KNOBS, which is what makes `KNOBS[type]!` below hold. At least one
  // note must remain for the creates to copy.
  const nodes = doc
    .all()
    .slice(0, among)
    .filter((node) => KNOBS[node.type])
  const notes = nodes.filter((node) => node.type === 'note')
  return Array.from({ length: OPS }, (_, i) => {
    // Indexes 9, 19, 29 and so on make 10,000 creates out of 100,000 operations. Each copies an
    // existing note under the same parent. The id carries the round, so a document that is kept
    // over several rounds needs a different number for each list of edits.
    if (i % 10 === 9) {
      const { parent, type, props } = random.pick(notes)
      return { op: 'create', id: `new-${round}-${i}`, type, parent: parent!, props }
    }
    const { id, type } = random.pick(nodes)
    return { op: 'set', id, props: KNOBS[type]!(random) }
  })
}

/** Operations a second, in batches, in the best of the rounds so far. */
class Rate {
  best = 0
  private readonly size: number

  constructor(batchSize = BATCH) {
    this.size = batchSize
  }

  /**
   * Expects at least OPS operations and a batch size that divides OPS. The batches are cut and
   * garbage is collected before the clock starts, so only `run` is timed. 100,000 operations in
   * 500 ms make 200,000 a second, and a slower round leaves `best` as it was.
   */
  measure(ops: DocOp[], run: (batch: DocOp[]) => void): void {
    const batches = Array.from({ length: OPS / this.size }, (_, i) =>
      ops.slice(i * this.size, (i + 1) * this.size),
    )
    collectGarbage()
    const ms = timed(() => batches.forEach((batch) => run(batch)))
    this.best = Math.max(this.best, OPS / (ms / 1000))
  }

  text(): string {
    return amount(this.best, 'a second')
  }
}

/**
 * Applies a batch and then reads the checksum once. An operation that the document drops ends the
 * benchmark, as refusing work would otherwise look like speed.
 */
function applyTo(doc: Doc): (batch: DocOp[]) => void {
  return (batch) => {
    for (const op of batch) {
      if (doc.apply(op).status === 'dropped') throw new Error(JSON.stringify(op))
    }
    doc.checksum()
  }
}

/**
 * Holds each node as a Y.Map inside one outer Y.Map. It handles creates and sets; other operations
 * would pass without effect and make Yjs look too fast, so give it no others.
 */
function yjsSong(nodes: DocNode[]): (batch: DocOp[]) => void {
  const doc = new Y.Doc()
  const song = doc.getMap<Y.Map<unknown>>('nodes')
  const create = ({ id, type, parent, props }: Omit<DocNode, 'order'>): void => {
    const members = Object.entries({ type, parent, ...props })
    song.set(id, new Y.Map(members))
  }
  const apply = (op: DocOp): void => {
    if (op.op === 'create') create(op)
    else if (op.op === 'set') {
      for (const [key, value] of Object.entries(op.props)) song.get(op.id)!.set(key, value)
    }
  }
  doc.transact(() => nodes.forEach(create))
  // One transaction for each batch, in step with the one checksum for each batch on the other
  // side.
  return (batch) => doc.transact(() => batch.forEach(apply))
}

/**
 * Roughly the least that any solution does: copy the changed properties and write the operation as
 * text.
 */
function bareMap(nodes: DocNode[]): (batch: DocOp[]) => void {
  const song = new Map(nodes.map((node) => [node.id, node.props]))
  return (batch) => {
    for (const op of batch) {
      // For a created node `get` gives undefined, which spreads to nothing, so the same line
      // serves both creates and sets.
      if ('props' in op) song.set(op.id, { ...song.get(op.id), ...op.props })
      JSON.stringify(op)
    }
  }
}

function operations(): void {
  const random = seededRandom(1)
  const small = randomSong(random, 10_000).toSnapshot()
  // Each round applies two lists of edits to this song, with 10,000 new notes in each. Over four
  // rounds that is 80,000, so it starts at 220,000 nodes and ends at about 300,000.
  const large = randomSong(random, 300_000 - (2 * ROUNDS * OPS) / 10)
  const onSmall = { ours: new Rate(), bare: new Rate(), yjs: new Rate() }
  const onLarge = { ours: new Rate(), bare: new Rate() }
  const onPart = new Rate()
  for (let round = 0; round < ROUNDS; round++) {
    // Each round again, since documents grow.
    const doc = Doc.fromSnapshot(small)
    // The first checksum of a fresh document is read here, so that its cost doesn't fall on the
    // first batch.
    doc.checksum()
    const few = edits(random, doc, round)
    // Yjs and the bare Map copy their nodes from `doc`, so they have to run before `applyTo`
    // changes it. Afterwards the copies would already hold the new notes.
    onSmall.yjs.measure(few, yjsSong(doc.all()))
    onSmall.bare.measure(few, bareMap(doc.all()))
    onSmall.ours.measure(few, applyTo(doc))
    const many = edits(random, large, round)
    onLarge.bare.measure(many, bareMap(large.all()))
    onLarge.ours.measure(many, applyTo(large))
    // `ROUNDS + round` numbers these lists 4 to 7, so their ids can't meet those of the lists 0 to
    // 3, which went into the same song. The edits stay among its first 10,000 nodes.
    onPart.measure(edits(random, large, ROUNDS + round, small.nodes.length), applyTo(large))
  }
  const { ours, bare, yjs } = onSmall
  report('10,000 nodes', ours.best / yjs.best, 'times Yjs', {
    atLeast: 1.5,
    beside: `${ours.text()}; Yjs: ${yjs.text()}; a bare Map: ${bare.text()}`,
  })
  // Compares the best rounds: 160,000 a second against 200,000 is 80 %.
  const share = (rate: Rate, of: Rate): number => (100 * rate.best) / of.best
  report('300,000 nodes, edits on 10,000 of them', share(onPart, ours), '% of that', {
    atLeast: 80,
  })
  // All over the song, what is slow is the computer's memory: the bare Map shows it.
  report('300,000 nodes, edits all over', share(onLarge.ours, ours), '% of that', {
    atLeast: 80,
    beside: `a bare Map keeps ${amount(share(onLarge.bare, bare), '%')}`,
  })
}

/** What musicians mostly do: they turn knobs, of devices with 20 to 100 parameters. */
function knobs(): void {
  const random = seededRandom(4)
  const song = randomSong(random, 10_000)
  // Adds five devices to each MIDI track and notes how many parameters each has, so that `anyKnob`
  // can pick an index below that number.
  const devices = song
    .all()
    .filter((node) => node.type === 'track' && node.props['kind'] === 'midi')
    .flatMap((track) =>
      [20, 40, 60, 80, 100].map((params) => {
        const id = `${track.id}-${params}`
        const props = deviceProps(random, params)
        applyTo(song)([{ op: 'create', id, type: 'device', parent: track.id, order: 'b00', props }])
        return { id, params }
      }),
    )
  // Taken after the devices were added. Every round of every comparison starts from this same
  // song.
  const snapshot = song.toSnapshot()
  const turn = (id: string, knob: number): SetOp => ({
    op: 'set',
    id,
    props: { [`p:${knob}`]: random() },
  })
  const anyKnob = (among: number): SetOp => {
    const { id, params } = devices[random.int(among)]!
    return turn(id, random.int(params))
  }
  // Like the rounds above, but each one starts from the snapshot again. The operations are made
  // before either side runs, and Yjs copies the nodes before `applyTo` changes them.
  const compare = (
    name: string,
    ops: (doc: Doc, round: number) => DocOp[],
    size: number,
    atLeast?: number,
  ): void => {
    const ours = new Rate(size)
    const yjs = new Rate(size)
    for (let round = 0; round < ROUNDS; round++) {
      const doc = Doc.fromSnapshot(snapshot)
      doc.checksum()
      const all = ops(doc, round)
      yjs.measure(all, yjsSong(doc.all()))
      ours.measure(all, applyTo(doc))
    }
    report(name, ours.best / yjs.best, 'times Yjs', {
      atLeast,
      beside: `${ours.text()}; Yjs: ${yjs.text()}`,
    })
  }
  // A device is hashed once for each batch that changes it, so their number matters.
  for (const among of [20, devices.length]) {
    // The replaced edits have indexes divisible by 4, which are even, while the creates sit at 9,
    // 19 and so on, which are odd. So all new notes stay, and only property sets become turns of a
    // knob.
    compare(
      `a quarter of the edits on ${among} devices`,
      (doc, round) => edits(random, doc, round).map((op, i) => (i % 4 === 0 ? anyKnob(among) : op)),
      BATCH,
      1.4,
    )
  }
  // Each step of a drag is a batch of its own, with a checksum.
  const dragged = devices.find(({ params }) => params === 60)!
  // A batch size of 1 makes 100,000 batches, each with its own checksum and, for Yjs, its own
  // transaction.
  compare('one dragged knob', () => Array.from({ length: OPS }, () => turn(dragged.id, 30)), 1)
}

/**
 * The first quarter as many calls warm up the code and their times are thrown away. The counter
 * then starts again at 0, so `run` must bear seeing the same numbers twice. The factor turns
 * milliseconds into microseconds.
 */
function microseconds(times: number, run: (i: number) => void): number {
  durations(times / 4, run)
  return 1000 * median(durations(times, run))
}

function largeNodes(): void {
  const random = seededRandom(2)
  const doc = Doc.empty()
  const create = (id: string, type: CreateOp['type'], parent: string, props: CreateOp['props']) =>
    applyTo(doc)([{ op: 'create', id, type, parent, order: 'a0', props }])
  create('track', 'track', 'song', { kind: 'midi' })
  create('device', 'device', 'track', deviceProps(random, 500))
  const { props } = doc.get('device')!
  // Goes through the parameters in turn, so 2000 calls reach each of the 500 four times.
  const knob = microseconds(2000, (i) => {
    applyTo(doc)([{ op: 'set', id: 'device', props: { [`p:${i % 500}`]: random() } }])
  })
  const written = microseconds(2000, () => JSON.stringify(props))
  report('a knob of a device with 500 parameters', knob, 'µs', {
    atMost: 200,
    beside: `JSON.stringify: ${amount(written, 'µs')}`,
  })

  const target = 'mixer:volume'
  const lane = laneId('track', target)
  // One point for each whole number from 0 to 249,989. The splices happen at times below 2000,
  // near the start, so nearly the whole list lies behind each of them.
  const points = Array.from({ length: 249_990 }, (_, i) => [i, random()])
  create(lane, 'lane', 'track', { target, kind: 'float', points })
  const splice = microseconds(2000, (i) => {
    // In turn a second point at the same time and none.
    const drawn = Array.from({ length: i % 2 ? 0 : 2 }, () => [i, random()])
    applyTo(doc)([{ op: 'splice', id: lane, from: i, to: i, points: drawn }])
  })
  const copied = microseconds(100, () => points.slice())
  report('a splice into 250,000 points', splice, 'µs', {
    beside: `copying the list: ${amount(copied, 'µs')}`,
  })
}

function snapshots(): void {
  const song = randomSong(seededRandom(3), 300_000)
  const text = JSON.stringify(song.snapshotView())
  // Measured with `text` already in memory, so the text is on both sides of the difference below
  // and cancels out.
  const before = collectGarbage()
  let start = performance.now()
  const snapshot = JSON.parse(text)
  const parsed = performance.now() - start
  start = performance.now()
  const doc = Doc.fromSnapshot(snapshot)
  doc.checksum()
  const loaded = performance.now() - start
  // What the parsed snapshot itself takes doesn't count.
  snapshot.nodes = null
  // The document must still be in use after this, or V8 may collect it and the difference says
  // nothing. The clone at the end keeps it reachable.
  const megabytes = (collectGarbage() - before) / 1e6
  report('a snapshot of 300,000 nodes loaded', loaded, 'ms', {
    atMost: 1000,
    beside: `JSON.parse: ${amount(parsed)}`,
  })
  report('its memory', megabytes, 'MB')
  report(
    'a clone of it',
    timed(() => doc.clone()),
    'ms',
  )
}

operations()
knobs()
largeNodes()
snapshots()
