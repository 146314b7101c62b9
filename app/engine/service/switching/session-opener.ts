// Opening a recent session or a link: which Set, in which Live, the session needs.
import { textOf } from '@vantoro/core'
import type { LinkParts } from '../../access/index.ts'
import type { Welcome } from '../../live/index.ts'
import { setNameOfPath } from '../../session/index.ts'
import { stampOf } from '../../sets/index.ts'
import { findFactorySet, sessionKindOf, sessionMajorOf } from '../../setup/index.ts'
import type { LiveNeed } from '../../setup/index.ts'
import { isLoopbackUrl } from '../../storage/index.ts'
import { ServiceError, unreachable } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext, SwitchHook } from '../base/index.ts'
import type { OpenSet } from '../home/open-set.ts'
import type { Songs } from '../home/songs.ts'
import type { KnownLives } from '../live/known-lives.ts'
import { needsOf } from '../records/match-set.ts'
import { addressOf, projectName } from '../records/records.ts'
import type { HostedRecord, JoinedRecord, SessionRecord } from '../records/records.ts'
import type { HostFlow } from '../starting/host-flow.ts'
import { needOf } from '../starting/link-check.ts'
import type { JoinPlan, LinkCheck } from '../starting/link-check.ts'
import type { StartGuards } from '../starting/start-guards.ts'
import type { LinkPreview } from '../types/index.ts'
import type { CurrentSwitch, FoundSession, SwitchRequest } from './current-switch.ts'
import type { HostWait } from './host-wait.ts'
import type { SessionSets } from './session-sets.ts'
import { NOT_LISTED } from './set-switcher.ts'
import type { SetSwitcher } from './set-switcher.ts'

export interface OpenerDeps {
  switches: Pick<CurrentSwitch, 'end' | 'endWait' | 'showStage'>
  switcher: Pick<SetSwitcher, 'prepareSwitch'>
  sets: Pick<SessionSets, 'locate' | 'follow' | 'record' | 'newerBeside'>
  openSet: Pick<OpenSet, 'standsTo'>
  songs: Pick<Songs, 'ask' | 'recordWithSet' | 'recordsOf'>
  hostWait: Pick<HostWait, 'joinWhenThere'>
  guards: StartGuards
  lives: Pick<KnownLives, 'refreshLives' | 'switchFor' | 'liveTarget'>
  links: Pick<LinkCheck, 'linkOf' | 'checkLink'>
  hosting: Pick<HostFlow, 'host'>
}

/** A new Set is called as the recorded one was, and never takes its place. */
const newSetFor = (
  name: string,
  recorded: string | undefined,
): Pick<SwitchRequest, 'newName' | 'avoid'> =>
  recorded ? { newName: setNameOfPath(recorded), avoid: [recorded] } : { newName: name, avoid: [] }

export class SessionOpener implements Flow, SwitchHook {
  readonly calls: CallTable = {
    'recent.open': ({ id, fresh }) => this.openRecent(textOf(id), fresh === true),
  }

  private readonly ctx: ServiceContext
  private readonly deps: OpenerDeps

  constructor(ctx: ServiceContext, deps: OpenerDeps) {
    this.ctx = ctx
    this.deps = deps
    ctx.hooks.switcher = this
  }

  /** With `fresh`, in a new Set in place of the session's own. */
  async openRecent(room: string, fresh = false): Promise<void> {
    const { records, live } = this.ctx
    const { guards, lives, switches } = this.deps
    await guards.assertStorage((await records.hosted.find(room)) ? 'host' : 'join')
    guards.assertUpdated()
    guards.assertFree()
    if (!live.welcome && !lives.liveTarget(null).program) guards.assertStartable()
    switches.end()
    await lives.refreshLives(false)
    const hosted = await records.hosted.find(room)
    if (hosted) return this.resumeHosted(hosted, fresh)
    const joined = await records.joined.find(room)
    if (!joined) throw new ServiceError(NOT_LISTED)
    return this.rejoin(joined, fresh)
  }

  endSwitch(): void {
    this.deps.switches.end()
  }

  endWait(): void {
    this.deps.switches.endWait()
  }

  /** Anybody can make a session of that id: on a click, the song would go to them. */
  async asksAddress({ room, server }: LinkParts, join: () => Promise<void>): Promise<boolean> {
    const found = await this.deps.songs.recordsOf(room)
    const addresses = found.flatMap((record) => [addressOf(record), record.server])
    // A session hosted without a network has only a loopback address, which leads nowhere from another computer.
    const known = addresses.find((one) => !isLoopbackUrl(one))
    if (!known || addresses.includes(server)) return false
    const name = projectName(found[0]!)
    const plan = this.deps.switches.showStage(
      { id: room, name, role: 'guest' },
      { stage: 'elsewhere', after: 'join', addresses: { known, opened: server } },
    )
    plan.confirmed = join
    return true
  }

  async locateSessionSet(room: string): Promise<string | null> {
    const { sets, songs } = this.deps
    return sets.locate(await songs.recordWithSet(room))
  }

  async asksOfOtherSet(room: string): Promise<boolean> {
    const made = await this.deps.songs.recordWithSet(room, 'made')
    return made !== undefined || this.mayBeRenamed(room)
  }

  private async mayBeRenamed(room: string): Promise<boolean> {
    const { sets, songs } = this.deps
    return (await sets.newerBeside(await songs.recordWithSet(room, 'same', true))) !== undefined
  }

  async canMakeSet(welcome: Welcome | null): Promise<boolean> {
    return (await findFactorySet(this.deps.lives.liveTarget(welcome).program)) !== undefined
  }

