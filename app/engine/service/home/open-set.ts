// The session that the Set open in Live belongs to, and from it the preview of what hosting would do.
import { LEGACY_LIVE_MAJOR, Queue, liveMajorOf, messageOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { SessionStore } from '../../session/index.ts'
import { stampOf } from '../../sets/index.ts'
import { liveLabel, liveSupportRefusal, majorDiffers, sessionForLabel } from '../../setup/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { refOf } from '../live/known-lives.ts'
import type { KnownLives } from '../live/known-lives.ts'
import { matchSet, needsOf, recordOf } from '../records/match-set.ts'
import type { Found, SetPlan } from '../records/match-set.ts'
import { hostedName, projectName } from '../records/records.ts'
import { baseName } from '../texts/session-texts.ts'
import type { HostPreview, OfferedSession } from '../types/index.ts'
import type { RecentSessions } from './recent-sessions.ts'
import type { Songs } from './songs.ts'

const HALF_SYNCED =
  'If a program is still syncing its project, wait until that has finished before you start or join a session: only then can what you did be merged.'

export interface OpenSetDeps {
  lives: Pick<KnownLives, 'fitFor' | 'refreshLives'>
  recent: Pick<RecentSessions, 'loadRecent'>
  songs: Pick<Songs, 'relation' | 'recordsFor'>
}

export class OpenSet implements Flow {
  readonly calls: CallTable = {
    'session.hostPreview': async () => {
      await this.deps.lives.refreshLives(false)
      return this.refreshHostPreview()
    },
  }

  private readonly ctx: ServiceContext
  private readonly deps: OpenSetDeps
  private refreshes = 0
  private readonly taking = new Queue()
  /** The session whose own Set is open. */
  private openRoom: string | undefined

  constructor(ctx: ServiceContext, deps: OpenSetDeps) {
    this.ctx = ctx
    this.deps = deps
    for (const event of ['liveChanged', 'livesChanged', 'recentLoaded'] as const) {
      ctx.events.on(event, () => void this.refreshHostPreview())
    }
    ctx.events.on('sessionChanged', (run) => run && void this.refreshHostPreview())
  }

  beforePublish(): void {
    if (!this.ctx.live.welcome) delete this.ctx.state.hostPreview
  }

  async matchOpenSet(welcome: Welcome): Promise<SetPlan> {
    const { computer, log, current } = this.ctx
    const { path, room, point } = welcome.set
    if (path && room && !current) await this.takeFromBeside(room, path, point)
    return matchSet(welcome.set, await this.deps.songs.recordsFor(room), {
      live: refOf(welcome),
      platform: computer.platform,
      stampOf,
      hasMerged: (room, point) => SessionStore.forRoom(room, computer, log).hasLeft(point),
    })
  }

  private async takeFromBeside(room: string, path: string, point?: string): Promise<void> {
    const { computer, log, store } = this.ctx
    const title = `What belongs to “${baseName(path)}” can't be read`
    const take = () => SessionStore.forRoom(room, computer, log).takeFromBeside(path, point)
    try {
      if (await this.taking.run(take)) store.removeNotices((notice) => notice.title === title)
      else store.notice({ level: 'warning', title, body: HALF_SYNCED })
    } catch (error) {
      log.warn("what lies beside the Set wasn't read", { error: messageOf(error) })
    }
  }

  /** Whether the open Set is this session's own, or a copy that has perhaps become another song. */
  async standsTo(room: string, welcome: Welcome | null): Promise<'own' | 'copy' | undefined> {
    if (!welcome) return undefined
    const match = await this.matchOpenSet(welcome)
    const record = recordOf(match)
    if (record?.room === room) return match.original ? 'copy' : 'own'
    const former = await this.formerOf(room, welcome)
    const isSame = former && (await this.deps.songs.relation(former, room)) === 'same'
    if (former) return isSame && !match.original ? 'own' : 'copy'
    // Only its mark ties it to the session.
    return !record && welcome.set.room === room ? 'own' : undefined
  }

  /** The other session that the open Set comes from, if its song goes on here, or one was made from the other's. */
  async formerOf(room: string, welcome: Welcome): Promise<string | undefined> {
    const former = recordOf(await this.matchOpenSet(welcome))?.room
    if (!former || former === room) return undefined
    return (await this.deps.songs.relation(former, room)) && former
  }

  /** The Set at this path has become another session's. */
  async leaveSetFile(match: Found, path: string): Promise<void> {
    const set = recordOf(match)?.set
    if (!set || !samePath(set, path, this.ctx.computer.platform)) return
    if (!(await this.recordSet(match, undefined))) return
    this.ctx.log.info("a session's Set is another session's now", { path })
    await this.deps.recent.loadRecent()
  }

  /** Never fails. */
  private async refreshHostPreview(): Promise<HostPreview> {
    const { state, store, live, current, log, records } = this.ctx
    const { welcome } = live
    const refresh = ++this.refreshes
    // Live may have saved it until now, also as it closed.
    if (this.openRoom) records.noteSave(this.openRoom).catch(() => {})
    this.openRoom = undefined
    if (current || !welcome) {
      delete state.hostPreview
      store.changed()
      return { plan: 'start' }
    }
    const { name } = welcome.set
    const preview: HostPreview = { ...(name && { set: name }), plan: 'start' }
    try {
      const match = await this.matchOpenSet(welcome)
      if (match.moved) await this.followMovedSet(match, match.moved)
      if (!match.original) this.openRoom = recordOf(match)?.room
      Object.assign(preview, this.offerOf(match, welcome))
    } catch (error) {
      log.warn("couldn't look up the session of the Set open in Live", { error: messageOf(error) })
    }
    if (refresh === this.refreshes) {
      state.hostPreview = preview
      store.changed()
    }
    return preview
  }

  private offerOf(match: SetPlan, welcome: Welcome): Partial<HostPreview> {
    const { plan, original, refused } = match
    const session = offeredSession(match)
    if (!session) return {}
    if (!refused) return { plan, session, ...(original && { copyOf: { path: original } }) }
    const [need, live] = [needsOf(match), refOf(welcome)]
    const switchLive = this.deps.lives.fitFor(need, live)?.name
    const own = {
      major: liveMajorOf(live.version) ?? LEGACY_LIVE_MAJOR,
      product: live.edition?.product ?? null,
    }
    return {
      other: {
        session,
        sessionFor: sessionForLabel(need, live),
        ...(switchLive && { switchLive }),
        ...(!liveSupportRefusal(live.version) && {
          newFor: liveLabel(own, majorDiffers(need, live)),
        }),
      },
    }
  }

  private async followMovedSet(match: Found, path: string): Promise<void> {
    const record = recordOf(match)
    if (!record || !(await this.recordSet(match, path))) return
    this.ctx.log.info("the session's Set was renamed or moved", { room: record.room, path })
    record.set = path
    const row = this.ctx.state.recent.find(({ id }) => id === record.room)
    if (row) Object.assign(row, { set: path, name: projectName(record) })
  }

  private async recordSet({ hosted, joined }: Found, set: string | undefined): Promise<boolean> {
    const { records } = this.ctx
    if (hosted) return records.hosted.update(hosted.room, { set })
    return joined !== undefined && records.joined.update(joined.room, { set })
  }
}

function offeredSession({ hosted, joined }: Found): OfferedSession | undefined {
  if (hosted)
    return { id: hosted.room, name: hostedName(hosted), role: 'host', lastUsed: hosted.usedAt }
  if (!joined) return undefined
  const { room, host, link, usedAt } = joined
  return {
    id: room,
    name: projectName(joined),
    role: 'guest',
    ...(host && { host }),
    link,
    lastUsed: usedAt,
  }
}
