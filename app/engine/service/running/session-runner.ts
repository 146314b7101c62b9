// Runs the one session of this computer, from the moment it is hosted or joined until it is left.
import { messageOf } from '@vantoro/core'
import { peerWord } from '../../access/index.ts'
import { APP_VERSION, ensurePeerSecret } from '../../live/index.ts'
import { ReplaceDeclined } from '../../session/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import { LeftMeanwhile, ServiceError, friendly } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { RecentSessions } from '../home/recent-sessions.ts'
import { LIVE_TAKEN } from '../live/live-status.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import { RunningSession } from './running-session.ts'
import type { Hosted, SessionStart } from './running-session.ts'

/**
 * Takes a session from start to end and keeps it as the service's current one. A start settles the
 * identity, makes the session, lets each flow add options and subscriptions, and completes the
 * view once the session runs. Leaving clears the current session first and then tears down the
 * rest, so a start still under way finds that it is no longer current, waits for the leave and
 * ends with LeftMeanwhile. Callers hand failed starts to startFailed, which frees the interface
 * for another try.
 */
export interface RunnerDeps {
  watcher: Pick<LiveWatcher, 'watchLive' | 'mayWatch'>
  recent: Pick<RecentSessions, 'loadRecent'>
  /** All flows of the service: each may add options and subscriptions to a session. */
  flows(): readonly Flow[]
}

/** What hosting starts besides the session. */
export type OpenedHosting = Partial<Pick<Hosted, 'relay' | 'passage'>>

/** With `hostLeft` the guests learn that the host left. Never fails. */
export async function closeHosting(
  { passage, relay }: OpenedHosting,
  hostLeft: boolean,
): Promise<void> {
  // One after the other, the passage before the relay. The async wrappers turn a direct throw into
  // a rejection too, so a failure of the first doesn't keep the second from closing.
  for (const close of [
    async () => passage?.stop(),
    async () => relay?.embedded?.close({ hostLeft }),
  ]) {
    await close().catch(() => {})
  }
}

export class SessionRunner implements Flow {
  readonly calls: CallTable = { 'session.leave': () => this.leave() }
  readonly onStop = { session: () => this.leave() }

  private readonly ctx: ServiceContext
  private readonly deps: RunnerDeps
  /**
   * Resolved from the start, so leaving without a session returns at once.
   */
  private leaving: Promise<void> = Promise.resolve()
  /** Runs on across sessions. */
  private activities = 0

