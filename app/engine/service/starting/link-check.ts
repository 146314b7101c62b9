// What a session link leads to, and which Set joining it would use.
import { messageOf } from '@vantoro/core'
import { isPrivateAddress, parseInvite, parseLink, shareSite } from '../../access/index.ts'
import type { LinkParts } from '../../access/index.ts'
import type { Welcome } from '../../live/index.ts'
import { UNTITLED, setNameOfPath } from '../../session/index.ts'
import { isWithoutHelper, liveSupportRefusal } from '../../setup/index.ts'
import type { LiveNeed } from '../../setup/index.ts'
import {
  RelayApi,
  RelayUnreachableError,
  SessionGoneError,
  checkSession,
  isLocalUrl,
  isLoopbackUrl,
} from '../../storage/index.ts'
import type { SessionCheck } from '../../storage/index.ts'
import { ServiceError, friendly } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { OpenSet } from '../home/open-set.ts'
import type { RecentSessions } from '../home/recent-sessions.ts'
import { addressOf } from '../records/records.ts'
import type { Songs } from '../home/songs.ts'
import { refOf, refusalFor } from '../live/known-lives.ts'
import type { KnownLives } from '../live/known-lives.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import type { LinkPreview } from '../types/index.ts'
import { canResume } from './set-backup.ts'
import type { StartGuards } from './start-guards.ts'

/**
 * Into the open Set; or Live first opens the session's own Set ("copy") or a new one, which the person
 * has to make ("manual") where the app can't. `closes` names an open Set that holds something, and with
 * `take` an empty one takes the session's version as it is.
 */
export type JoinPlan =
  | { kind: 'into'; take: boolean }
  | { kind: 'copy'; path: string; closes?: string }
  | { kind: 'new' | 'manual'; closes?: string }

/** Its relay runs in this very app, while the session is hosted. */
const OWN_SESSION =
  'You host this session yourself. Open it from your recent sessions: then this link works for the others.'

export interface LinkCheckDeps {
  guards: Pick<StartGuards, 'assertFits'>
  lives: Pick<KnownLives, 'referenceLive' | 'switchRefusal'>
  openSet: Pick<OpenSet, 'standsTo' | 'formerOf'>
  recent: Pick<RecentSessions, 'loadRecent'>
  songs: Pick<Songs, 'ask' | 'recordWithSet' | 'recordsOf'>
  watcher: Pick<LiveWatcher, 'openSetEmpty'>
}

export const needOf = ({
  kind,
  liveMajor,
}: Pick<SessionCheck, 'kind' | 'liveMajor'>): LiveNeed => ({
  kind,
  major: liveMajor,
})

/** What was private may be read by whoever runs the relay that it crossed, once it is hosted there. */
const isElsewhere = (address: string, { server }: LinkParts): boolean =>
  URL.parse(address)?.host !== URL.parse(server)?.host ||
  (isPrivateAddress(address) && !isPrivateAddress(server))

export class LinkCheck implements Flow {
  readonly calls: CallTable = { 'session.check': ({ link }) => this.check(link) }

  private readonly ctx: ServiceContext
  private readonly deps: LinkCheckDeps

