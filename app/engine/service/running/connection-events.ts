// How a session's connections to the relay and to Live show in the state.
import { messageOf } from '@vantoro/core'
import type { SyncError, SyncEvents } from '@vantoro/core'
import { removedLine, removedNotice } from '../../access/index.ts'
import type { PassageState } from '../../access/index.ts'
import { forgetPeerSecret } from '../../live/index.ts'
import { SessionStore } from '../../session/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'
import type { RecentSessions } from '../home/recent-sessions.ts'
import { DEFAULT_COLOR } from '../settings/user-profile.ts'
import { needsUpdate, pausedText, stoppedText } from '../texts/session-texts.ts'
import type { PassageView } from '../types/index.ts'
import { actorOf } from './people.ts'
import type { RunningSession } from './running-session.ts'
import type { SessionRunner } from './session-runner.ts'

const JOIN_LOOK_MS = 500
const SAVE_LOOK_MS = 10_000
const SERVER_SAYS = 'The session server says'

export interface ConnectionDeps {
  runner: Pick<SessionRunner, 'leave'>
  recent: Pick<RecentSessions, 'loadRecent'>
}

const passageView = ({ status, since, detail }: PassageState): PassageView => ({
  status: status === 'stopped' ? 'offline' : status,
  since,
  ...(status === 'refused' && detail && { detail }),
})

export class ConnectionEvents implements Flow {
  private readonly ctx: ServiceContext
  private readonly deps: ConnectionDeps
  /** The notice of the last removal. */
  private removalId: string | undefined

