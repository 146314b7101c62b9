// A session runs in the Set that Live has open. This switches Live to the session's own Set or to a new
// one, in another Live if need be, and then hosts or joins there.
import { messageOf } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'
import { UNTITLED, setNameOfPath } from '../../session/index.ts'
import { NewSetError, findFactorySet, isWithoutHelper } from '../../setup/index.ts'
import { ServiceError, refuse } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { refOf, refusalFor } from '../live/known-lives.ts'
import type { KnownLives, SwitchTarget } from '../live/known-lives.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import type { HostFlow } from '../starting/host-flow.ts'
import type { SessionRunner } from '../running/session-runner.ts'
import type { JoinFlow, JoinOptions } from '../starting/join-flow.ts'
import type { StartGuards } from '../starting/start-guards.ts'
import { manualWords } from '../texts/session-texts.ts'
import type { CurrentSwitch, SwitchPlan, SwitchRequest } from './current-switch.ts'
import type { HostWait } from './host-wait.ts'
import { LiveControl } from './live-control.ts'
import type { MergeableSets } from './mergeable-sets.ts'
import type { SessionSets } from './session-sets.ts'
import {
  LiveNotAsked,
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
  mergeable: Pick<MergeableSets, 'find' | 'noteAnswer' | 'noteOtherSong' | 'offerLater' | 'offered'>
  hostWait: Pick<HostWait, 'joinWhenThere'>
  guards: Pick<
    StartGuards,
    'assertStorage' | 'assertSwitchable' | 'assertLive' | 'assertIdle' | 'idleOrStartable'
  >
  lives: Pick<KnownLives, 'liveTarget'>
  watcher: Pick<LiveWatcher, 'bridge' | 'openSetEmpty'>
  hosting: Pick<HostFlow, 'host'>
  joining: Pick<JoinFlow, 'join'>
  runner: Pick<SessionRunner, 'leave'>
}

const pendingKind = ({ after }: SwitchPlan) => (after.kind === 'resume' ? 'host' : 'join')

export class SetSwitcher implements Flow {
  readonly calls: CallTable = {
    'opening.confirm': async ({ id, merge }) => {
      const { switches, mergeable } = this.deps
      const plan = switches.withId(id)
      const offered = merge === true && mergeable.offered(id)
      if (!plan && offered) return this.mergeAfterAll(offered)
      if (plan?.confirmed) {
        switches.end(plan)
        return plan.confirmed()
      }
      const { stage, merges } = plan?.view ?? {}
      // What they did in the song's own Set may be wanted all the same.
      const isNo = plan?.merges && merge === false && stage === 'ask'
      if (isNo && (await mergeable.noteOtherSong(plan.merges!))) {
        switches.end(plan)
        return this.prepareSwitch(this.ctx.live.welcome, plan, false)
      }
      // With a copy at hand, nothing else can be confirmed where the session's Set is missing.
      if (plan && merges && (merge === true || (stage === 'missing' && merge !== false)))
        await this.mergeSet(plan)
      else if (plan && (stage === 'ask' || stage === 'stillOpen')) {
        const own = this.ctx.live.welcome?.set.path
        await this.runSwitch(plan)
        // A page that doesn't know of merging has only said that Live may open the other Set.
        if (merge === undefined) mergeable.offerLater(plan, own)
      } else throw new ServiceError("That question isn't asked any more.")
      await mergeable.noteAnswer(plan, merge, stage)
    },
    'opening.cancel': ({ id }) => {
      const plan = this.deps.switches.withId(id)
      if (plan) this.deps.switches.cancel(plan)
    },
  }

  private readonly ctx: ServiceContext
  private readonly deps: SwitcherDeps
  private readonly control: LiveControl
  /** The notice about a Set that Live didn't open. */
  private unopened: string | undefined

  constructor(ctx: ServiceContext, deps: SwitcherDeps) {
    this.ctx = ctx
    this.deps = deps
    this.control = new LiveControl(ctx, deps)
    ctx.events.on('sessionStarted', () => ctx.store.dismiss(this.unopened))
  }

  /**
   * Without `ask` the person knows already which Set closes; a change of Live is still asked about, and
   * what becomes of an open copy of the session's Set.
   */
  async prepareSwitch(welcome: Welcome | null, request: SwitchRequest, ask = true): Promise<void> {
    const { switches, lives, watcher } = this.deps
    const { session, path, to, missing } = request
    const after = request.after.kind
    const found = request.after.kind === 'resume' ? undefined : request.after.found
    const empty = welcome !== null && !welcome.set.path && (await watcher.openSetEmpty())
    const merges = await this.deps.mergeable.find(request, empty ? null : welcome)
    const copy = merges && { merges: merges.name }
    if (missing !== undefined) {
      const view = { stage: 'missing' as const, after, ...(missing && { missing }), ...copy }
      return switches.show(switches.begin(request, view))
    }
    const template = path
      ? undefined
      : await findFactorySet((to ?? lives.liveTarget(welcome)).program)
    // Without the helper, Live saves no Set by itself: only one that has a file gets the samples beside it, and whole racks.
    const opens = template && (merges || isWithoutHelper(welcome) || found?.comesAsSet)
    if (!path && empty && !to && !opens) return this.enter(request, { take: true })
    if (!path && !template) {
      this.ctx.log.info("no new Set can be made here: Live's own new Set wasn't found")
      switches.showStage(session, { stage: 'manual', after })
      return
    }
    const plan = switches.begin(
      request,
      {
        stage: 'ask',
        after,
        set: path ? { name: setNameOfPath(path), path } : { name: session.name, fresh: true },
        ...(welcome ? !empty && { closes: welcome.set.name || UNTITLED } : { starts: true }),
        ...copy,
        ...(to && { switchTo: to.name }),
      },
      template,
    )
    plan.merges = merges
    if ((merges && !merges.isApart) || (welcome && ((ask && !empty) || to))) switches.show(plan)
    else await this.runSwitch(plan)
  }

