// The list of recent sessions, made from the hosted and the joined records.
import { textOf } from '@vantoro/core'
import { sessionForLabel } from '../../setup/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { KnownLives } from '../live/known-lives.ts'
import { needsOf } from '../records/match-set.ts'
import type { Found } from '../records/match-set.ts'
import { hostedName, projectName } from '../records/records.ts'
import type { HostedRecord, JoinedRecord } from '../records/records.ts'
import type { RecentSession } from '../types/index.ts'

const MAX_RECENT = 20

export class RecentSessions implements Flow {
  readonly calls: CallTable = { 'recent.forget': ({ id }) => this.forget(textOf(id)) }
  readonly onStart = { load: () => this.loadRecent() }

  private readonly ctx: ServiceContext
  private readonly lives: Pick<KnownLives, 'judge' | 'referenceLive'>
  private loads = 0

  constructor(ctx: ServiceContext, lives: Pick<KnownLives, 'judge' | 'referenceLive'>) {
    this.ctx = ctx
    this.lives = lives
  }

  /** Never fails. */
  async loadRecent(): Promise<void> {
    const { records, state, store, events } = this.ctx
    const load = ++this.loads
    const { hosted, joined } = await records.load()
    if (load !== this.loads) return
    const hostedRooms = new Set(hosted.map(({ room }) => room))
    state.recent = [
      ...hosted.map(hostRow),
      ...joined.filter(({ room }) => !hostedRooms.has(room)).map(guestRow),
    ]
      .sort((a, b) => b.lastUsed - a.lastUsed)
      .slice(0, MAX_RECENT)
    store.changed()
    events.emit('recentLoaded')
  }

  async forget(room: string): Promise<void> {
    await this.ctx.records.forget(room)
    await this.loadRecent()
  }

  beforePublish(): void {
    const reference = this.lives.referenceLive()
    for (const row of this.ctx.state.recent) {
      delete row.refused
      delete row.switchLive
      const need = { kind: row.kind, major: row.liveMajor }
      const { refusal, target } = this.lives.judge(need)
      if (reference && target)
        row.switchLive = { name: target.name, sessionFor: sessionForLabel(need, reference) }
      else if (refusal) row.refused = refusal.message
    }
  }
}

const hostRow = (hosted: HostedRecord): RecentSession => ({
  ...commonFields(hosted, { hosted }),
  name: hostedName(hosted),
  role: 'host',
})

const guestRow = (joined: JoinedRecord): RecentSession => ({
  ...commonFields(joined, { joined }),
  name: projectName(joined),
  role: 'guest',
  link: joined.link,
})

function commonFields({ room, server, set, usedAt }: HostedRecord | JoinedRecord, found: Found) {
  const { kind, major } = needsOf(found)
  return {
    id: room,
    server,
    ...(set && { set }),
    ...(kind && { kind }),
    ...(major !== undefined && { liveMajor: major }),
    lastUsed: usedAt,
  }
}
