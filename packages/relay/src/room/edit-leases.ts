// An edit takes a short lease on what it changes: an edit that lands on the same property within that
// time is dropped, and its author is told who holds it. Built on one monotonic reading per batch.
import {
  type DocNode,
  type DocOp,
  type DroppedOp,
  MOVE_KEY,
  type SetOp,
  chainPlaceOf,
  claimedKeys,
  isClipSetting,
} from '@vantoro/core'
import { type Gesture, PLACE_KEYS, movesClip } from './gesture.ts'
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
  /** Of what a clip plays: what was there before. */
  former?: Set<string>
  /** Of a clip's notes: the latest lease of anybody else, who may have written there just before. */
  others?: Omit<EditLease, 'others'> | undefined
}

export type Editor = Pick<RoomPeer, 'clientId' | 'info' | 'roundTripMs'>

/** Who keeps a peer from this operation of a batch, as a part of its gesture. */
export type GestureHolder = (op: DocOp) => string | null

const LEASE_SWEEP_MS = 1000
/** Stands for all of `PLACE_KEYS`. */
export const PLACE = '@place'
export const POINTS = 'points'
/** Of a clip: its notes, or that it is deleted. */
export const CONTENTS = '@contents'
/** Of a clip: what holds for all of it, and its envelopes. */
export const SETTINGS = '@settings'
/**
 * Nobody holds a clip or drawn automation for long, as they do a knob. So it only clashes with an edit that
 * crossed it on the way; whoever edits it later has seen it.
 */
const CROSSING_MS = 350
/** For a distant peer it is their round trip, and this until their Live shows an edit and theirs is sent. */
export const IN_LIVE_MS = 150
const CROSSING_KEYS: ReadonlySet<string> = new Set([PLACE, POINTS, CONTENTS])

const REFUSED = {
  move: 'moving this',
  splice: 'editing this automation',
  create: 'editing this',
  delete: 'editing this',
}

/** What an operation keeps others from in its node. */
function claimsOf(op: DocOp, { props }: DocNode, { arranges }: Gesture): string[] {
  // A Session clip has no place in time, and whoever drags it out of a slot that somebody fills keeps it.
  const gaveWay = arranges && props.view !== 'session'
  if (op.op === 'delete') return gaveWay ? [PLACE, CONTENTS] : [CONTENTS]
  if (movesClip(op)) return [PLACE]
  return claimedKeys(op).map((key) => (PLACE_KEYS.has(key) ? PLACE : key))
}

/** The clip that the operation changes as a whole. */
function clipOfSetting(op: DocOp, { id, type, parent }: DocNode): string | null {
  if (type === 'envelope') return parent
  const isSetting = op.op === 'set' && Object.keys(op.props).some(isClipSetting)
  return type === 'clip' && isSetting ? id : null
}

export class EditLeases {
  private readonly leaseMs: number
  private readonly leases = new Map<string, Map<string, EditLease>>()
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
   * What the others' leases leave of the batch's operation `i`; what they refuse goes to `dropped`.
   * `gestureHolder` says who keeps the peer from the batch's gesture.
   */
  admit(
    peer: Editor,
    op: DocOp,
    i: number,
    now: number,
    dropped: DroppedOp[],
    gesture: Gesture,
    gestureHolder: GestureHolder,
  ): DocOp | null {
    const ofGesture = gestureHolder(op)
    if (op.op === 'set') {
      const isPart = (key: string): boolean =>
        PLACE_KEYS.has(key) || gesture.deletes(op.id) || (key === 'tempo' && gesture.includes(op))
      const holderOf = (key: string): string | null =>
        isPart(key) ? ofGesture : this.holderOf(peer, op, key, now)
      return admitSet(op, i, holderOf, dropped)
    }
    // A clip gives way to no other that somebody keeps from its slot.
    const replacement = gesture.replacementFor(op)
    const holder =
      ofGesture ??
      (op.op === 'move' ? this.holderOf(peer, op, MOVE_KEY, now) : null) ??
      (replacement ? this.holderOf(peer, replacement, 'scene', now) : null)
    if (holder === null) return op
    const reason = `${holder} is ${REFUSED[op.op]}`
    dropped.push({ i, code: 'busy', reason, ...(op.op === 'splice' && { keys: [POINTS] }), holder })
    return null
  }

  /** Who keeps the peer from this key of the operation's node. */
  holderOf(peer: Editor, op: DocOp, key: string, now: number): string | null {
    const lease = this.leaseOf(peer, op, key, now)
    if (!lease) return null
    const [from, to] = lease.range ?? [-Infinity, Infinity]
    return op.op === 'splice' && (op.to < from || op.from > to) ? null : lease.name
  }

