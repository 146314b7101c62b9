// The other peers' signatures of each object, and whose copy counts.
import { WATCH_APART, WATCH_CANT_HEAL, WATCH_STUCK, compareText } from '@vantoro/core'
import type { PeerInfo } from '@vantoro/core'
import { sameFormat } from '../setup/index.ts'
import type { WatchScope } from './scope.ts'
import type { Signatures } from './signatures.ts'

const PEER_LOOK_MS = 30 * 60_000

interface Seen extends Signatures {
  edited: number
  flags: number
  /** When the peer's presence last listed it. */
  seenAt: number
}
export interface Candidate {
  clientId: string
  edited: number
  since: number
  can: boolean
}
export interface PeerLook extends Seen, Candidate, Pick<PeerInfo, 'name'> {
  liveInfo: PeerInfo['live']
}

export const isHealable = ({ flags }: PeerLook, evenStuck = false): boolean =>
  (flags & (evenStuck ? WATCH_CANT_HEAL : WATCH_CANT_HEAL | WATCH_STUCK)) === 0

/** The newest edit, then the watchdog that has run longest. */
export const authorityOf = <T extends Candidate>(candidates: readonly T[]): T | undefined =>
  candidates
    .filter(({ can }) => can)
    .sort(
      (a, b) => b.edited - a.edited || a.since - b.since || compareText(a.clientId, b.clientId),
    )[0]

export class PeerLooks {
  private peers = new Map<string, { info: PeerInfo; looks: Map<string, Seen> }>()
  private readonly scope: WatchScope

  constructor(scope: WatchScope) {
    this.scope = scope
  }

  get withLooks(): number {
    return [...this.peers.values()].filter(({ looks }) => looks.size > 0).length
  }

  /** Returns the ids of the objects of which there is news. */
  update(list: readonly PeerInfo[]): Set<string> {
    const touched = new Set<string>()
    const before = this.peers
    this.peers = new Map()
    for (const info of list) {
      if (info.clientId === this.scope.ctx.client.clientId) continue
      const looks = before.get(info.clientId)?.looks ?? new Map<string, Seen>()
      this.peers.set(info.clientId, { info, looks })
      for (const [id, dx, live, untracked, edited, flags] of info.focus?.watch?.d ?? []) {
        const was = looks.get(id)
        if (flags & WATCH_APART) {
          looks.delete(id)
          continue
        }
        looks.set(id, { dx, live, untracked, edited, flags, seenAt: this.scope.now })
        if (was?.dx !== dx || was.live !== live || was.edited !== edited || was.flags !== flags)
          touched.add(id)
      }
    }
    return touched
  }

  all(id: string): PeerLook[] {
    return [...this.peers.values()].flatMap(({ info, looks }) => {
      const seen = looks.get(id)
      if (!seen) return []
      const { clientId, name, role, joinedAt, focus, live: liveInfo } = info
      const can = focus?.watch?.can === true && role === 'editor'
      const since = focus?.watch?.since ?? joinedAt
      // A presence that doesn't change isn't sent again.
      const seenAt = focus?.watch?.d.some(([listed]) => listed === id)
        ? this.scope.now
        : seen.seenAt
      return { ...seen, seenAt, clientId, name, liveInfo, can, since }
    })
  }

  /** Those that can be compared with this Live's. */
  fresh(id: string): PeerLook[] {
    const { now, ctx } = this.scope
    return this.all(id).filter(
      ({ seenAt, liveInfo }) =>
        now - seenAt <= PEER_LOOK_MS && sameFormat(liveInfo, ctx.client.identity.live) !== false,
    )
  }

  at(id: string, dx: string): PeerLook[] {
    return this.fresh(id).filter((look) => look.dx === dx)
  }

  whoseClaim(id: string): string {
    return authorityOf(this.all(id))?.name ?? 'another computer'
  }
}
