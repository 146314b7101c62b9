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
}

type Editor = Pick<RoomPeer, 'clientId' | 'info'>

const LEASE_SWEEP_MS = 1000
/** One thing: set by two people at once, a clip's loop could end before it starts. */
const LOOP_ENDS = ['loopStart', 'loopEnd']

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

  /** What the others' leases leave of the batch's operation `i`; what they refuse goes to `dropped`. */
  admit(peer: Editor, op: DocOp, i: number, now: number, dropped: DroppedOp[]): DocOp | null {
    const keys = this.leases.get(op.id)
    if (!keys) return op
    const holderOf = (key: string): string | null => {
      const lease = keys.get(key)
      return lease && lease.clientId !== peer.clientId && lease.until > now ? lease.name : null
    }
    if (op.op === 'set') return admitSet(op, i, holderOf, dropped)
    if (op.op === 'move') {
      const holder = holderOf(MOVE_KEY)
      if (holder === null) return op
      dropped.push({ i, code: 'busy', reason: `${holder} is moving this`, holder })
      return null
    }
    if (op.op === 'splice') {
      const holder = holderOf('points')
      if (holder === null) return op
      const reason = `${holder} is editing this automation`
      dropped.push({ i, code: 'busy', reason, keys: ['points'], holder })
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
    if (claimed.some((key) => LOOP_ENDS.includes(key))) claimed.push(...LOOP_ENDS)
    const lease = { clientId: peer.clientId, name: peer.info.name, until: now + this.leaseMs }
    let keys = this.leases.get(op.id)
    if (!keys) this.leases.set(op.id, (keys = new Map()))
    for (const key of claimed) keys.set(key, lease)
    if (now - this.leasesSweptAt >= LEASE_SWEEP_MS) this.sweepLeases(now)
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