  constructor(ctx: ServiceContext, deps: ConnectionDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  wire(run: RunningSession): void {
    this.ctx.store.dismiss(this.removalId)
    this.wireRelay(run)
    this.wirePassage(run)
    this.wireLive(run)
    this.wirePairing(run)
  }

  private wireRelay(run: RunningSession): void {
    const { session, phase, people } = run
    const { relay } = run.view
    run.on(session, 'relay', (status, detail) => {
      relay.status = status === 'idle' ? 'connecting' : status
      if (detail) relay.detail = detail
      else delete relay.detail
      if (status === 'synced') {
        people.updatePeers()
        // It spoke of the connection before this one.
        this.ctx.store.removeNotices(({ title }) => title === SERVER_SAYS)
      }
      phase.update()
    })
    run.on(session, 'offline', (info) => {
      if (info) relay.offline = { since: info.since, reason: info.reason, text: info.text }
      else delete relay.offline
      phase.offlineHost = info?.host
      phase.update()
    })
    run.on(session, 'networkChanged', () => void run.renewInvite())
    run.on(session, 'formerKnown', () => run.refreshInvite())
    run.on(session, 'relayError', (error) => this.onRelayError(run, error))
    // Most of what the others' apps say of themselves isn't shown.
    run.defer(session.client.on('peers', (peers) => people.updatePeers(peers)))
    run.on(session.client, 'removed', (removal) => this.onOtherRemoved(run, removal))
    run.on(session.client, 'key', (key) => {
      run.link.key = key
      if (!run.hosting) run.remember().catch(() => {})
      run.refreshInvite()
      run.tell('The host made new invite links: yours was updated')
      this.ctx.events.emit('linksRenewed', run)
    })
  }

  private wirePassage(run: RunningSession): void {
    const passage = run.hosting?.passage
    if (!passage) return
    const show = (state: PassageState): void => {
      run.view.relay.passage = passageView(state)
      this.ctx.store.changed()
    }
    show(passage.state)
    run.defer(passage.on('state', show))
  }

  private wireLive(run: RunningSession): void {
    const { live } = this.ctx
    const { session, phase } = run
    const { bridge } = session
    run.on(session, 'liveConnected', () => {
      if (bridge.welcome) live.connected(bridge.welcome)
      phase.paused = null
      phase.update()
    })
    run.on(session, 'liveDisconnected', () => {
      live.closed()
      phase.endReturnDialog()
      phase.update()
    })
    run.on(session, 'waitingForLive', (why) => {
      live.waiting(why)
      phase.update()
    })
    run.on(session, 'liveBusy', (since) => {
      live.busySince(since)
      phase.update()
    })
    run.on(session, 'liveWaits', (dialog) => live.dialog(dialog))
    run.on(bridge, 'edition', () => bridge.welcome && live.update(bridge.welcome))
    run.on(bridge, 'set', (set) => live.setOpened(set))
  }

  private wirePairing(run: RunningSession): void {
    const {
      computer: { clock },
      log,
    } = this.ctx
    const { session, phase } = run
    const { sync } = session
    const remember = (path?: string): void => {
      run
        .remember(path)
        .catch((error: unknown) =>
          log.warn("couldn't remember the session's Set file", { error: messageOf(error) }),
        )
    }
    run.on(session, 'ready', () => {
      phase.ready = true
      run.quiet.markReady(clock.now())
      phase.update()
      remember()
    })
    run.on(sync, 'ready', () => phase.endReturnDialog())
    run.on(sync, 'returning', (progress) => phase.showReturn(progress))
    run.on(sync, 'built', () => phase.joinLook())
    if (run.view.joining) run.defer(clock.every(JOIN_LOOK_MS, () => phase.joinLook()))
    run.on(session, 'setChanged', (change) => {
      phase.paused = { why: pausedText(change), kept: change.kept === true }
      phase.update()
    })
    run.on(session, 'refused', (why) => {
      phase.stopped = why
      phase.update()
    })
    run.on(sync, 'setSaved', ({ path }) => remember(path))
    run.defer(clock.every(SAVE_LOOK_MS, () => void run.noteSave().catch(() => {}), true))
  }

  private onRelayError(run: RunningSession, error: SyncError): void {
    const { code, message, fatal, removed } = error
    const {
      view,
      phase,
      session: { client },
    } = run
    if (removed || (code === 'banned' && phase.ready)) {
      return void this.removedFromSession(
        run,
        removed ?? { by: 'The host', ban: true, dropped: client.pendingOps },
      )
    }
    if (code !== 'banned')
      this.ctx.events.emit('report', { kind: 'problem', where: 'relay', code, detail: message })
    if (fatal && needsUpdate(code)) view.needsUpdate = true
    if (code === 'replaced') void this.comeBack(run)
    if (fatal) phase.stopped = stoppedText(error, client.joinedOnce)
    // Of these two the session's own state speaks, for as long as they hold.
    else if (code !== 'version_mismatch' && code !== 'host_left')
      run.notice({ level: 'warning', title: SERVER_SAYS, body: message })
    phase.update()
  }

  /** No other app runs on this data folder: a computer that was set up from this one joined with its id. */
  private async comeBack({ link: { room } }: RunningSession): Promise<void> {
    const { config, computer, hooks, log } = this.ctx
    log.info('another computer joined with the id of this one, which takes a new one', { room })
    try {
      await config.save({ peer: computer.newId() })
      // Whoever is banned would take the other one along. To be in the session again matters more.
      await forgetPeerSecret(computer.dataDir).catch(() => {})
      await this.deps.runner.leave()
      await hooks.switcher.openRecent(room)
    } catch (error) {
      log.warn("couldn't go on in the session under a new id", { room, error: messageOf(error) })
    }
  }

  private async removedFromSession(
    run: RunningSession,
    { by, ban, dropped }: NonNullable<SyncError['removed']>,
  ) {
    const { store, records, log, computer } = this.ctx
    const { room } = run.link
    const { returnCopies } = SessionStore.forRoom(room, computer)
    this.removalId = store.notice({
      level: ban ? 'error' : 'warning',
      ...removedNotice(by, run.view.name || room, ban, dropped, returnCopies),
    })
    log.info('removed from the session by its host', { room, ban, dropped })
    await this.deps.runner.leave({ discard: true })
    if (!ban) return
    await records.joined.forget(room).catch(() => {})
    await this.deps.recent.loadRecent()
  }

  private onOtherRemoved(
    run: RunningSession,
    { clientId, name, by, ban }: SyncEvents['removed'][0],
  ): void {
    run.people.removed.add(clientId)
    const host = run.session.client.peers.find((peer) => peer.host && peer.name === by)
    const byMe = run.view.canRemove && by === run.me.name
    const actor = byMe ? run.me : actorOf(host ?? { name: by, color: DEFAULT_COLOR })
    run.pushActivity({ kind: 'removed', actor, text: removedLine(name, ban) })
  }
}
