// Hosting: a new session from the Set open in Live, or that Set's previous one again.
import { messageOf, textOf } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import type { LiveSet, Welcome } from '../../live/index.ts'
import { newSessionTitle } from '../../session/index.ts'
import { isLivesBackup } from '../../setup/index.ts'
import { RelayApi } from '../../storage/index.ts'
import { LeftMeanwhile, ServiceError, refuse } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { OpenSet } from '../home/open-set.ts'
import { refOf } from '../live/known-lives.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import { chooseHostedSession } from '../records/hosted-choice.ts'
import { recordOf } from '../records/match-set.ts'
import type { HostedRecord } from '../records/records.ts'
import { closeHosting } from '../running/session-runner.ts'
import type { OpenedHosting, SessionRunner } from '../running/session-runner.ts'
import { backupWords } from '../texts/session-texts.ts'
import type { HostingPlace } from './hosting-place.ts'
import { backUpOriginal, canResume } from './set-backup.ts'
import type { StartGuards } from './start-guards.ts'

const MAX_TITLE = 120

/** Another of the person's computers hosted it, or they have taken it off their list. */
const elsewhere = ({ name }: LiveSet): string =>
  `${name ? `“${name}”` : 'This Set'} already has a session, which isn't in this computer's list. Whoever opens that one doesn't meet you here: send them the link of the new one.`

export interface HostRequest {
  name?: string
  /** A new room, whatever the Set's past. */
  fresh?: boolean
  private?: boolean
  /** The session to pick up, in place of the open Set's own. */
  reopen?: HostedRecord
  /** The open Set was just made for `reopen`, and takes the session's version without a question. */
  take?: boolean
  /** The person wants the open Set, a copy of the session's, merged. */
  merge?: boolean
}

export interface HostDeps {
  guards: Pick<StartGuards, 'assertStorage' | 'assertIdle' | 'assertUpdated'>
  place: Pick<HostingPlace, 'placeFor' | 'firstStep' | 'stepFor' | 'startRelay' | 'staysNotice'>
  openSet: Pick<OpenSet, 'formerOf' | 'matchOpenSet' | 'leaveSetFile'>
  watcher: Pick<LiveWatcher, 'stopWatcher' | 'openSetEmpty'>
  runner: Pick<SessionRunner, 'run' | 'startFailed'>
}

export class HostFlow implements Flow {
  readonly calls: CallTable = {
    'session.host': async ({ name, fresh, private: wanted }) => {
      const { hooks, live } = this.ctx
      hooks.switcher.endWait()
      if (live.welcome && fresh !== true) {
        const { plan, hosted } = await this.deps.openSet.matchOpenSet(live.welcome)
        if (plan === 'copy' && hosted) return hooks.switcher.openRecent(hosted.room)
      }
      const place = typeof wanted === 'boolean' ? { private: wanted } : {}
      return this.host({ name: textOf(name), fresh: fresh === true, ...place })
    },
  }

  private readonly ctx: ServiceContext
  private readonly deps: HostDeps

