// One session as the service holds it: the `Session`, its published view, and its subscriptions.
import { SYNC_SWITCHES } from '@vantoro/core'
import type { Cancel, Emitter, Role } from '@vantoro/core'
import { formatLink, formatShareLink, isPrivateAddress, shareSite } from '../../access/index.ts'
import type { LinkParts, PassageHost } from '../../access/index.ts'
import type { SwitchesView } from '../../context/index.ts'
import { ActivityFeed, Session, StartQuiet } from '../../session/index.ts'
import type { ActivityInput, Actor, SessionOptions } from '../../session/index.ts'
import type { RelayStart } from '../../storage/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { HostedRecord, JoinedRecord } from '../records/records.ts'
import type { BackedUp } from '../starting/set-backup.ts'
import type { KeptSet } from '../texts/session-texts.ts'
import type { InviteLinks, NewNotice, SessionView } from '../types/index.ts'
import { People } from './people.ts'
import { SessionPhase } from './session-phase.ts'

export interface Hosted {
  /** Kept current when the Set is saved elsewhere or the keys change. */
  record: HostedRecord
  relay: RelayStart
  /** Of a private session. */
  passage: PassageHost | undefined
}

export interface SessionStart {
  link: LinkParts
  name: string
  /** Absent for a guest. */
  hosting?: Hosted
  access?: Role | undefined
  /** The host's name as the link carried it, and the one shown while joining. */
  hostName?: string | undefined
  shownHost?: string | undefined
  /** Of a new room: whether the Set's name becomes the session's title. */
  titleFromSet?: boolean | undefined
  /** Another session that the Set comes from. */
  former?: string | undefined
  /** The Set is a copy of that one's, and the new room's song another one. */
  newSong?: boolean
  /** The open Set takes the session's version without a question. */
  take: boolean
  /** The person has worked in the Set that was made for the session, before it was ever paired. */
  ownWork?: boolean
  /** The person agreed in the join dialog that their Set is replaced. */
  agreed?: boolean
  backedUp?: BackedUp | undefined
}

export interface RunParts {
  sessionOptions(run: RunningSession): SessionOptions
  nextActivityId(): string
}

export class RunningSession {
  readonly start: SessionStart
  readonly hosting: Hosted | undefined
  /** The state's `session` while this one runs; edited in place. */
  readonly view: SessionView
  readonly session: Session
  readonly phase: SessionPhase
  readonly people: People
  readonly quiet: StartQuiet
  /** Takes the newest key. */
  readonly link: LinkParts
  /** Where the Set's former state is, once the session's version has replaced it. */
  replaced: KeptSet | undefined

  private readonly ctx: ServiceContext
  private readonly feed: ActivityFeed
  private readonly cleanups: Cancel[] = []

  constructor(ctx: ServiceContext, start: SessionStart, parts: RunParts) {
    const { clock } = ctx.computer
    const { quietMs, maxMs } = ctx.options.startQuiet ?? {}
    this.ctx = ctx
    this.start = start
    this.hosting = start.hosting
    this.link = { ...start.link }
    this.quiet = new StartQuiet(clock.now(), quietMs, maxMs)
    this.feed = new ActivityFeed({ now: () => clock.now(), id: () => parts.nextActivityId() })
    this.view = this.firstView()
    this.session = new Session(parts.sessionOptions(this))
    this.phase = new SessionPhase(ctx, this)
    this.people = new People(ctx, this)
    this.refreshInvite()
  }

  get isCurrent(): boolean {
    return this.ctx.current === this
  }

  /** As its guests know it. */
  get address(): string {
    if (!this.hosting) return this.link.server
    const { record, relay } = this.hosting
    return record.private ? record.server : relay.inviteUrl
  }

  /** This computer's person, in the activity list. */
  get me(): Actor {
    return { ...this.ctx.state.profile, me: true }
  }

  /** Subscribes until the session is left. Whatever the listener changes in the view is published. */
  on<Events extends Record<keyof Events, unknown[]>, Name extends keyof Events>(
    source: Emitter<Events>,
    event: Name,
    listener: (...args: Events[Name]) => void,
  ): void {
    const handle = (...args: Events[Name]): void => {
      listener(...args)
      this.ctx.store.changed()
    }
    this.defer(source.on(event, handle))
  }

  /** Runs when the session is left, or its start has failed. */
  defer(cleanup: Cancel): void {
    this.cleanups.push(cleanup)
  }

  unwire(): void {
    for (const cleanup of this.cleanups.splice(0)) cleanup()
  }

  /** What is `own` is left out while the session starts: the start did it, not the person. */
  pushActivity(input: ActivityInput, own = false): void {
    if (input.kind === 'edit' && input.lines.length === 0) return
    if (own && this.quiet.own(this.ctx.computer.clock.now())) return
    this.feed.add(input)
    this.ctx.store.changed()
  }

