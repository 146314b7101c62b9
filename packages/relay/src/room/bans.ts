// Whom the host has banned from one session. A ban holds an account, an installation or both; their
// ids never leave the relay.
import type { BanInfo } from '@vantoro/core'
import type { BanEntry } from '../store/index.ts'
import type { RoomContext } from './room-context.ts'
import type { RoomPeer } from './room-peer.ts'

const MAX_BANS = 500

export class Bans {
  private readonly context: RoomContext
  private bans: readonly BanEntry[]

  constructor(context: RoomContext) {
    this.context = context
    this.bans = context.store.loadBans(context.id)
  }

  get full(): boolean {
    return this.bans.length >= MAX_BANS
  }

  isBanned(peer: Pick<RoomPeer, 'account' | 'peerId'>): boolean {
    return (
      this.bansInstallation(peer.peerId) ||
      (peer.account !== null && this.bans.some((ban) => ban.account === peer.account))
    )
  }

  bansInstallation(peerId: string | null): boolean {
    return peerId !== null && this.bans.some((ban) => ban.peer === peerId)
  }

  has(id: string): boolean {
    return this.bans.some((ban) => ban.id === id)
  }

  /** Throws, and changes nothing, when the list can't be stored. */
  add(ban: BanEntry): void {
    this.save([...this.bans, ban])
  }

  lift(id: string): void {
    this.save(this.bans.filter((ban) => ban.id !== id))
  }

  /** The bans as the host may see them. */
  banList(): BanInfo[] {
    return this.bans.map(({ id, name, color, picture, by, at, account, peer }) => ({
      id,
      name,
      ...(color && { color }),
      ...(picture && { picture }),
      by,
      at,
      holds: [
        ...(account === undefined ? [] : ['account' as const]),
        ...(peer === undefined ? [] : ['installation' as const]),
      ],
    }))
  }

  private save(bans: readonly BanEntry[]): void {
    this.context.store.saveBans(this.context.id, bans)
    this.bans = bans
  }
}