  /** The session goes on meanwhile in its own Set: it is left only if Live can open the other one. */
  private async mergeAfterAll(offered: SwitchPlan): Promise<void> {
    const { guards, mergeable, runner, switches } = this.deps
    const { current, live } = this.ctx
    await guards.assertStorage(pendingKind(offered))
    guards.assertLive()
    if (current?.link.room === offered.session.id) await runner.leave()
    const { after, switchTo } = offered.view
    const closes = live.welcome?.set.name || UNTITLED
    const view = { stage: 'ask' as const, after, closes, ...(switchTo && { switchTo }) }
    const plan = switches.begin(offered, view)
    plan.merges = offered.merges
    await this.mergeSet(plan)
    await mergeable.noteAnswer(plan, true)
  }

  private async mergeSet(plan: SwitchPlan): Promise<void> {
    if (plan.merges?.path) return this.runSwitch(plan, plan.merges.path)
    this.deps.guards.assertIdle()
    this.deps.switches.end(plan)
    const own = this.ctx.live.welcome?.set.path
    return this.enter(plan, { ...(own && { own }), merge: true })
  }

  /** `merge` is the Set that is to be merged. */
  private async runSwitch(plan: SwitchPlan, merge?: string): Promise<void> {
    const { switches, guards } = this.deps
    let welcome: Welcome | null
    try {
      await guards.assertStorage(pendingKind(plan))
      if (plan.to) welcome = guards.assertSwitchable(plan.to)
      else welcome = plan.view.starts ? guards.idleOrStartable() : guards.assertIdle()
    } catch (error) {
      // A question that is shown stays for another try.
      if (this.ctx.state.opening !== plan.view) switches.end(plan)
      throw error
    }
    if (!switches.isWanted(plan)) return
    if (merge) {
      plan.path = merge
      plan.view.set = { name: setNameOfPath(merge), path: merge }
    }
    let own: string
    try {
      own = await this.switchLive(plan, welcome)
    } catch (error) {
      const isUnopened = error instanceof NewSetError || error instanceof LiveNotAsked
      const isNewOpen = welcome && !plan.path && !plan.to && !plan.view.closes
      if (!isUnopened || !isNewOpen) return this.failed(plan, error)
      const instead = "no Set was opened for the session: it comes into Live's new one"
      this.ctx.log.warn(instead, { error: messageOf(error) })
      switches.end(plan)
      return this.enter(plan, { take: true })
    }
    switches.end(plan)
    if (plan.to) this.assertSwitched(plan.to)
    await this.enter(plan, { own, take: !plan.path, merge: !!merge })
  }

  /** Gives the path of the Set that Live has open then. */
  private async switchLive(plan: SwitchPlan, welcome: Welcome | null): Promise<string> {
    const { store } = this.ctx
    const { switches, sets } = this.deps
    if (plan.to && welcome) {
      switches.show(plan, { stage: 'closing' })
      store.setPending(pendingKind(plan), 'Closing Live…')
      await this.control.closeForSwitch(plan, welcome, plan.to)
    }
    const running = plan.to ? null : welcome
    if (running) delete plan.view.starts
    switches.show(plan, { stage: 'opening', ...(!running && { starts: true }) })
    store.setPending(pendingKind(plan), openingStep(plan, !running))

    let { path } = plan
    if (!path) {
      if (!plan.template) throw new ServiceError(manualWords(plan.after.kind))
      path = await sets.make(plan, plan.template)
      switches.show(plan, { set: { name: setNameOfPath(path), path, fresh: true } })
    }
    if (!switches.isWanted(plan)) throw new OpenCancelled()
    await this.control.open(plan, path, running)
    return path
  }

  private failed(plan: SwitchPlan, error: unknown): void {
    const { log, store } = this.ctx
    const { switches } = this.deps
    const room = plan.session.id
    if (error instanceof LiveStillOpen) {
      log.warn("Live didn't close for another Live to start", { room })
      return switches.showStillOpen(plan)
    }
    switches.end(plan)
    if (error instanceof OpenCancelled) {
      const closing = plan.view.stage === 'closing'
      log.info(`stopped waiting for Live to ${closing ? 'close' : 'open a Set'}`, { room })
    } else if (error instanceof OpenTimedOut) {
      log.warn("Live didn't open a session's Set in time", { room })
      this.unopened = store.notice(timedOutNotice(plan))
    } else {
      log.warn("Live wasn't switched to a session's Set", { room, error: messageOf(error) })
      throw refusalOf(plan, error)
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
    const { take = false, merge = false } = options
    return hosting.host({ reopen, take, merge })
  }
}