  /** A line of the session's own in the activity list. */
  tell(text: string, own = false): void {
    this.pushActivity({ kind: 'session', text }, own)
  }

  /** It goes when the session is left. */
  notice(notice: NewNotice): string {
    return this.ctx.store.notice(notice, true)
  }

  /** After the profile's name or colour changed. */
  shareIdentity(): void {
    const { name, color } = this.ctx.state.profile
    this.session.client.setIdentity(name, color)
    this.people.updatePeers()
    this.refreshInvite()
  }

  /** The links name this computer's address, where its own app runs the relay. */
  async renewInvite(): Promise<void> {
    const { record, relay } = this.hosting ?? {}
    if (!relay?.readInviteUrl || record?.private) return
    const url = await relay.readInviteUrl().catch(() => undefined)
    if (!url || url === relay.inviteUrl) return
    relay.inviteUrl = url
    this.refreshInvite()
    this.noteInviteUrl()
    this.ctx.store.changed()
  }

  /** Whoever has a link with the former address would wait for ever. */
  noteInviteUrl(): void {
    const { record, relay } = this.hosting!
    const { inviteUrl } = record
    record.inviteUrl = relay.inviteUrl
    if (!inviteUrl || inviteUrl === relay.inviteUrl) return
    this.notice({
      level: 'warning',
      title: 'Your invite link has changed',
      body: 'The session has another address now: the link that you sent before no longer works. Send the new one to whoever joins.',
    })
  }

  refreshInvite(): void {
    const { view, hosting } = this
    const { state, computer, store } = this.ctx
    const direct = this.directLinks()
    const site = shareSite(computer.env)
    const meta = { name: view.name, host: hosting ? state.profile.name : this.start.hostName }
    const share = site && {
      ...(direct.edit && { edit: formatShareLink(direct.edit, meta, site) }),
      ...(direct.view && { view: formatShareLink(direct.view, meta, site) }),
    }
    view.invite = { ...direct, ...(share && { share }) }
    store.changed()
  }

  /** Brings the session's entry in hosted.json or joined.json up to date. */
  async remember(set?: string): Promise<void> {
    const { records, computer } = this.ctx
    const usedAt = computer.clock.now()
    if (this.hosting) {
      if (set) this.hosting.record.set = set
      await records.hosted.replace({ ...this.hosting.record, usedAt })
    } else {
      const record = { ...this.joinedRecord(usedAt), ...(set && { set }) }
      // What is done in a paired Set is the person's work, also if they leave before the start has finished.
      await records.joined.merge(record, this.phase.ready ? { fresh: undefined } : {})
    }
    await this.noteSave()
  }

  /** By its last save the Set is known again, should it lie elsewhere the next time. */
  async noteSave(): Promise<void> {
    const saved = await this.ctx.records.noteSave(this.link.room)
    if (saved && this.hosting) this.hosting.record.saved = saved
  }

  private joinedRecord(usedAt: number): JoinedRecord {
    const { server, room, key } = this.link
    const [host, kind] = [this.start.hostName, this.session.kind]
    const link = formatLink(server, room, key)
    return {
      link,
      room,
      name: this.view.name || room,
      server,
      ...(host && { host }),
      ...(kind && { kind }),
      usedAt,
    }
  }

  private directLinks(): InviteLinks {
    const { room, key } = this.link
    if (!this.hosting)
      return {
        [this.view.access === 'viewer' ? 'view' : 'edit']: formatLink(this.address, room, key),
      }
    // Whoever came while the song is on its way would get it as another one, without what they did to it at home.
    if (this.start.former && !this.phase.ready && !this.session.isFormerKnown) return {}
    const { editorKey, viewerKey } = this.hosting.record
    return {
      edit: formatLink(this.address, room, editorKey),
      view: formatLink(this.address, room, viewerKey),
    }
  }

  private firstView(): SessionView {
    const { link, name, hosting, access = 'editor', shownHost: host } = this.start
    const { state, computer } = this.ctx
    return {
      id: link.room,
      name: name || link.room,
      role: hosting ? 'host' : 'guest',
      access,
      ...(!hosting && { joining: { stage: 'connecting', ...(host && { host }) } }),
      invite: {},
      relay: {
        url: link.server,
        local: Boolean(hosting?.relay.embedded),
        status: 'connecting',
        ...((hosting?.passage || isPrivateAddress(link.server)) && { private: true }),
      },
      sync: 'connecting',
      peers: [],
      activity: this.feed.items,
      conflicts: [],
      transfers: [],
      automation: { state: 'off' },
      switches: Object.fromEntries(
        SYNC_SWITCHES.map((switchName) => [switchName, { on: false }]),
      ) as SwitchesView,
      undo: { enabled: state.settings.undoMine, canUndo: false, canRedo: false },
      startedAt: computer.clock.now(),
    }
  }
}
