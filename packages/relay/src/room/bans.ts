// Whom the host has banned from one session. A ban holds the installation's secret: anybody could say a friend's
// account or id, and be banned under it. What it holds never leaves the relay.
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

  isBanned({ word, peerId, account }: RoomPeer): boolean {
    return this.bans.some((ban) =>
      ban.word === undefined ? ban.peer === peerId || ban.account === account : ban.word === word,
    )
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
    return this.bans.map(({ id, name, color, picture, by, at, account, peer, word }) => ({
      id,
      name,
      ...(color && { color }),
      ...(picture && { picture }),
      by,
      at,
      holds: [
        ...(account === undefined ? [] : ['account' as const]),
        ...((peer ?? word) === undefined ? [] : ['installation' as const]),
      ],
    }))
  }

  private save(bans: readonly BanEntry[]): void {
    this.context.store.saveBans(this.context.id, bans)
    this.bans = bans
  }
}
