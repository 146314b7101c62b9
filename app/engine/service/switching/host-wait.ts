// Rejoining a session whose relay doesn't answer: the host is away, and is waited for.
import { messageOf } from '@vantoro/core'
import { isPrivateAddress, privateFailureOf } from '../../access/index.ts'
import type { LinkParts } from '../../access/index.ts'
import { RelayApi, checkSession } from '../../storage/index.ts'
import { unreachable } from '../base/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { JoinFlow, JoinOptions } from '../starting/join-flow.ts'
import type { LinkCheck } from '../starting/link-check.ts'
import type { Opening } from '../types/index.ts'
import type { CurrentSwitch, SwitchPlan } from './current-switch.ts'

const HOST_BACK_EVERY_MS = 3000
/** By then somebody who is a little late has come. */
const LONG_WAIT_MS = 120_000

export interface HostWaitDeps {
  switches: Pick<CurrentSwitch, 'showStage' | 'isWanted' | 'wait' | 'end'>
  links: Pick<LinkCheck, 'linkOf'>
  joining: Pick<JoinFlow, 'join'>
}

export class HostWait {
  private readonly ctx: ServiceContext
  private readonly deps: HostWaitDeps

  constructor(ctx: ServiceContext, deps: HostWaitDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  /** Resolves once the session is joined, or the wait has begun. */
  async joinWhenThere(
    session: Opening['session'],
    text: string,
    options: JoinOptions = {},
  ): Promise<void> {
    const { records, store, log } = this.ctx
    const { switches, links, joining } = this.deps
    try {
      return await joining.join(text, options)
    } catch (error) {
      // The host is there, and made new links: waiting would never end.
      if (!unreachable(error) || privateFailureOf(error)?.failure === 'door') throw error
    }
    const host = (await records.joined.find(session.id))?.host
    const plan = switches.showStage(session, {
      stage: 'waiting',
      after: 'rejoin',
      ...(host && { host }),
    })
    log.info("waiting for the session's host", { room: session.id })
    this.untilHostBack(plan, links.linkOf(text).link)
      .then((back) =>
        back ? this.joinWhenThere(session, text, { ...options, waited: true }) : undefined,
      )
      .catch((cause: unknown) => {
        const error = messageOf(cause)
        log.warn("couldn't rejoin once the session's host was back", { room: session.id, error })
        store.notice({ level: 'warning', title: `Couldn't rejoin “${session.name}”`, body: error })
      })
  }

  private async untilHostBack(plan: SwitchPlan, link: LinkParts): Promise<boolean> {
    const { switches } = this.deps
    const { options, computer, store } = this.ctx
    const { hostBackEveryMs = HOST_BACK_EVERY_MS } = options
    const { host = 'the host' } = plan.view
    const began = computer.clock.monotonic()
    let back = false
    let notice: string | undefined
    while (!back && switches.isWanted(plan)) {
      await switches.wait(hostBackEveryMs)
      if (!notice && computer.clock.monotonic() - began > LONG_WAIT_MS) {
        const body = `If the session is open already, your link no longer leads to it: ask ${host} for a new one.`
        notice = store.notice({ level: 'info', title: `Still waiting for ${host}`, body })
      }
      back = switches.isWanted(plan) && this.couldJoin() && (await this.hostAnswers(link))
    }
    // Also when it was given up while the relay was asked.
    const wanted = switches.isWanted(plan)
    switches.end(plan)
    store.dismiss(notice)
    if (!wanted) this.ctx.log.info("stopped waiting for the session's host", { room: link.room })
    return wanted
  }

  private couldJoin(): boolean {
    const { state, live, hooks } = this.ctx
    return (
      !state.pending &&
      live.welcome !== null &&
      !hooks.storage.missing &&
      !hooks.storage.placeChanging
    )
  }

  private async hostAnswers(link: LinkParts): Promise<boolean> {
    const { computer, hooks } = this.ctx
    if (isPrivateAddress(link.server) && (await hooks.hostThere(link).catch(() => null)) === false)
      return false
    return checkSession(link, new RelayApi(link.server, { computer })).then(
      () => true,
      (error: unknown) => !unreachable(error),
    )
  }
}