  constructor(ctx: ServiceContext, deps: HostDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  /** Also resolves when the person kept their Set, or left meanwhile. */
  async host(request: HostRequest): Promise<void> {
    const { guards, place, runner } = this.deps
    await guards.assertStorage('host')
    const welcome = guards.assertIdle()
    guards.assertUpdated()
    this.step(place.firstStep(request.private))
    const opened: OpenedHosting = {}
    try {
      await this.start(request, welcome, opened)
    } catch (error) {
      await closeHosting(opened, error instanceof LeftMeanwhile)
      runner.startFailed(error)
    }
  }

  private async start(
    request: HostRequest,
    welcome: Welcome,
    opened: OpenedHosting,
  ): Promise<void> {
    const { ctx, deps } = this
    const { computer, records } = ctx
    const { name, fresh, reopen } = request
    const { set } = welcome
    const found = reopen ? undefined : await deps.openSet.matchOpenSet(welcome)
    const match = fresh ? undefined : found
    refuse(match?.refused ?? null)
    if (isLivesBackup(set.path)) throw new ServiceError(backupWords(set.name))
    const previous = reopen ?? match?.hosted
    const place = deps.place.placeFor(previous, request.private)
    this.step(deps.place.stepFor(place))
    const start = await this.decideStart(welcome, request.take, previous)

    deps.watcher.stopWatcher()
    const relay = (opened.relay = await deps.place.startRelay(place))
    this.step('Creating the session…')
    const { session, resumed, note } = await chooseHostedSession(
      new RelayApi(relay.url, { computer }),
      set,
      {
        previous: start === 'new' ? undefined : previous,
        title: newSessionTitle(name, set.name).slice(0, MAX_TITLE),
        createToken: relay.createToken,
        live: refOf(welcome),
        identity: { ...ctx.state.profile, kind: 'live' },
        reopenOnly: start === 'take',
      },
    )
    const { fresh: _, ...hosted } = session
    const { room } = hosted
    if (!resumed) hosted.partial = true
    if (place.mode === 'private') {
      hosted.server = place.hosting.address
      hosted.private = { key: place.hosting.key }
    }
    if (start === 'take' && !set.path) delete hosted.set

    // Once this session has its record, the Set counts as its own.
    const former = resumed
      ? await deps.openSet.formerOf(room, welcome)
      : found && (recordOf(found)?.room ?? set.room)
    const atRisk = resumed && !request.take && (request.merge || start !== 'resume')
    const backedUp = atRisk && set.path ? await backUpOriginal(ctx, set.path) : undefined
    const unsaved = (error: unknown) =>
      ctx.log.warn("couldn't update the session's record", { error: messageOf(error) })
    await records.hosted
      .replace(start === 'take' && set.path ? { ...hosted, fresh: true } : hosted)
      .catch(unsaved)
    if (previous && start === 'new') await records.hosted.forget(previous.room).catch(unsaved)
    if (place.mode === 'private')
      opened.passage = place.hook.openPassage(place.hosting, room, relay)

    this.step(resumed ? 'Picking up the session…' : 'Sharing your Live Set…')
    const run = await deps.runner.run({
      link: { server: relay.url, room, key: hosted.editorKey },
      name: hosted.name,
      hosting: { record: hosted, relay, passage: opened.passage },
      titleFromSet: resumed ? undefined : !name?.trim(),
      former,
      newSong: found?.original !== undefined,
      take: start === 'take',
      backedUp,
    })
    const isListed = found?.hosted ?? found?.joined ?? found?.original
    const told = note ?? (!resumed && former && !isListed && elsewhere(set))
    if (told) run.notice({ level: 'info', title: 'Started a new session', body: told })
    delete hosted.partial
    if (place.mode !== 'private') run.noteInviteUrl()
    const stays = deps.place.staysNotice(place, request.private)
    if (stays && !hosted.toldPlace) run.notice(stays)
    hosted.toldPlace = stays !== undefined
    await run.remember().catch(unsaved)
    if (fresh && found?.refused && set.path)
      await deps.openSet.leaveSetFile(found, set.path).catch(unsaved)
  }

  private async decideStart(welcome: Welcome, justMade?: boolean, previous?: HostedRecord) {
    if (!previous) return 'new'
    if (justMade || (await this.stillNew(previous, welcome.set))) return 'take'
    if (await canResume(this.ctx, previous.room, welcome)) return 'resume'
    // Picking up a room that was cut short would make the Set as incomplete as the room is.
    return previous.partial ? 'new' : 'ask'
  }

  /** The open Set was made for this session, whose first start there didn't finish, and holds no other work. */
  private async stillNew(record: HostedRecord, { path, room }: LiveSet): Promise<boolean> {
    if (!record.fresh || !record.set || !path) return false
    if (!samePath(record.set, path, this.ctx.computer.platform)) return false
    return room === record.room || this.deps.watcher.openSetEmpty()
  }

  private step(text: string): void {
    this.ctx.store.setPending('host', text)
  }
}
