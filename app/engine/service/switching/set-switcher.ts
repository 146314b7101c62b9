// A session runs in the Set that Live has open. This switches Live to the session's own Set or to a new
// one, in another Live if need be, and then hosts or joins there.
import { messageOf } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'
import { UNTITLED, setNameOfPath } from '../../session/index.ts'
import { findFactorySet } from '../../setup/index.ts'
import { ServiceError, refuse } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { refOf, refusalFor } from '../live/known-lives.ts'
import type { KnownLives, SwitchTarget } from '../live/known-lives.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import type { HostFlow } from '../starting/host-flow.ts'
import type { JoinFlow, JoinOptions } from '../starting/join-flow.ts'
import type { StartGuards } from '../starting/start-guards.ts'
import { manualWords } from '../texts/session-texts.ts'
import type { CurrentSwitch, SwitchPlan, SwitchRequest } from './current-switch.ts'
import type { HostWait } from './host-wait.ts'
import { LiveControl } from './live-control.ts'
import type { SessionSets } from './session-sets.ts'
import {
  LiveStillOpen,
  OpenCancelled,
  OpenTimedOut,
  openingStep,
  refusalOf,
  timedOutNotice,
} from './switch-failures.ts'

export const NOT_LISTED = "That session isn't in the list any more."

export interface SwitcherDeps {
  switches: CurrentSwitch
  sets: Pick<SessionSets, 'make'>
  hostWait: Pick<HostWait, 'joinWhenThere'>
  guards: Pick<StartGuards, 'assertStorage' | 'assertSwitchable' | 'assertIdle' | 'idleOrStartable'>
  lives: Pick<KnownLives, 'liveTarget'>
  watcher: Pick<LiveWatcher, 'bridge' | 'openSetEmpty'>
  hosting: Pick<HostFlow, 'host'>
  joining: Pick<JoinFlow, 'join'>
}

const pendingKind = ({ after }: SwitchPlan) => (after.kind === 'resume' ? 'host' : 'join')

export class SetSwitcher implements Flow {
  readonly calls: CallTable = {
    'opening.confirm': ({ id }) => {
      const sw = this.deps.switches.withId(id)
      if (sw?.view.stage === 'ask' || sw?.view.stage === 'stillOpen') return this.runSwitch(sw)
      throw new ServiceError("That question isn't asked any more.")
    },
    'opening.cancel': ({ id }) => {
      const sw = this.deps.switches.withId(id)
      if (sw) this.deps.switches.cancel(sw)
    },
  }

  private readonly ctx: ServiceContext
  private readonly deps: SwitcherDeps
  private readonly control: LiveControl

  constructor(ctx: ServiceContext, deps: SwitcherDeps) {
    this.ctx = ctx
    this.deps = deps
    this.control = new LiveControl(ctx, deps)
  }

  /** Without `ask` the person knows already which Set closes; a change of Live is still asked about. */
  async prepareSwitch(welcome: Welcome | null, request: SwitchRequest, ask = true): Promise<void> {
    const { switches, lives, watcher } = this.deps
    const { session, path, to } = request
    const after = request.after.kind
    const empty = welcome !== null && !welcome.set.path && (await watcher.openSetEmpty())
    if (!path && empty && !to) return this.enter(request, { take: true })

    const template = path
      ? undefined
      : await findFactorySet((to ?? lives.liveTarget(welcome)).program)
    if (!path && !template) {
      this.ctx.log.info("no new Set can be made here: Live's own new Set wasn't found")
      switches.showStage(session, { stage: 'manual', after })
      return
    }
    const sw = switches.begin(
      request,
      {
        stage: 'ask',
        after,
        set: path ? { name: setNameOfPath(path), path } : { name: session.name, fresh: true },
        ...(welcome ? !empty && { closes: welcome.set.name || UNTITLED } : { starts: true }),
        ...(to && { switchTo: to.name }),
      },
      template,
    )
    if (welcome && ((ask && !empty) || to)) switches.show(sw)
    else await this.runSwitch(sw)
  }

  private async runSwitch(sw: SwitchPlan): Promise<void> {
    const { switches, guards } = this.deps
    let welcome: Welcome | null
    try {
      await guards.assertStorage(pendingKind(sw))
      if (sw.to) welcome = guards.assertSwitchable(sw.to)
      else welcome = sw.view.starts ? guards.idleOrStartable() : guards.assertIdle()
    } catch (error) {
      // A question that is shown stays for another try.
      if (this.ctx.state.opening !== sw.view) switches.end(sw)
      throw error
    }
    if (!switches.isWanted(sw)) return
    let own: string
    try {
      own = await this.switchLive(sw, welcome)
    } catch (error) {
      return this.failed(sw, error)
    }
    switches.end(sw)
    if (sw.to) this.assertSwitched(sw.to)
    await this.enter(sw, { own, take: !sw.path })
  }

  /** Gives the path of the Set that Live has open then. */
  private async switchLive(sw: SwitchPlan, welcome: Welcome | null): Promise<string> {
    const { store } = this.ctx
    const { switches, sets } = this.deps
    if (sw.to && welcome) {
      switches.show(sw, { stage: 'closing' })
      store.setPending(pendingKind(sw), 'Closing Live…')
      await this.control.closeForSwitch(sw, welcome, sw.to)
    }
    const running = sw.to ? null : welcome
    if (running) delete sw.view.starts
    switches.show(sw, { stage: 'opening', ...(!running && { starts: true }) })
    store.setPending(pendingKind(sw), openingStep(sw, !running))

    let { path } = sw
    if (!path) {
      if (!sw.template) throw new ServiceError(manualWords(sw.after.kind))
      path = await sets.make(sw, sw.template)
      switches.show(sw, { set: { name: setNameOfPath(path), path, fresh: true } })
    }
    if (!switches.isWanted(sw)) throw new OpenCancelled()
    await this.control.open(sw, path, running)
    return path
  }

  private failed(sw: SwitchPlan, error: unknown): void {
    const { log, store } = this.ctx
    const { switches } = this.deps
    const room = sw.session.id
    if (error instanceof LiveStillOpen) {
      log.warn("Live didn't close for another Live to start", { room })
      return switches.showStillOpen(sw)
    }
    switches.end(sw)
    if (error instanceof OpenCancelled) {
      const closing = sw.view.stage === 'closing'
      log.info(`stopped waiting for Live to ${closing ? 'close' : 'open a Set'}`, { room })
    } else if (error instanceof OpenTimedOut) {
      log.warn("Live didn't open a session's Set in time", { room })
      store.notice(timedOutNotice(sw))
    } else {
      log.warn("Live wasn't switched to a session's Set", { room, error: messageOf(error) })
      throw refusalOf(sw, error)
    }
  }

  private assertSwitched({ need, program }: SwitchTarget): void {
    const { live, log } = this.ctx
    const refusal = live.welcome && refusalFor(need, refOf(live.welcome))
    if (refusal)
      log.warn("the Live started for a session can't open it", { program, code: refusal.code })
    refuse(refusal)
  }

  private async enter({ session, after }: SwitchRequest, options: JoinOptions): Promise<void> {
    const { hosting, joining, hostWait } = this.deps
    if (after.kind === 'join') return joining.join(after.link, options)
    if (after.kind === 'rejoin') return hostWait.joinWhenThere(session, after.link, options)
    const reopen = await this.ctx.records.hosted.find(session.id)
    if (!reopen) throw new ServiceError(NOT_LISTED)
    return hosting.host({ reopen, take: options.take === true })
  }
}