  constructor(ctx: ServiceContext, deps: RunnerDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  /** Resolves once the session runs. A failure leaves no trace of it in the state. */
  async run(start: SessionStart): Promise<RunningSession> {
    const { ctx, deps } = this
    const identity = await this.installationIdentity(start)
    // Fetching the identity takes time, in which the service may have begun to stop or Live may
    // have been taken. Both are checked before anything reaches the state.
    if (ctx.stopping) throw new LeftMeanwhile()
    if (!deps.watcher.mayWatch) throw new ServiceError(LIVE_TAKEN)
    const run = new RunningSession(ctx, start, {
      sessionOptions: (made) => this.optionsFor(made, identity),
      nextActivityId: () => `a${++this.activities}`,
    })
    // The view is in the state before setCurrent announces the session, so listeners find both.
    ctx.state.session = run.view
    this.setCurrent(run)
    try {
      // Inside the try, so a flow that fails to subscribe is undone like a failed start.
      for (const flow of deps.flows()) flow.wire?.(run)
      await run.session.start()
    } catch (error) {
      throw await this.abandon(run, error)
    }
    // The start can succeed although the person left while it ran; the session mustn't be
    // announced then.
    if (!run.isCurrent) {
      // The relay that the caller started still takes the last changes.
      await this.leaving
      throw new LeftMeanwhile()
    }
    // Name, access and peers are filled in before sessionStarted, so its listeners see a finished
    // view.
    this.completeView(run)
    ctx.store.clearPending()
    ctx.events.emit('sessionStarted', run)
    return run
  }

  /** Ends a failed hosting or joining; throws unless the person brought it about. */
  startFailed(error: unknown): void {
    // When the person left, end() clears the pending step and watches Live again itself; doing so
    // here could disturb what came after.
    if (error instanceof LeftMeanwhile) return
    this.ctx.store.clearPending()
    this.deps.watcher.watchLive()
    // Keeping one's own Set is a choice, so the cleanup above is done but no error is shown.
    if (!(error instanceof ReplaceDeclined)) throw friendly(error)
  }

  /** `discard` forgets the room's stored state. Never fails; resolves when no leave is under way. */
  leave({ discard = false } = {}): Promise<void> {
    const run = this.ctx.current
    // end() clears the current session before its first await. A second call therefore finds none
    // and gets the promise of the leave under way instead of starting another.
    if (run) this.leaving = this.end(run, discard)
    return this.leaving
  }

  private async end(run: RunningSession, discard: boolean): Promise<void> {
    const { state, store, config, log } = this.ctx
    const warn = (message: string) => (error: unknown) =>
      log.warn(message, { error: messageOf(error) })
    store.setPending('leave', discard ? 'Leaving the session…' : 'Saving the session…')
    this.setCurrent(null)
    run.unwire()
    await config.save({ sessionRunning: undefined }).catch(() => {})
    // The session stops before its hosting closes, so the relay is still there for the last
    // changes. A failure is logged and the remaining steps go on.
    await run.session.stop({ discard }).catch(warn('leaving the session did not go cleanly'))
    if (run.hosting) await closeHosting(run.hosting, true)
    await run.remember().catch(warn("couldn't update the session's record"))
    await this.deps.recent.loadRecent()
    // The view stays in the state until now, so the session can still be shown while it is being
    // saved.
    state.session = null
    store.removeSessionNotices()
    store.clearPending()
    this.deps.watcher.watchLive()
  }

  /** Returns the error that the start fails with. */
  private async abandon(run: RunningSession, error: unknown): Promise<unknown> {
    run.unwire()
    // A leave got in first and end() does the cleanup, so this only waits for it. Stopping the
    // session here would do it twice.
    if (!run.isCurrent) {
      await this.leaving
      return new LeftMeanwhile(messageOf(error))
    }
    this.ctx.state.session = null
    this.setCurrent(null)
    // A failure to stop is dropped, so the error that broke the start is the one reported.
    await run.session.stop().catch(() => {})
    if (error instanceof ReplaceDeclined) {
      const { why, copy } = error.ask
      this.ctx.log.info("the person kept their Set: the session wasn't started", {
        room: run.link.room,
        why,
        copy,
      })
    }
    return error
  }

  private setCurrent(run: RunningSession | null): void {
    this.ctx.current = run
    this.ctx.events.emit('sessionChanged', run)
    this.ctx.store.changed()
  }

  private completeView(run: RunningSession): void {
    const {
      view,
      hosting,
      session: { client },
    } = run
    // An empty room name also keeps the earlier name, whereas access falls back only when the
    // client has no role.
    view.name = client.room?.name || view.name
    view.access = client.role ?? view.access
    // Takes both the owner's key on this computer and a relay with 'host-tools'; a guest has no
    // hosting record and gets false.
    view.canRemove = Boolean(hosting?.record.ownerKey) && client.features.includes('host-tools')
    run.refreshInvite()
    run.tell(hosting ? 'You started the session' : 'You joined')
    run.people.updatePeers()
    run.phase.update()
  }

  private async installationIdentity({ link }: SessionStart): Promise<Partial<SessionOptions>> {
    const { options, config, computer } = this.ctx
    // A given peer is used as it is, without a peer word and without touching the stored secret.
    if (options.peer) return { peer: options.peer }
    const [peer, secret] = await Promise.all([
      config.peerId(),
      ensurePeerSecret(computer.dataDir, computer),
    ])
    return { peer, peerWord: peerWord(link.server, link.room, secret) }
  }

  private optionsFor(run: RunningSession, identity: Partial<SessionOptions>): SessionOptions {
    const { computer, state, log, cacheDir, options } = this.ctx
    const { bridge, client, saveState, files, automation, build } = options
    const { former, newSong } = run.start
    const owner = run.hosting?.record.ownerKey
    // Optional keys are left out rather than set to undefined. State and files are turned off only
    // by an explicit false, not by a missing option.
    const own: SessionOptions = {
      computer,
      link: run.start.link,
      address: run.address,
      mode: run.hosting ? 'host' : 'join',
      identity: { ...state.profile, kind: 'live' },
      ...identity,
      ...(former && { former }),
      ...(newSong && { newSong }),
      ...(run.start.take && { take: true }),
      ...(run.start.ownWork && { ownWork: true }),
      ...(owner && { owner }),
      appVersion: APP_VERSION,
      logger: log,
      cacheDir,
      ...(bridge && { bridge: { endpoint: bridge } }),
      ...(client && { client }),
      ...(saveState === false && { state: false }),
      ...(files === false && { files }),
      ...(automation && { automation }),
      ...(build !== undefined && { build }),
    }
    // Flows come last and in order, and the merge is shallow: if two give the same key, the later
    // value replaces the whole earlier one.
    for (const flow of this.deps.flows()) Object.assign(own, flow.sessionOptions?.(run))
    return own
  }
}
