// An edit takes a short lease on what it changes: an edit that lands on the same property within that
// time is dropped, and its author is told who holds it. Built on one monotonic reading per batch.
import {
  type CreateOp,
  type Doc,
  type DocNode,
  type DocOp,
  type DroppedOp,
  MOVE_KEY,
  type Props,
  type SetOp,
  chainPlaceOf,
  claimedKeys,
  isFileRef,
} from '@vantoro/core'
import type { RoomPeer } from './room-peer.ts'

export interface EditLease {
  clientId: string
  name: string
  until: number
  /** It only clashes with edits that crossed it, which came at this time. */
  crossedAt?: number
  /** Of automation: the edited beats. */
  range?: readonly [from: number, to: number]
  /** Of a clip's place: others gave way to it. */
  covers?: boolean
  /** Of a clip's notes: what was there before. */
  former?: Set<string>
}

type Editor = Pick<RoomPeer, 'clientId' | 'info' | 'roundTripMs'>

/** Who keeps a peer from this operation of a batch, as a part of its gesture. */
export type GestureHolder = (op: DocOp) => string | null

export const nobody: GestureHolder = () => null

const LEASE_SWEEP_MS = 1000
/**
 * Where something lies in time, and what it plays there, is one thing: half of a trim would play the clip at
 * the wrong beat, and a loop set by two people could end before it starts.
 */
const PLACE_KEYS: ReadonlySet<string> = new Set([
  'start',
  'length',
  'time',
  'startMarker',
  'endMarker',
  'loopStart',
  'loopEnd',
  'warps',
])
const PLACE = '@place'
const POINTS = 'points'
/** Of a clip: its notes, or that it is deleted. */
const CONTENTS = '@contents'
/**
 * Nobody holds a clip or drawn automation for long, as they do a knob. So it only clashes with an edit that
 * crossed it on the way; whoever edits it later has seen it.
 */
const CROSSING_MS = 350
/** For a distant peer it is their round trip, and this until their Live shows an edit and theirs is sent. */
const IN_LIVE_MS = 150
const CROSSING_KEYS: ReadonlySet<string> = new Set([PLACE, POINTS, CONTENTS])
/** Automation that moves with clips is sent a moment after them, and so is the rest of what is too much for one batch. */
const GESTURE_MS = 250

const leaseKeyOf = (key: string): string => (PLACE_KEYS.has(key) ? PLACE : key)

/** Everything else that is moved has a place in an order. */
const movesClip = (op: DocOp): boolean => op.op === 'move' && op.order == null

const changesPlace = (op: DocOp): boolean =>
  op.op === 'splice' ||
  movesClip(op) ||
  (op.op === 'set' && Object.keys(op.props).some((key) => PLACE_KEYS.has(key)))

const isNewClip = (op: DocOp): op is CreateOp => op.op === 'create' && op.type === 'clip'

export interface Gesture {
  /** Whether what the batch deletes gives way to other clips, as when time is deleted or clips are consolidated. */
  arranges: boolean
  /** The clips that lose something to it. */
  cut: ReadonlySet<string>
  /** The notes that it changes or deletes, as they were. */
  notes: ReadonlyMap<string, string>
}

export const gestureOf = (ops: readonly DocOp[], doc: Doc): Gesture => ({
  notes: new Map(
    ops.flatMap(({ id }) => {
      const node = doc.get(id)
      return node?.type === 'note' ? [[id, noteText(node)]] : []
    }),
  ),
  arranges: ops.some((op) => isNewClip(op) || (op.op !== 'splice' && changesPlace(op))),
  cut: new Set(
    ops.flatMap((op) =>
      op.op === 'delete' || (op.op === 'set' && Object.hasOwn(op.props, 'length')) ? op.id : [],
    ),
  ),
})

const cutsOthers = (cut: ReadonlySet<string>, id: string): boolean => cut.size > Number(cut.has(id))

/** Whether the batch shifts or replaces clips, as no recording does: what it makes is a copy of what was there. */
const onlyCopies = (ops: readonly DocOp[]): boolean =>
  ops.some(
    (op) =>
      op.op === 'delete' ||
      (op.op === 'set' && Object.hasOwn(op.props, 'start') && !Object.hasOwn(op.props, 'length')),
  )

/** Inserted and deleted time moves several clips, on any track. */
const movesTime = (ops: readonly DocOp[]): boolean =>
  ops.filter((op) => op.op === 'set' && Object.hasOwn(op.props, 'start')).length > 1

