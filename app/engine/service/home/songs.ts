// Which sessions are of one song: whoever hosts next may start another, which goes on from there.
import { messageOf } from '@vantoro/core'
import type { LinkParts } from '../../access/index.ts'
import { KnownSessions, SessionStore, roomsKnownAt } from '../../session/index.ts'
import { RelayApi } from '../../storage/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { SessionRecord } from '../records/records.ts'

export class Songs {
  private readonly ctx: ServiceContext
  /** By room: the other sessions that its relay names. */
  private readonly told = new Map<string, string[]>()

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  /** Asks the session at this link. Never fails. */
  async ask(link: LinkParts): Promise<void> {
    const { computer, log } = this.ctx
    try {
      this.told.set(link.room, await roomsKnownAt(new RelayApi(link.server, { computer }), link))
    } catch (error) {
      log.debug("a session didn't say which others its song has", { error: messageOf(error) })
    }
  }

  async isSame(room: string, other: string): Promise<boolean> {
    const [one, two] = await Promise.all([this.roomsWith(room), this.roomsWith(other)])
    return !one.isDisjointFrom(two)
  }

  /** That of the session, or else the last one of the song that has a Set here. */
  async recordWithSet(room: string): Promise<SessionRecord | undefined> {
    const { hosted, joined } = await this.ctx.records.load()
    const all = [...joined, ...hosted].filter(({ set }) => set)
    const own = all.find((record) => record.room === room)
    if (own) return own
    for (const record of all.sort((a, b) => b.usedAt - a.usedAt))
      if (await this.isSame(record.room, room)) return record
    return undefined
  }

  private async roomsWith(room: string): Promise<Set<string>> {
    const store = SessionStore.forRoom(room, this.ctx.computer)
    const known = await new KnownSessions(store).rooms()
    return new Set([room, ...known.keys(), ...(this.told.get(room) ?? [])])
  }
}
