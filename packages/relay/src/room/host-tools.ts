// What only the session's host may do to people: remove them, ban them, and see and lift bans.
import { type PeerInfo, REMOVED_TEXT, type ReplyMessage } from '@vantoro/core'
import { errorText } from '../logger.ts'
import type { BanEntry } from '../store/index.ts'
import type { Bans } from './bans.ts'
import type { RoomContext } from './room-context.ts'
import { type RoomPeer, encode } from './room-peer.ts'
import type { RoomPeers } from './room-peers.ts'

const CLOSE_REMOVED = 4410

const REFUSALS = {
  remove: ['not_host', "Only the session's host can remove people."],
  bans: ['not_host', "Only the session's host can see who is banned."],
  unban: ['not_host', "Only the session's host can lift a ban."],
  gone: ['not_found', "That person isn't in the session any more."],
  lifted: ['not_found', 'That ban was lifted already.'],
  host: ['host', "The session's host can't be removed."],
  full: ['limit', 'This session has banned 500 people already: lift a ban first.'],
  banFailed: ['internal', "The session server couldn't save the ban. Try again."],
  liftFailed: ['internal', "The session server couldn't lift the ban. Try again."],
} as const

export interface Removal {
  reply: ReplyMessage
  /** The connections taken out. */
  removed: RoomPeer[]
}

export class HostTools {
  private readonly context: RoomContext
  private readonly peers: RoomPeers
  private readonly bans: Bans

  constructor(context: RoomContext, peers: RoomPeers, bans: Bans) {
    this.context = context
    this.peers = peers
    this.bans = bans
  }

  remove(by: RoomPeer, rid: string, clientId: string, ban: boolean): Removal {
    const refused = (why: keyof typeof REFUSALS): Removal => ({
      reply: refuseHost(rid, why),
      removed: [],
    })
    if (!by.info.host) return refused('remove')
    const target = this.peers.get(clientId)
    if (!target) return refused('gone')
    if (target.info.host || target === by) return refused('host')

    // A host never bans its own computer, which a guest may share.
    const word = target.word === by.word ? null : target.word
    const bans = ban && word !== null
    if (bans) {
      if (this.bans.full) return refused('full')
      try {
        this.bans.add(this.banEntry(target.info, by.info.name, word))
      } catch (error) {
        this.context.log.error('saving a ban failed', { error: errorText(error) })
        return refused('banFailed')
      }
    }

    const removed = this.peers
      .all()
      .filter((peer) => peer === target || (word !== null && peer.word === word && !peer.info.host))
    this.expel(removed, by.info.name, bans)

    const { log, metrics } = this.context
    metrics.inc(bans ? 'kestrin_peers_banned_total' : 'kestrin_peers_removed_total')
    log.info(bans ? 'peer banned by the host' : 'peer removed by the host', {
      client: clientId,
      name: target.info.name,
      connections: removed.length,
    })
    const reply: ReplyMessage = { t: 'reply', rid, ok: true, removed: removed.length, banned: bans }
    // So that the host sends it no more invites.
    if (bans && target.account !== null && target.account !== by.account)
      reply.account = target.account
    return { reply, removed }
  }

  unban(by: RoomPeer, rid: string, id: string): ReplyMessage {
    if (!by.info.host) return refuseHost(rid, 'unban')
    if (!this.bans.has(id)) return refuseHost(rid, 'lifted')
    try {
      this.bans.lift(id)
    } catch (error) {
      this.context.log.error('lifting a ban failed', { error: errorText(error) })
      return refuseHost(rid, 'liftFailed')
    }
    this.context.log.info('ban lifted by the host')
    return { t: 'reply', rid, ok: true, bans: this.bans.banList() }
  }

  listBans(by: RoomPeer, rid: string): ReplyMessage {
    if (!by.info.host) return refuseHost(rid, 'bans')
    return { t: 'reply', rid, ok: true, bans: this.bans.banList() }
  }

  private banEntry({ name, color, picture }: PeerInfo, by: string, word: string): BanEntry {
    const { clock, newId } = this.context.opts
    return {
      id: newId(),
      name,
      color,
      ...(picture && { picture }),
      by,
      at: clock.now(),
      word,
    }
  }

  private expel(removed: readonly RoomPeer[], by: string, ban: boolean): void {
    const notice = encode({
      t: 'error',
      code: 'removed',
      message: REMOVED_TEXT(by, ban),
      fatal: true,
      removed: { by, ban },
    })
    for (const peer of removed) {
      this.peers.drop(peer.clientId)
      peer.send(notice)
      peer.close(CLOSE_REMOVED, ban ? 'banned by the host' : 'removed by the host')
    }
    for (const { clientId, info } of removed) {
      this.peers.broadcast({ t: 'peer-removed', clientId, name: info.name, by, ban })
      this.peers.broadcast({ t: 'peer-leave', clientId })
    }
  }
}

function refuseHost(rid: string, why: keyof typeof REFUSALS): ReplyMessage {
  const [code, message] = REFUSALS[why]
  return { t: 'reply', rid, ok: false, code, message }
}