/** Where the clips and lanes lie, and where they go: none for what is gone. */
const tracksOf = (ops: readonly DocOp[], doc: Doc): Set<string> =>
  new Set(
    ops.flatMap((op) => [doc.get(op.id)?.parent ?? [], 'parent' in op ? op.parent : []].flat()),
  )

/**
 * The clip that somebody draws while Live still reports an edit elsewhere. Several new clips are one gesture, and so is
 * a take that is dragged: it is made anew on its track.
 */
function clipDrawnApart(ops: readonly DocOp[], doc: Doc): string | undefined {
  const [clip, ...more] = ops.filter(isNewClip)
  if (clip?.props.kind !== 'midi' || more.length > 0) return undefined
  const inside = ops.filter((op) => op.op === 'create' && op.parent === clip.id) as CreateOp[]
  const others = ops.filter((op) => op !== clip && !inside.includes(op as CreateOp))
  const notes = contentsOf(clip.props, inside)
  const isPieceOf = ({ id, props }: DocNode): boolean => {
    const there = contentsOf(props, doc.children(id, 'note'))
    return notes.every((one) => there.includes(one))
  }
  const touched = others.map(({ id }) => doc.get(id))
  const isPiece = touched.some((node) => !node || isPieceOf(node))
  return isPiece || tracksOf(others, doc).has(clip.parent) ? undefined : clip.id
}

interface Refusal {
  name: string
  until: number
  tracks: ReadonlySet<string>
  movesTime: boolean
}

const noteText = ({ props: { pitch, duration, velocity } }: { props: Props }): string =>
  JSON.stringify([pitch, duration, velocity])

/** What a clip plays: its file, or its notes, which a consolidated clip has at other beats. */
function contentsOf({ file }: Props, notes: readonly { props: Props }[]): string[] {
  if (isFileRef(file)) return [file.sha256]
  return notes.map(noteText)
}

/** What a split, duplicated or inserted stretch of the song consists of. */
const STRETCH: ReadonlySet<string> = new Set(['clip', 'note', 'envelope', 'lane', 'locator'])

/**
 * Whether the batch writes notes that the session hasn't got yet. A copied clip's are there already, or were until
 * just now: `formerly` gives those of a clip.
 */
function bringsNew(
  ops: readonly DocOp[],
  doc: Doc,
  formerly: (clip: string) => Iterable<string>,
): boolean {
  const created = ops.filter((op) => op.op === 'create')
  const ids = new Set(created.map(({ id }) => id))
  const isCopied = ({ type, parent }: CreateOp): boolean =>
    STRETCH.has(type) && (type !== 'note' || ids.has(parent))
  if (!created.every(isCopied)) return true
  // Of something that may have left the track meanwhile.
  if (onlyCopies(ops)) return false
  const inside = Map.groupBy(created, ({ parent }) => parent)
  // Somebody may have dragged them to another track.
  const cut = ops.flatMap(({ id }) => doc.get(id) ?? []).filter(({ type }) => type === 'clip')
  return inside.entries().some(([track, added]) => {
    const clips = added.filter(({ type }) => type === 'clip')
    if (clips.length === 0) return false
    const there = [...doc.children(track, 'clip'), ...cut]
    const known = new Set(
      there.flatMap(({ id, props }) => [
        ...contentsOf(props, doc.children(id, 'note')),
        ...formerly(id),
      ]),
    )
    return clips.some(
      ({ id, props }) => !contentsOf(props, inside.get(id) ?? []).every((one) => known.has(one)),
    )
  })
}

/**
 * The clips of the batch whose sound exists nowhere else: takes, from their start to their end, and files that
 * have no name yet. A consolidated clip also begins without one.
 */
function newSounds(ops: readonly DocOp[], doc: Doc): Set<string> {
  const areCopies = onlyCopies(ops)
  const filled = new Set(ops.map((op) => op.op === 'create' && op.parent))
  const isNew = (op: DocOp): boolean => {
    if (isNewClip(op)) return !areCopies && !isFileRef(op.props.file) && !filled.has(op.id)
    const props = op.op === 'set' ? doc.get(op.id)?.props : undefined
    return props?.kind === 'audio' && !isFileRef(props.file)
  }
  return new Set(ops.filter(isNew).map(({ id }) => id))
}

/**
 * The operations that lose what others write into a clip meanwhile, as its copy lacks that, or that cut clips for
 * one which they have just deleted.
 */
function readersOfContents(
  ops: readonly DocOp[],
  { cut }: Gesture,
  doc: Doc,
): (op: DocOp) => boolean {
  const copies = ops.some(isNewClip)
  return (op) => {
    const isGone = !doc.has(op.id)
    if (op.op === 'delete') return copies || !isGone
    return (
      (isGone && cutsOthers(cut, op.id)) ||
      (copies && op.op === 'set' && Object.hasOwn(op.props, 'length'))
    )
  }
}