  notOffered(room: string): boolean {
    const { current, state } = this.ctx
    return (
      current?.link.room === room ||
      state.pending !== null ||
      (state.opened?.kind === 'session' && state.opened.room === room) ||
      state.recent.some(({ id, role }) => id === room && role === 'host')
    )
  }

  async startingPlan(link: LinkParts): Promise<LinkPreview['opens'] | null> {
    if (!this.ctx.state.live.canStart) return null
    await this.deps.songs.ask(link)
    const path = await this.locateSessionSet(link.room)
    if (path) return { kind: 'copy', set: setNameOfPath(path), starts: true }
    return { kind: (await this.canMakeSet(null)) ? 'new' : 'manual', starts: true }
  }

  async joinStartingLive(text: string): Promise<void> {
    const { guards, links, lives, sets, songs, switcher } = this.deps
    guards.assertUpdated()
    guards.assertStartable()
    const { link } = links.linkOf(text)
    this.endSwitch()
    await lives.refreshLives(false)
    const found = await links.checkLink(link)
    await songs.ask(link)
    const to = lives.switchFor(needOf(found))
    if (!to) guards.assertFits(needOf(found), null)
    const { request, joined } = await this.linkRequest(text, found)
    const path = await this.locateSessionSet(link.room)
    if (joined && path && path !== joined.set) await sets.record(request.session, path)
    this.ctx.log.info("joining a session: Live isn't running, so it starts with its Set", {
      room: link.room,
      set: path ? 'kept' : 'new',
    })
    return switcher.prepareSwitch(null, { ...request, path, to })
  }

  async joinInOtherSet(
    text: string,
    found: FoundSession,
    plan: Exclude<JoinPlan, { kind: 'into' }>,
    welcome: Welcome,
  ): Promise<void> {
    const { request, joined } = await this.linkRequest(text, found)
    const path = plan.kind === 'copy' ? plan.path : null
    if (path && path !== joined?.set) await this.deps.sets.record(request.session, path)
    return this.deps.switcher.prepareSwitch(welcome, { ...request, path, to: null }, false)
  }

  private async linkRequest(link: string, found: FoundSession) {
    const { room } = this.deps.links.linkOf(link).link
    const joined = await this.ctx.records.joined.find(room)
    const request: Omit<SwitchRequest, 'path' | 'to'> = {
      session: { id: room, name: found.name, role: 'guest' },
      after: { kind: joined ? 'rejoin' : 'join', link, found },
      ...newSetFor(found.name, joined?.set),
    }
    return { request, joined }
  }

  private async resumeHosted(hosted: HostedRecord, fresh: boolean): Promise<void> {
    const { switcher, hosting } = this.deps
    const { room, name } = hosted
    const { to, welcome } = this.liveFor(needsOf({ hosted }))
    const session = { id: room, name, role: 'host' } as const
    const { isOpen, ...set } = await this.setFor(session, hosted, fresh, welcome)
    if (isOpen && !to) return hosting.host({ reopen: hosted })
    const after = { kind: 'resume' } as const
    return switcher.prepareSwitch(welcome, {
      session,
      after,
      to,
      ...set,
      ...newSetFor(name, hosted.set),
    })
  }

  private async rejoin(joined: JoinedRecord, fresh: boolean): Promise<void> {
    const { switcher, hostWait } = this.deps
    const { room, link } = joined
    const found = await this.checkJoined(joined)
    const { to, welcome } = this.liveFor(needOf(found))
    const session = { id: room, name: found.name || joined.name, role: 'guest' } as const
    const { isOpen, ...set } = await this.setFor(session, joined, fresh, welcome)
    if (isOpen && !to) return hostWait.joinWhenThere(session, link)
    const after = { kind: 'rejoin', link, found } as const
    return switcher.prepareSwitch(welcome, {
      session,
      after,
      to,
      ...set,
      ...newSetFor(session.name, joined.set),
    })
  }

  /** The session's own Set, open in Live or in its file, or a new one. */
  private async setFor(
    session: SwitchRequest['session'],
    record: SessionRecord,
    fresh: boolean,
    welcome: Welcome | null,
  ): Promise<{ path: string | null; isOpen?: true; missing?: string | null }> {
    const { openSet, sets, songs } = this.deps
    if (fresh) return { path: null }
    if (welcome && (await openSet.standsTo(session.id, welcome)) === 'own')
      return { path: welcome.set.path ?? null, isOpen: true }
    const path = await sets.follow(
      session,
      record.set ? await songs.recordWithSet(record.room) : record,
    )
    if (path) return { path }
    // Another session has gone on in the file that is there, or the person is asked whether this one did in another file.
    const isNew = record.set
      ? (await stampOf(record.set)) || (await this.mayBeRenamed(record.room))
      : session.role === 'guest'
    if (isNew) return { path: null }
    this.ctx.log.info("a session's Set isn't where it was", { room: session.id, path: record.set })
    return { path: null, missing: record.set ?? null }
  }

  /** The record stands in for a relay that doesn't answer. */
  private async checkJoined({
    link,
    room,
    name,
    kind,
    liveMajor,
  }: JoinedRecord): Promise<FoundSession> {
    const { links } = this.deps
    try {
      return await links.checkLink(links.linkOf(link).link)
    } catch (error) {
      if (!unreachable(error)) throw error
      this.ctx.log.info("a joined session's server doesn't answer: its Set opens", { room })
      return { name, kind: sessionKindOf(kind), liveMajor: sessionMajorOf(liveMajor) }
    }
  }

  /** The Live that is connected, and the one to start in its place when it can't hold the session. */
  private liveFor(need: LiveNeed) {
    const { guards, lives } = this.deps
    const to = lives.switchFor(need)
    if (to) return { to, welcome: this.ctx.live.welcome }
    const welcome = guards.idleOrStartable()
    guards.assertFits(need, welcome)
    return { to, welcome }
  }
}
