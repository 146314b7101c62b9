// The path of a batch: rejected, recognised as a duplicate, or applied to the relay's document; then
// numbered, stored and broadcast. The order made here is the session's order.
import {
  type AckMessage,
  type BatchRecord,
  type Doc,
  type DocChange,
  type DocOp,
  type DroppedOp,
  type RejectCode,
  type RejectMessage,
  atOnce,
  dropOldest,
  lacksMidiTrack,
  lastOne,
  pointsOf,
  tracksKeepingKind,
} from '@vantoro/core'
import { errorText } from '../logger.ts'
import { BatchSaver } from './batch-saver.ts'
import { BatchWindow } from './batch-window.ts'
import { inOwnName, isOneTooMany } from './conflict-rules.ts'
import { documentSize, growthBy, growthOf, opsSize } from './document-size.ts'
import type { EditLeases } from './edit-leases.ts'
import { Gesture } from './gesture.ts'
import { loadDocument } from './load-document.ts'
import { RefusedGestures, nobody } from './refused-gestures.ts'
import type { RoomContext } from './room-context.ts'
import { type RoomPeer, encode } from './room-peer.ts'
import type { RoomPeers } from './room-peers.ts'
import { staleMerge } from './stale-merge.ts'

export interface BatchKind {
  /** Keeps the document in sync with Live: no person's edit. */
  sync?: boolean
  /** The number of the batch at which a merge of offline work was computed. */
  merge?: number | undefined
}

interface Batch {
  peer: RoomPeer
  b: string
  ops: readonly DocOp[]
  /** About what they take in memory. */
  bytes: number
  takesLong: boolean
  kind: BatchKind
}

/** The result of applying a batch. */
interface Effect {
  /** With the batch applied: a copy if that took long, or may not be saved. */
  doc: Doc
  /** In bytes. */
  growth: number
  ops: DocOp[]
  dropped: DroppedOp[]
  nodes: Set<string>
  /** The document's checksum afterwards. */
  sum: string
}

// No property of a Set has these names, and code that reads one where it was never set would find
// what every object inherits.
const RESERVED_KEYS = new Set(Object.getOwnPropertyNames(Object.prototype))

/** From here on a batch may take longer than others should wait. A delete may look at every track. */
const MANY_OPS = 100
const DELETE_COUNTS = 10
/** In a session with 200,000 scenes a single operation may take this long. The next SLOW_BATCHES are then done in pieces. */
const SLOW_MS = 50
const SLOW_BATCHES = 100

const NO_ROOM = 'The session has as much in it as its server can hold.'
const TOO_MUCH_WAITS = 'The session server is still busy with earlier changes.'

/** Bytes of the latest batches that stay when memory is short: without them, merges are refused while anybody edits. */
const LAST_MOMENTS = 64 * 1024

/** Live keeps a point of its own there. */
const BEFORE_SONG = -63_000_000

// A few large batches at a time: the whole log may not fit into memory.
const READ_AT_ONCE = 10

export class Sequencer {
  doc: Doc
  /** About the bytes that it takes. */
  size: number
  /** The number of the last committed batch. */
  seq: number
  /** Set when applying failed: this document can't be trusted any more. */
  broken = false
  /** The batches that broke this room or one before it. */
  readonly refused = new Set<string>()
  /** Called with the bytes of each batch. */
  onCommit: (bytes: number) => void = () => {}
  private readonly context: RoomContext
  private readonly peers: RoomPeers
  private readonly leases: EditLeases
  private readonly gestures: RefusedGestures
  private readonly saver: BatchSaver
  private readonly window: BatchWindow
  /** How many of the next batches are done in pieces, because a small one took longer than SLOW_MS. */
  private slow = 0
  /** The bytes of the batches that wait for their turn. */
  private waiting = 0
  /** The latest batch ids with their numbers, earliest first. */
  private readonly recentIds = new Map<string, number>()

  constructor(context: RoomContext, doc: Doc, seq: number, peers: RoomPeers, leases: EditLeases) {
    this.context = context
    this.doc = doc
    this.size = documentSize(doc)
    this.seq = seq
    this.peers = peers
    this.leases = leases
    this.gestures = new RefusedGestures(leases)
    this.saver = new BatchSaver(context)
    this.window = new BatchWindow(context.opts.memoryBatches, context.opts.memoryBytes)
  }

  get memory(): number {
    return this.size + this.window.bytes + this.waiting
  }

  /** Whoever comes back is caught up from the disk, or by the whole document. */
  forgetBatches(): void {
    this.window.shrinkTo(LAST_MOMENTS)
  }

  /** What takes long is done in pieces: whoever joins meanwhile gets the session as it was before. */
  submit(peer: RoomPeer, b: string, ops: readonly DocOp[], kind: BatchKind): void {
    const { clock, mayGrow, work } = this.context.opts
    const bytes = opsSize(ops)
    const before = this.size + this.waiting
    if (this.waiting > 0 && !mayGrow(before, before + bytes)) {
      const answer = { t: 'reject', b, code: 'rate_limited', message: TOO_MUCH_WAITS } as const
      return peer.send(encode(answer))
    }
    const takesLong = this.slow > 0 || hasManySteps(ops)
    if (this.slow > 0) this.slow--
    const steps = this.process({ peer, b, ops, bytes, takesLong, kind })
    if (takesLong || work.isBusy(this)) {
      this.waiting += bytes
      return work.run(this, this.inTurn(bytes, steps))
    }
    const start = clock.monotonic()
    atOnce(steps)
    if (clock.monotonic() - start > SLOW_MS) this.slow = SLOW_BATCHES
  }