/** What an operation keeps others from in its node. */
function claimsOf(op: DocOp, arranges: boolean): string[] {
  if (op.op === 'delete') return arranges ? ['start', CONTENTS] : [CONTENTS]
  return movesClip(op) ? ['start'] : claimedKeys(op)
}

const REFUSED = {
  move: 'moving this',
  splice: 'editing this automation',
  create: 'editing this',
  delete: 'editing this',
}

export class EditLeases {
  private readonly leaseMs: number
  private readonly leases = new Map<string, Map<string, EditLease>>()
  /** By client id: who has just kept them from a gesture. */
  private readonly refusals = new Map<string, Refusal>()
  private leasesSweptAt = 0

  constructor(leaseMs: number) {
    this.leaseMs = leaseMs
  }

  get leaseCount(): number {
    let count = 0
    for (const keys of this.leases.values()) count += keys.size
    return count
  }

  /**
   * Who keeps the peer from what the batch does to clips and automation in time. That is one gesture, such as
   * inserted time: all of it is refused, or nothing. Only sound that exists nowhere else is taken in any case.
   */
  gestureHolder(
    peer: Editor,
    ops: readonly DocOp[],
    gesture: Gesture,
    now: number,
    doc: Doc,
  ): GestureHolder {
    if (this.leases.size === 0) return nobody
    // What is gone already may play on in another clip.
    const placed = ops.filter(
      (op) =>
        changesPlace(op) ||
        (op.op === 'delete' &&
          (gesture.arranges || !doc.has(op.id) || this.hasCovered(peer, op, now))),
    )
    const refusal = this.refusals.get(peer.clientId)
    const follows = (op: DocOp): boolean => {
      const tracks = tracksOf([op], doc)
      return tracks.size === 0 || !tracks.isDisjointFrom(refusal!.tracks)
    }
    const isSameGesture =
      refusal !== undefined &&
      refusal.until > now &&
      (placed.some((op) => refusal.movesTime || follows(op)) ||
        // Their Live may cut a refused clip before it goes, which leaves a new one on its track.
        ops.some((op) => isNewClip(op) && follows(op)))
    const readsContents = readersOfContents(ops, gesture, doc)
    let name = isSameGesture ? refusal.name : null
    for (const op of placed) {
      name ??= this.holderOf(peer, op, op.op === 'splice' ? POINTS : PLACE, now)
      if (readsContents(op)) name ??= this.holderOf(peer, op, CONTENTS, now)
    }
    const formerly = (clip: string): Iterable<string> =>
      this.leases.get(clip)?.get(CONTENTS)?.former ?? []
    if (name === null || bringsNew(ops, doc, formerly)) return nobody
    // Until the peer hears of it, what they do builds on what was refused.
    const until = now + Math.max(GESTURE_MS, peer.roundTripMs)
    const apart = isSameGesture ? undefined : clipDrawnApart(ops, doc)
    const isApart = (op: DocOp): boolean =>
      apart !== undefined && (op.id === apart || ('parent' in op && op.parent === apart))
    if (!isSameGesture) {
      const refused = ops.filter((op) => !isApart(op))
      const tracks = tracksOf(refused, doc)
      this.refusals.set(peer.clientId, { name, until, tracks, movesTime: movesTime(refused) })
    }
    const sounds = newSounds(ops, doc)
    return (op) => (sounds.has(op.id) || isApart(op) ? null : name)
  }

  /**
   * What the others' leases leave of the batch's operation `i`; what they refuse goes to `dropped`.
   * `gestureHolder` is the answer for the whole batch.
   */
  admit(
    peer: Editor,
    op: DocOp,
    i: number,
    now: number,
    dropped: DroppedOp[],
    gestureHolder: GestureHolder,
  ): DocOp | null {
    const ofGesture = gestureHolder(op)
    if (op.op === 'set') {
      const holderOf = (key: string): string | null =>
        PLACE_KEYS.has(key) ? ofGesture : this.holderOf(peer, op, key, now)
      return ofGesture !== null || this.leases.has(op.id) ? admitSet(op, i, holderOf, dropped) : op
    }
    const holder = ofGesture ?? (op.op === 'move' ? this.holderOf(peer, op, MOVE_KEY, now) : null)
    if (holder === null) return op
    const reason = `${holder} is ${REFUSED[op.op]}`
    dropped.push({ i, code: 'busy', reason, ...(op.op === 'splice' && { keys: [POINTS] }), holder })
    return null
  }

