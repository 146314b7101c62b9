// Joining a link into the Set that is open in Live.
import { messageOf, textOf } from '@vantoro/core'
import { formatLink } from '../../access/index.ts'
import type { LinkParts } from '../../access/index.ts'
import { samePath } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { SessionGoneError } from '../../storage/index.ts'
import type { SessionCheck } from '../../storage/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { OpenSet } from '../home/open-set.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import type { SessionRunner } from '../running/session-runner.ts'
import { BRINGING_STEP } from '../texts/join-copy.ts'
import { baseName, manualWords } from '../texts/session-texts.ts'
import type { LinkCheck } from './link-check.ts'
import { backUpOriginal, canResume } from './set-backup.ts'
import type { StartGuards } from './start-guards.ts'

const CHECKING_STEP = 'Checking the link…'

export interface JoinOptions {
  /** The path of a Set that was just opened as this session's own. */
  own?: string
  /** The open Set was just made for the session, and takes its version without a question. */
  take?: boolean
  /** The host was waited for since then, and the person may have worked in the Set. */
  waited?: boolean
  /** The person wants the open Set, a copy of the session's, merged. */
  merge?: boolean
  /** The preview told the person that the open Set is joined into. */
  dialog?: boolean
  /** The link was checked just now. */
  found?: SessionCheck
}

export interface JoinDeps {
  guards: Pick<StartGuards, 'assertStorage' | 'assertFree' | 'assertIdle' | 'assertUpdated'>
  links: Pick<LinkCheck, 'linkOf' | 'checkJoinable' | 'joinPlan' | 'forgetGone'>
  openSet: Pick<OpenSet, 'formerOf'>
  watcher: Pick<LiveWatcher, 'stopWatcher' | 'openSetEmpty'>
  runner: Pick<SessionRunner, 'run' | 'startFailed'>
}

export class JoinFlow implements Flow {
  readonly calls: CallTable = {
    'session.join': ({ link }) => {
      this.ctx.hooks.switcher.endWait()
      return this.joinLink(textOf(link))
    },
  }

  private readonly ctx: ServiceContext
  private readonly deps: JoinDeps

  constructor(ctx: ServiceContext, deps: JoinDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  /** Also resolves when the person kept their Set, or left meanwhile. */
  async join(text: string, options: JoinOptions = {}): Promise<void> {
    const { links, runner } = this.deps
    await this.deps.guards.assertStorage('join')
    const { welcome, link, host } = this.passGuards(text)
    this.step(CHECKING_STEP)
    try {
      await this.start(link, host, welcome, options)
    } catch (error) {
      if (error instanceof SessionGoneError) await links.forgetGone(link)
      runner.startFailed(error)
    }
  }

  private async joinLink(text: string, agreed = false): Promise<void> {
    const { guards, links } = this.deps
    const { switcher } = this.ctx.hooks
    await guards.assertStorage('join')
    guards.assertFree()
    const join = (): Promise<void> => this.joinLink(text, true)
    if (!agreed && (await switcher.asksAddress(links.linkOf(text).link, join))) return
    if (!this.ctx.live.welcome) return switcher.joinStartingLive(text)
    const { welcome, link } = this.passGuards(text)
    switcher.endSwitch()
    this.step(CHECKING_STEP)
    const look = async () => {
      const found = await links.checkJoinable(link, welcome)
      return { found, plan: await links.joinPlan(link, found, welcome) }
    }
    const { found, plan } = await look().finally(() => this.ctx.store.clearPending())
    if (plan.kind === 'into') return this.join(text, { dialog: true, take: plan.take, found })
    if (plan.kind === 'manual') throw new ServiceError(manualWords('join'))
    return switcher.joinInOtherSet(text, found, plan, welcome)
  }

  private passGuards(text: string) {
    const { guards, links } = this.deps
    const welcome = guards.assertIdle()
    guards.assertUpdated()
    return { welcome, ...links.linkOf(text) }
  }

  private async start(
    link: LinkParts,
    host: string | undefined,
    welcome: Welcome,
    options: JoinOptions,
  ) {
    const { ctx, deps } = this
    const { computer, records } = ctx
    const { server, room, key } = link
    const { name, kind, liveMajor, role, people } =
      options.found ?? (await deps.links.checkJoinable(link, welcome))
    const record = await records.joined.find(room)

    const { path, name: setName, room: mark } = welcome.set
    const isOpen = (other: string | undefined): boolean =>
      !!path && !!other && samePath(path, other, computer.platform)
    const [marked, recorded] = [mark === room, isOpen(record?.set)]
    const former = await deps.openSet.formerOf(room, welcome)
    if (path && !marked && !recorded && !former && !isOpen(options.own)) {
      throw new ServiceError(
        `“${setName || baseName(path)}” is another project, so Vantoro doesn't join a session into it. ${manualWords('join')}`,
      )
    }
    const madeForIt = Boolean(options.take || (record?.fresh && recorded))
    const justMade = options.take && !options.waited
    const take = justMade || (madeForIt && (marked || (await deps.watcher.openSetEmpty())))
    const start = take ? 'take' : (await canResume(ctx, former ?? room, welcome)) ? 'resume' : 'ask'

    this.step('Joining…')
    deps.watcher.stopWatcher()
    const atRisk = !justMade && (options.merge || start !== 'resume')
    const backedUp = path && atRisk ? await backUpOriginal(ctx, path) : undefined

    const joined = {
      link: formatLink(server, room, key),
      room,
      name,
      server,
      kind,
      liveMajor,
      ...(host && { host }),
    }
    // A mark left by an earlier, unfinished start would let a later join overwrite offline work.
    const fresh = madeForIt && path ? true : undefined
    await records.joined
      .merge({ ...joined, usedAt: computer.clock.now() }, { set: path, fresh })
      .catch((error: unknown) =>
        ctx.log.warn("couldn't update the session's record", { error: messageOf(error) }),
      )

    this.step(BRINGING_STEP)
    await deps.runner.run({
      link,
      name,
      access: role,
      hostName: host,
      shownHost: host ?? people.find((person) => person.host)?.name,
      former: take ? undefined : former,
      take,
      ownWork: madeForIt && !take,
      agreed: Boolean(options.dialog && start === 'ask' && path && !marked && !recorded && !former),
      backedUp,
    })
  }

  private step(text: string): void {
    this.ctx.store.setPending('join', text)
  }
}