  private *inTurn(bytes: number, steps: Generator<void, void>): Generator<void, void> {
    this.waiting -= bytes
    yield* steps
  }

  private *process(batch: Batch): Generator<void, void> {
    if (this.broken) return
    const { peer, b } = batch
    try {
      const answer =
        (yield* this.refusal(batch)) ?? this.conclude(batch, yield* this.applyBatch(batch))
      if (answer) peer.send(encode(answer))
    } catch (error) {
      this.breakRoom(error, b)
    }
  }

  /** What only the sender is answered: whatever changed the session reaches everybody. */
  private conclude({ peer, b, ops }: Batch, effect: Effect): AckMessage | RejectMessage | null {
    const { metrics } = this.context
    const { dropped } = effect
    metrics.inc('kestrin_ops_total', ops.length)
    metrics.inc('kestrin_ops_dropped_total', dropped.length)
    if (effect.ops.length > 0) return this.commit(peer, b, effect)
    this.remember(b, this.seq)
    return { t: 'ack', b, seq: this.seq, ...(dropped.length > 0 && { dropped }) }
  }

  /** Every batch after `lastSeq`, or null when a snapshot serves the peer better. */
  catchupAfter(lastSeq: number): BatchRecord[] | null {
    if (lastSeq < 0 || lastSeq > this.seq) return null
    if (lastSeq === this.seq) return []
    const { maxCatchupOps } = this.context.opts
    const batches = this.window.reachesBackTo(lastSeq)
      ? this.window.after(lastSeq)
      : this.storedAfter(lastSeq)
    if (batches?.length !== this.seq - lastSeq) return null
    return countOps(batches) > maxCatchupOps ? null : batches
  }

  private *refusal({
    peer,
    b,
    ops,
    bytes,
    kind: { merge },
  }: Batch): Generator<void, AckMessage | RejectMessage | null> {
    const { id, log, metrics, store } = this.context
    const client = peer.clientId
    const reject = (code: RejectCode, message: string): RejectMessage => ({
      t: 'reject',
      b,
      code,
      message,
    })
    if (peer.role !== 'editor') return reject('read_only', 'This session link is view-only')
    if (this.refused.has(b)) {
      return reject('bad_request', 'This change could not be applied and was dropped')
    }
    const key = reservedKey(ops)
    if (key !== undefined) {
      log.warn('a batch named a property every object has: refused', { client, key })
      metrics.inc('kestrin_messages_rejected_total')
      return reject('bad_request', `'${key}' isn't a property of anything in a Set`)
    }
    const seq = this.recentIds.get(b) ?? store.findBatch(id, b)
    if (seq !== null) return { t: 'ack', b, seq, duplicate: true }
    const mayGrowBy = (more: number) => this.context.opts.mayGrow(this.size, this.size + more)
    // Most of an edit replaces what is there. That is only looked at where the whole of it has no room.
    if (!mayGrowBy(bytes) && !mayGrowBy(growthOf(ops, this.doc)))
      return reject('too_large', NO_ROOM)
    const later = this.saver.refusal(peer, b, bytes)
    if (later) return later
    if (merge === undefined) return null
    const why = yield* staleMerge(this.doc, this.seq, this.window, client, ops, merge)
    if (why === null) {
      metrics.inc('kestrin_merges_total')
      return null
    }
    metrics.inc('kestrin_merges_stale_total')
    log.debug('merge batch is stale', { client, base: merge, why })
    return reject('stale_base', why)
  }

