// Presence, sent and received, and the list of people that FL shows.
import type { JsonObject } from '@vantoro/core'
import type { FlPeer } from '../relay/messages.ts'
import type { Person } from '../script-link.ts'
import { textOf } from '../values.ts'
import type { BridgeContext } from './context.ts'

const WHITE = 0xffffff

export const personOf = ({ name, color }: FlPeer): Person => ({
  name,
  color: Number.parseInt(color.slice(1), 16) || WHITE,
})

export class People {
  private readonly ctx: BridgeContext
  private readonly presenceAt = new Map<string, number>()

  constructor(ctx: BridgeContext) {
    this.ctx = ctx
  }

  own({ chtok, ...presence }: JsonObject): void {
    const { keys, relay, running } = this.ctx
    const ch = keys.idOf(textOf(chtok))
    if (running()) relay.sendPresence({ ...presence, ...(ch && { ch }) })
  }

  arrived(peerId: string): void {
    this.presenceAt.set(peerId, this.ctx.timers.now())
    this.pushOthers()
  }

  pushAll(): void {
    const { fl, relay } = this.ctx
    for (const id of this.presenceAt.keys())
      if (!relay.presences.has(id)) this.presenceAt.delete(id)
    this.pushOthers()
    fl.people(this.others().map(personOf))
  }

  private others(): FlPeer[] {
    const { peers, me } = this.ctx.relay
    return peers.filter(({ id }) => id !== me)
  }

  private pushOthers(): void {
    const { fl, relay, keys, timers } = this.ctx
    const now = timers.now()
    fl.others(
      this.others().flatMap((peer) => {
        const presence = relay.presences.get(peer.id)
        if (!presence) return []
        const chtok = keys.tokOf(textOf(presence.ch))
        return {
          ...presence,
          ...(chtok && { chtok }),
          ...personOf(peer),
          age: now - (this.presenceAt.get(peer.id) ?? now),
        }
      }),
    )
  }
}
