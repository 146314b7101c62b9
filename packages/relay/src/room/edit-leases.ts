// An edit takes a short lease on what it changes: an edit that lands on the same property within that
// time is dropped, and its author is told who holds it. Built on one monotonic reading per batch.
import {
  type DocOp,
  type DroppedOp,
  MOVE_KEY,
  type SetOp,
  chainPlaceOf,
  claimedKeys,
} from '@vantoro/core'
import type { RoomPeer } from './room-peer.ts'

export interface EditLease {
  clientId: string
  name: string
  until: number
  /** Of automation: the edited beats. */
  range?: readonly [from: number, to: number]
}

type Editor = Pick<RoomPeer, 'clientId' | 'info'>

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
/**
 * Nobody holds a clip or drawn automation for long, as they do a knob. So it only clashes with an edit that
 * crossed it on the way; whoever edits it later has seen it.
 */
const CROSSING_MS = 350

const leaseKeyOf = (key: string): string => (PLACE_KEYS.has(key) ? PLACE : key)

/** Inserted time moves clips, locators and automation together. */
const movesInTime = (op: DocOp): boolean =>
  op.op === 'splice' || (op.op === 'set' && ('start' in op.props || 'time' in op.props))

/** Creating and deleting is never refused, and so isn't what belongs to it. */
const isNeverRefused = (op: DocOp): boolean =>
  op.op === 'delete' || (op.op === 'create' && op.type === 'clip')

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

  /** Who keeps the peer from moving things in time as this batch does: all of them, or none. */
  moveHolder(peer: Editor, ops: readonly DocOp[], now: number): string | null {
    if (this.leases.size === 0 || ops.some(isNeverRefused)) return null
    for (const op of ops) {
      const holder = movesInTime(op)
        ? this.holderOf(peer, op, op.op === 'splice' ? POINTS : PLACE, now)
        : null
      if (holder !== null) return holder
    }
    return null
  }

  /**
   * What the others' leases leave of the batch's operation `i`; what they refuse goes to `dropped`.
   * `moveHolder` is the answer for the whole batch.
   */
  admit(
    peer: Editor,
    op: DocOp,
    i: number,
    now: number,
    dropped: DroppedOp[],
    moveHolder: string | null,
  ): DocOp | null {
    if (op.op === 'set') {
      const moves = movesInTime(op)
      const holderOf = (key: string): string | null =>
        moves && PLACE_KEYS.has(key) ? moveHolder : this.holderOf(peer, op, leaseKeyOf(key), now)
      return moveHolder !== null || this.leases.has(op.id) ? admitSet(op, i, holderOf, dropped) : op
    }
    if (op.op === 'move') {
      const holder = this.holderOf(peer, op, MOVE_KEY, now)
      if (holder === null) return op
      dropped.push({ i, code: 'busy', reason: `${holder} is moving this`, holder })
      return null
    }
    if (op.op === 'splice' && moveHolder !== null) {
      const reason = `${moveHolder} is editing this automation`
      dropped.push({ i, code: 'busy', reason, keys: [POINTS], holder: moveHolder })
      return null
    }
    return op
  }

  /** `op` is the operation as it took effect. */
  takeLeases(peer: Editor, op: DocOp, now: number): void {
    if (this.leaseMs <= 0) return
    if (op.op === 'delete') {
      this.leases.delete(op.id)
      return
    }
    const claimed = claimedKeys(op).filter((key) => !goesWithContents(op, key))
    if (claimed.length === 0) return
    const lease = { clientId: peer.clientId, name: peer.info.name, until: now + this.leaseMs }
    const short = {
      ...lease,
      until: now + Math.min(this.leaseMs, CROSSING_MS),
      ...(op.op === 'splice' && { range: [op.from, op.to] as const }),
    }
    let keys = this.leases.get(op.id)
    if (!keys) this.leases.set(op.id, (keys = new Map()))
    for (const key of claimed.map(leaseKeyOf))
      keys.set(key, key === PLACE || key === POINTS ? short : lease)
    if (now - this.leasesSweptAt >= LEASE_SWEEP_MS) this.sweepLeases(now)
  }

  private holderOf(peer: Editor, op: DocOp, key: string, now: number): string | null {
    const lease = this.leases.get(op.id)?.get(key)
    if (!lease || lease.clientId === peer.clientId || lease.until <= now) return null
    const [from, to] = lease.range ?? [-Infinity, Infinity]
    return op.op === 'splice' && (op.to < from || op.from > to) ? null : lease.name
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