  private *applyBatch({ peer, ops, takesLong, kind }: Batch): Generator<void, Effect> {
    const doc = takesLong || this.saver.isFailing ? this.doc.clone() : this.doc
    let growth = 0
    const effective: DocOp[] = []
    const dropped: DroppedOp[] = []
    const nodes = new Set<string>()
    const isMerge = kind.merge !== undefined
    const now = this.context.opts.clock.monotonic()
    const gesture = new Gesture(ops, doc)
    const gestureHolder = isMerge ? nobody : this.gestures.holderOf(peer, gesture, now)
    const keepingKind = tracksKeepingKind(doc, ops)
    for (const [i, op] of ops.entries()) {
      // A small one changes the document itself, of which nobody may get half a batch.
      if (takesLong) yield
      const admitted = isMerge
        ? op
        : this.leases.admit(peer, op, i, now, dropped, gesture, gestureHolder)
      if (!admitted) continue
      const last = lastOne(doc, ops, i)
      if (last) {
        dropped.push({ i, code: 'last', reason: last })
        continue
      }
      if (op.op === 'delete' && keepingKind.has(doc.get(op.id)?.parent ?? '')) {
        const reason = 'its track keeps its kind, as somebody else has put a clip there'
        dropped.push({ i, code: 'kind_mismatch', reason })
        continue
      }
      if (!isMerge && lacksMidiTrack(doc, op, ops, keepingKind)) {
        const reason = 'only MIDI tracks take instruments and MIDI effects'
        dropped.push({ i, code: 'kind_mismatch', reason })
        continue
      }
      if (!isMerge && isDrawnAnew(doc, ops, i)) {
        dropped.push({ i, code: 'last', reason: 'somebody else has drawn there' })
        continue
      }
      if (isOneTooMany(doc, op)) {
        dropped.push({ i, code: 'limit', reason: 'there are more conflicts than anybody decides' })
        continue
      }
      const before = doc.get(op.id)
      const result = doc.apply(inOwnName(admitted, before, peer))
      if (result.status === 'dropped') {
        dropped.push({ i, code: result.code, reason: result.reason })
      } else if (result.status === 'applied') {
        effective.push(result.op)
        for (const change of result.changes) {
          nodes.add(changedNode(change))
          growth += growthBy(change)
        }
        const node = before ?? doc.get(op.id)
        if (node && !isMerge && !kind.sync)
          this.leases.takeLeases(peer, result.op, node, now, gesture)
      }
    }
    // Here, where a fault breaks the room: the document has changed already.
    return { doc, growth, ops: effective, dropped, nodes, sum: doc.checksum() }
  }

  private commit(peer: RoomPeer, b: string, effect: Effect): RejectMessage | null {
    const { ops, dropped, nodes, sum } = effect
    const { id, log, metrics, opts, store } = this.context
    const { name, color, kind } = peer.info
    const record: BatchRecord = {
      seq: this.seq + 1,
      from: peer.clientId,
      b,
      ops,
      actor: { name, color, kind, ...(peer.peerId !== null && { peer: peer.peerId }) },
      at: opts.clock.now(),
      sum,
    }
    // Before the broadcast: a crash here must lose the batch for everybody or for nobody.
    const notSaved = this.saver.save(peer, record)
    if (notSaved) {
      if (effect.doc === this.doc) this.doc = loadDocument(id, store, log).doc
      return notSaved
    }
    this.doc = effect.doc
    this.size += effect.growth
    this.seq = record.seq
    this.remember(b, record.seq)
    const text = encode({ t: 'batch', ...record, ...(dropped.length > 0 && { dropped }) })
    this.window.add(record, opsSize(ops), nodes)
    metrics.inc('kestrin_batches_total')
    this.peers.sendToAll(text)
    this.onCommit(text.length)
    return null
  }

  private remember(b: string, seq: number): void {
    this.recentIds.set(b, seq)
    dropOldest(this.recentIds, this.context.opts.maxRecentIds)
  }

  /** The session's next owner is a room loaded again, to which the peers reconnect. */
  private breakRoom(error: unknown, b: string): void {
    const { log, metrics } = this.context
    this.broken = true
    this.refused.add(b)
    const fields = { batch: b, error: errorText(error) }
    log.error('applying a batch failed; reloading the session from storage', fields)
    metrics.inc('kestrin_rooms_broken_total')
    for (const peer of this.peers.all()) peer.close(1011, 'session reloading')
  }

  private storedAfter(lastSeq: number): BatchRecord[] | null {
    const { id, opts, store } = this.context
    const first = store.firstBatchSeq(id)
    if (first === null || first > lastSeq + 1) return null
    const batches: BatchRecord[] = []
    let bytes = 0
    let ops = 0
    for (;;) {
      const more = store.logAfter(id, batches.at(-1)?.seq ?? lastSeq, READ_AT_ONCE)
      for (const { batch, size } of more) {
        batches.push(batch)
        bytes += size
        ops += batch.ops.length
      }
      if (bytes > opts.readBackBytes || ops > opts.maxCatchupOps) return null
      if (more.length < READ_AT_ONCE) return batches
    }
  }
}

const hasManySteps = (ops: readonly DocOp[]): boolean =>
  ops.length + DELETE_COUNTS * ops.filter(({ op }) => op === 'delete').length > MANY_OPS

const countOps = (batches: readonly BatchRecord[]): number =>
  batches.reduce((count, batch) => count + batch.ops.length, 0)

/** Whoever clears automation takes out the points that they see, and then the lane. */
function isDrawnAnew(doc: Doc, ops: readonly DocOp[], at: number): boolean {
  const [clear, { op, id }] = [ops[at - 1], ops[at]!]
  if (op !== 'delete' || clear?.op !== 'splice' || clear.id !== id) return false
  const lane = doc.get(id)
  return lane !== undefined && pointsOf(lane).some(([beat]) => beat! > BEFORE_SONG)
}

const changedNode = (change: DocChange): string =>
  change.kind === 'create' || change.kind === 'delete' ? change.node.id : change.id

function reservedKey(ops: readonly DocOp[]): string | undefined {
  for (const op of ops) {
    if (op.op !== 'create' && op.op !== 'set') continue
    for (const key of Object.keys(op.props)) if (RESERVED_KEYS.has(key)) return key
  }
  return undefined
}