  /** Whether the clip has just taken the place of others, which would be lost with it. */
  hasCovered(peer: Editor, op: DocOp, now: number): boolean {
    return this.leaseOf(peer, op, PLACE, now)?.covers === true
  }

  /** Whether somebody else has just renamed it: the peer's copies of it may have the name from before. */
  isRenamed(peer: Editor, node: { id: string }, now: number): boolean {
    return this.leaseOf(peer, node, 'name', now) !== null
  }

  /** What somebody has just changed or deleted in the clip, or with it, as it was. */
  formerContents(clip: string): Iterable<string> {
    return this.leases.get(clip)?.get(CONTENTS)?.former ?? []
  }

  /** What others have just changed or deleted in any clip. */
  changedByOthers({ clientId }: Editor): Set<string> {
    const contents = [...this.leases.values()].flatMap((keys) => keys.get(CONTENTS) ?? [])
    const theirs = contents.filter((lease) => lease.clientId !== clientId)
    return new Set(theirs.flatMap(({ former = [] }) => [...former]))
  }

  /** `op` is the operation as it took effect, on `node`. */
  takeLeases(peer: Editor, op: DocOp, node: DocNode, now: number, gesture: Gesture): void {
    if (this.leaseMs <= 0) return
    const { id } = node
    const lease = { clientId: peer.clientId, name: peer.info.name, until: now + this.leaseMs }
    if (node.type === 'note') this.holdNotes(node, { ...lease, crossedAt: now }, gesture)
    const clip = clipOfSetting(op, node)
    if (clip !== null) this.keysOf(clip).set(SETTINGS, { ...lease, crossedAt: now })
    if (op.op === 'delete' || op.op === 'create') this.leases.delete(id)
    const crossing = {
      ...lease,
      // Whoever says anything of a deleted clip hasn't seen that it is gone.
      ...(op.op !== 'delete' && { crossedAt: now }),
      ...(op.op === 'splice' && { range: [op.from, op.to] as const }),
      covers: gesture.cutsFor(id),
      former: new Set(gesture.former.get(id)),
    }
    const changed = claimsOf(op, node, gesture)
    const claimed = changed.filter((key) => !goesWithContents(op, key))
    // Each number may be another chain's now, which nobody holds.
    if (claimed.length < changed.length) this.freeChains(id)
    for (const key of claimed) this.keysOf(id).set(key, CROSSING_KEYS.has(key) ? crossing : lease)
    if (now - this.leasesSweptAt >= LEASE_SWEEP_MS) this.sweepLeases(now)
  }

  private holdNotes({ id, parent }: DocNode, lease: EditLease, gesture: Gesture): void {
    const keys = this.keysOf(parent!)
    const { others, ...last } = keys.get(CONTENTS) ?? lease
    const former = last.former ?? new Set()
    for (const before of gesture.former.get(id) ?? []) former.add(before)
    const isOwn = last.clientId === lease.clientId
    keys.set(CONTENTS, { ...lease, former, others: isOwn ? others : last })
  }

  private freeChains(id: string): void {
    const keys = this.leases.get(id)
    for (const key of keys?.keys() ?? []) if (chainPlaceOf(key) !== undefined) keys?.delete(key)
  }

  private keysOf(id: string): Map<string, EditLease> {
    const keys = this.leases.get(id) ?? new Map<string, EditLease>()
    this.leases.set(id, keys)
    return keys
  }

  private leaseOf(peer: Editor, op: { id: string }, key: string, now: number): EditLease | null {
    const last = this.leases.get(op.id)?.get(key)
    const lease = last?.clientId === peer.clientId ? last.others : last
    if (!lease || lease.until <= now) return null
    const crossingMs = Math.max(CROSSING_MS, peer.roundTripMs + IN_LIVE_MS)
    return lease.crossedAt !== undefined && lease.crossedAt + crossingMs <= now ? null : lease
  }

  sweepLeases(now: number): void {
    this.leasesSweptAt = now
    this.dropLeases((lease) => lease.until <= now)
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
  const holders = new Map<string, string>()
  for (const key of Object.keys(op.props)) {
    const name = goesWithContents(op, key) ? null : holderOf(key)
    if (name !== null) holders.set(key, name)
  }
  const holder = [...holders.values()].at(-1)
  if (holder === undefined) return op
  const refused = new Set(holders.has('preset') ? Object.keys(op.props) : holders.keys())
  const reason = `${holder} is editing this`
  dropped.push({ i, code: 'busy', reason, keys: [...refused], holder })
  const kept = Object.entries(op.props).filter(([key]) => !refused.has(key))
  return kept.length > 0 ? { op: 'set', id: op.id, props: Object.fromEntries(kept) } : null
}