  /** `op` is the operation as it took effect, on `node`. */
  takeLeases(
    peer: Editor,
    op: DocOp,
    { id, type, parent }: DocNode,
    now: number,
    { arranges, cut, notes }: Gesture,
  ): void {
    if (this.leaseMs <= 0) return
    const lease = { clientId: peer.clientId, name: peer.info.name, until: now + this.leaseMs }
    if (type === 'note') {
      const keys = this.keysOf(parent!)
      const former = keys.get(CONTENTS)?.former ?? new Set()
      if (notes.has(id)) former.add(notes.get(id)!)
      keys.set(CONTENTS, { ...lease, crossedAt: now, former })
    }
    if (op.op === 'delete' || op.op === 'create') this.leases.delete(id)
    const changed = claimsOf(op, arranges)
    const claimed = changed.filter((key) => !goesWithContents(op, key))
    // Each number may be another chain's now, which nobody holds.
    if (claimed.length < changed.length) {
      const keys = this.leases.get(id)
      for (const key of keys?.keys() ?? []) if (chainPlaceOf(key) !== undefined) keys?.delete(key)
    }
    if (claimed.length === 0) return
    const crossing = {
      ...lease,
      // Whoever says anything of a deleted clip hasn't seen that it is gone.
      ...(op.op !== 'delete' && { crossedAt: now }),
      ...(op.op === 'splice' && { range: [op.from, op.to] as const }),
      covers: cutsOthers(cut, id),
    }
    const keys = this.keysOf(id)
    for (const key of claimed.map(leaseKeyOf))
      keys.set(key, CROSSING_KEYS.has(key) ? crossing : lease)
    if (now - this.leasesSweptAt >= LEASE_SWEEP_MS) this.sweepLeases(now)
  }

  private keysOf(id: string): Map<string, EditLease> {
    const keys = this.leases.get(id) ?? new Map<string, EditLease>()
    this.leases.set(id, keys)
    return keys
  }

  private holderOf(peer: Editor, op: DocOp, key: string, now: number): string | null {
    const lease = this.leaseOf(peer, op, key, now)
    if (!lease) return null
    const [from, to] = lease.range ?? [-Infinity, Infinity]
    return op.op === 'splice' && (op.to < from || op.from > to) ? null : lease.name
  }

  /** Whether the clip has just taken the place of others, which would be lost with it. */
  private hasCovered(peer: Editor, op: DocOp, now: number): boolean {
    return this.leaseOf(peer, op, PLACE, now)?.covers === true
  }

  private leaseOf(peer: Editor, op: DocOp, key: string, now: number): EditLease | null {
    const lease = this.leases.get(op.id)?.get(key)
    if (!lease || lease.clientId === peer.clientId || lease.until <= now) return null
    const crossingMs = Math.max(CROSSING_MS, peer.roundTripMs + IN_LIVE_MS)
    return lease.crossedAt !== undefined && lease.crossedAt + crossingMs <= now ? null : lease
  }

  sweepLeases(now: number): void {
    this.leasesSweptAt = now
    this.dropLeases((lease) => lease.until <= now)
    for (const [id, { until }] of this.refusals) if (until <= now) this.refusals.delete(id)
  }

  dropLeases(test: (lease: EditLease) => boolean): void {
    for (const [id, keys] of this.leases) {
      for (const [key, lease] of keys) if (test(lease)) keys.delete(key)
      if (keys.size === 0) this.leases.delete(id)
    }
  }
}

/**
 * New contents of a rack give its chains new numbers. What is said of the chains is refused or taken with
 * them, whole, and keeps nobody from editing a chain.
 */
const goesWithContents = (op: DocOp, key: string): boolean =>
  op.op === 'set' && Object.hasOwn(op.props, 'preset') && chainPlaceOf(key) !== undefined

function admitSet(
  op: SetOp,
  i: number,
  holderOf: (key: string) => string | null,
  dropped: DroppedOp[],
): SetOp | null {
  const blocked: string[] = []
  let holder = ''
  const kept = Object.entries(op.props).filter(([key]) => {
    const name = goesWithContents(op, key) ? null : holderOf(key)
    if (name === null) return true
    blocked.push(key)
    holder = name
    return false
  })
  if (blocked.length === 0) return op
  if (blocked.includes('preset')) {
    const keys = Object.keys(op.props)
    dropped.push({ i, code: 'busy', reason: `${holder} is editing this`, keys, holder })
    return null
  }
  dropped.push({ i, code: 'busy', reason: `${holder} is editing this`, keys: blocked, holder })
  return kept.length > 0 ? { op: 'set', id: op.id, props: Object.fromEntries(kept) } : null
}