  constructor(ctx: ServiceContext, deps: LinkCheckDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  linkOf(text: unknown): { link: LinkParts; host?: string } {
    const invite = parseInvite(text)
    if (invite?.kind === 'session') return invite
    if (invite)
      throw new ServiceError(
        'That link is an invite to Vantoro, not to a session: click it to open it.',
      )
    const site = shareSite(this.ctx.computer.env)
    const form = site ? `${site}/join#l=…` : 'http://…/r/…#k=…'
    throw new ServiceError(`That isn't a Vantoro invite link. It looks like ${form}`)
  }

  async check(text: unknown): Promise<LinkPreview> {
    const { hooks, live, events } = this.ctx
    const { link } = this.linkOf(text)
    const found = await this.checkLink(link)
    const { welcome } = live
    const need = needOf(found)
    const outlook = await (welcome
      ? this.withLive(link, found, welcome)
      : this.withoutLive(link, need))
    const blocked = await hooks.storage.missingNow()
    events.emit('linkChecked', link, found.people)
    return {
      name: found.name,
      server: URL.parse(link.server)?.host ?? link.server,
      local: isLocalUrl(link.server),
      ...(isPrivateAddress(link.server) && { private: true }),
      peers: found.peers,
      who: found.people,
      resume: false,
      access: found.role ?? 'editor',
      kind: found.kind,
      liveMajor: found.liveMajor,
      ...(blocked && { blocked: 'storage' }),
      ...outlook,
      // What a viewer did offline isn't merged.
      ...(found.role === 'viewer' && { resume: false }),
    }
  }

  async checkLink(link: LinkParts): Promise<SessionCheck> {
    try {
      return await checkSession(link, new RelayApi(link.server, { computer: this.ctx.computer }))
    } catch (error) {
      if (error instanceof SessionGoneError) await this.forgetGone(link)
      const isUnreachable = error instanceof RelayUnreachableError
      const own = isUnreachable && (await this.ctx.records.hosted.find(link.room))
      if (own && (own.private || isLoopbackUrl(own.server))) throw new ServiceError(OWN_SESSION)
      throw friendly(error)
    }
  }

  async checkJoinable(link: LinkParts, welcome: Welcome | null): Promise<SessionCheck> {
    const found = await this.checkLink(link)
    this.deps.guards.assertFits(needOf(found), welcome)
    return found
  }

  async joinPlan(
    link: LinkParts,
    { comesAsSet }: Pick<SessionCheck, 'comesAsSet'>,
    welcome: Welcome,
  ): Promise<JoinPlan> {
    const { room } = link
    await this.deps.songs.ask(link)
    const { switcher } = this.ctx.hooks
    const { set } = welcome
    const stands = await this.deps.openSet.standsTo(room, welcome)
    if (stands === 'own') return { kind: 'into', take: false }
    const empty = !set.path && (await this.deps.watcher.openSetEmpty())
    const closes = empty ? {} : { closes: set.name || UNTITLED }
    const path = await switcher.locateSessionSet(room)
    if (path) return { kind: 'copy', path, ...closes }
    const canMake = await switcher.canMakeSet(welcome)
    const opens =
      canMake && (isWithoutHelper(welcome) || comesAsSet || (await switcher.asksOfOtherSet(room)))
    // From a template that was saved from the session's Set: what it lacks, nobody has deleted.
    if (empty && !opens) return { kind: 'into', take: stands === 'copy' }
    return { kind: canMake ? 'new' : 'manual', ...closes }
  }

  /** An old link of a session that got new keys leaves the record with the new key alone. */
  async forgetGone({ room, key }: LinkParts): Promise<void> {
    const { records, log } = this.ctx
    const record = await records.joined.find(room)
    if (!record || parseLink(record.link)?.key !== key) return
    log.info("a joined session's link doesn't open it any more: forgotten", { room })
    await records.joined.forget(room).catch(() => {})
    await this.deps.recent.loadRecent()
  }

  private async withLive(
    link: LinkParts,
    found: SessionCheck,
    welcome: Welcome,
  ): Promise<Partial<LinkPreview>> {
    const refusal = refusalFor(needOf(found), refOf(welcome))
    const refused = refusal && { refused: refusal.message }
    const plan = await this.joinPlan(link, found, welcome).catch((error: unknown) => {
      this.ctx.log.warn("couldn't tell which Set joining uses", { error: messageOf(error) })
    })
    if (!plan) return { ...refused }
    if (plan.kind !== 'into') {
      const { kind, closes } = plan
      const set = plan.kind === 'copy' && setNameOfPath(plan.path)
      return { ...refused, opens: { kind, ...(set && { set }), ...(closes && { closes }) } }
    }
    const { name, path, room } = welcome.set
    const former = await this.deps.openSet.formerOf(link.room, welcome)
    const resume = await canResume(this.ctx, former ?? link.room, welcome)
    const replaces = !resume && (path || room === link.room) && (name || UNTITLED)
    const [known] = former ? await this.deps.songs.recordsOf(former) : []
    const address = known && addressOf(known)
    return {
      ...refused,
      resume,
      ...(replaces && { replaces }),
      ...(address && isElsewhere(address, link) && { former: address }),
    }
  }

  private async withoutLive(link: LinkParts, need: LiveNeed): Promise<Partial<LinkPreview>> {
    const { lives } = this.deps
    const opens = await this.ctx.hooks.switcher.startingPlan(link)
    if (!opens) return {}
    const refused = liveSupportRefusal(lives.referenceLive()?.version) ?? lives.switchRefusal(need)
    return { opens, ...(refused && { refused }) }
  }
}
