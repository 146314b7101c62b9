// Invites by e-mail address: those that wait for this person, and those they send from a session.
import { messageOf, textOf } from '@vantoro/core'
import { InviteInbox, InviteSender, parseLink, refusedWith } from '../../access/index.ts'
import type { AccountManager, InviteRequest, SentInvite } from '../../access/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'
import type { OpenedLinks } from '../home/opened-links.ts'
import type { LinkCheck } from '../starting/link-check.ts'
import { inviteLink } from '../texts/session-texts.ts'
import type { RunningSession } from '../running/running-session.ts'
import type { CallResult, InvitedPerson, SessionView } from '../types/index.ts'
import type { ProfilePictures } from './profile-pictures.ts'

const ADDRESS = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>.]{2,}$/
const MAX_ADDRESS = 254
const MAX_INVITED = 20

const notByMail = (role: SessionView['role']): string =>
  `This session is hosted from ${role === 'host' ? 'this' : "the host's"} computer, so its link isn't sent through Vantoro's mail. Copy the link and send it yourself.`

const OLD_LINK =
  'The link mailed to them opens the session no more, as new invite links were made. If they have yet to join, invite them again.'
const NOT_SENT_AGAIN =
  'New invite links were made after somebody was removed, so nobody was sent theirs: invite again whoever is to come.'
const NOT_RENEWED =
  "New invite links were made, and theirs couldn't be sent to them: invite them again."

/** With the session's present link. */
function requestFor(
  { view, hosting }: RunningSession,
  email: string,
  wanted: 'edit' | 'view',
  emailLink = false,
): InviteRequest {
  const { link, access } = inviteLink(view, wanted)
  const banned = hosting?.record.banned?.map(({ token }) => token) ?? []
  return { email, access, link, session: view.name, emailLink, room: view.id, banned }
}

export interface InvitesDeps {
  account: AccountManager
  links: Pick<LinkCheck, 'check'>
  opened: Pick<OpenedLinks, 'show'>
  pictures: Pick<ProfilePictures, 'fetchCloudPicture'>
}

export class InvitesFlow implements Flow {
  readonly sender: InviteSender
  readonly calls: CallTable = {
    'invites.send': (params) => this.sendInvite(params),
    'invites.list': () => this.inbox.refresh().then(() => this.inbox.view()),
    'invites.open': async ({ id }) => {
      const { invite, link } = await this.inbox.open(textOf(id))
      return { link, invite, preview: await this.deps.links.check(link) }
    },
    'invites.decline': ({ id }) => this.inbox.decline(textOf(id)),
    'people.recent': () => this.sender.recent(),
  }
  readonly onStart = { account: () => this.inbox.start() }
  readonly onStop = { timers: () => this.inbox.stop() }

  private readonly ctx: ServiceContext
  private readonly deps: InvitesDeps
  private readonly inbox: InviteInbox

  constructor(ctx: ServiceContext, deps: InvitesDeps) {
    const { state, store, events, log } = ctx
    const options = { clock: ctx.computer.clock, log, pollMs: ctx.options.invitePollMs }
    this.ctx = ctx
    this.deps = deps
    this.inbox = new InviteInbox(deps.account, options)
    this.sender = new InviteSender(deps.account, options)
    this.inbox.on('change', () => {
      state.invites = { incoming: this.inbox.view() }
      store.changed()
      for (const { from } of state.invites.incoming)
        if (from.picture) deps.pictures.fetchCloudPicture(from.picture)
    })
    events.on('sessionStarted', ({ link, hosting }) => {
      this.inbox.joined(link.room)
      this.sender.restore(link.room, hosting?.record.invites ?? [])
    })
    events.on('linksRenewed', (run) => void this.renewInvites(run))
    events.on('linkOpened', (opened) => {
      if (opened.kind === 'invite') void this.openInviteLink(opened.id, opened.invite)
    })
  }

  /** Turns the opened link of an invite into that of its session, if the person still looks at it. */
  private async openInviteLink(opening: number, id: string): Promise<void> {
    const { state, store } = this.ctx
    try {
      const { invite, link: text } = await this.inbox.open(id)
      const link = parseLink(text)
      if (link && state.opened?.id === opening)
        this.deps.opened.show({
          kind: 'session',
          link,
          name: invite.session,
          host: invite.from.name,
        })
    } catch (error) {
      if (state.opened?.id !== opening) return
      state.opened = null
      store.notice({ level: 'warning', title: "Couldn't open the invite", body: messageOf(error) })
    }
  }

  private async sendInvite(params: Params): Promise<CallResult<'invites.send'>> {
    const { current: run, log } = this.ctx
    if (!run)
      throw new ServiceError(
        "Start or join a session first: an invite is to the session you're in.",
      )
    const { view } = run
    const email = textOf(params.email).trim().toLowerCase()
    if (email.length > MAX_ADDRESS || !ADDRESS.test(email))
      throw new ServiceError("That doesn't look like an email address.")
    if (email === this.deps.account.identity?.email.toLowerCase())
      throw new ServiceError("That's your own email address.")
    const emailLink = params.emailLink === true
    const request = requestFor(run, email, params.access === 'view' ? 'view' : 'edit', emailLink)
    if (emailLink && view.relay.private) throw new ServiceError(notByMail(view.role))

    const result = await this.sender.send(request).catch((error: unknown) => {
      if (refusedWith(error, 'sign_in_required')) throw error
      log.info("an invite wasn't sent", { error: messageOf(error) })
      return { status: 'failed' as const, reason: messageOf(error) }
    })
    this.noteInvited(run, request, result)
    this.rememberSent(run)
    return result
  }

  /** They may wait for days, and new links must reach them. */
  private rememberSent(run: RunningSession): void {
    if (!run.hosting) return
    run.hosting.record.invites = [...this.sender.sentTo(run.link.room)]
    run
      .remember()
      .catch((error: unknown) =>
        this.ctx.log.warn("couldn't save who is invited", { error: messageOf(error) }),
      )
  }

  private noteInvited(
    run: RunningSession,
    { email, access }: Pick<InvitedPerson, 'email' | 'access'>,
    result: CallResult<'invites.send'>,
  ): void {
    const { computer, store } = this.ctx
    const { status } = result
    if (!run.isCurrent || status === 'no-account' || status === 'no-devices') return
    const others = (run.view.invited ?? []).filter((entry) => entry.email !== email)
    const entry = { ...result, status, email, access, at: computer.clock.now() }
    run.view.invited = [entry, ...others].slice(0, MAX_INVITED)
    store.changed()
  }

  /** The invites that wait hold the old link, which opens nothing any more. */
  private async renewInvites(run: RunningSession): Promise<void> {
    const { view } = run
    for (const mailed of view.invited ?? [])
      if (mailed.status === 'emailed')
        this.noteInvited(run, mailed, { status: 'failed', reason: OLD_LINK })
    const removed = run.hosting?.record.removed === true
    if (removed) run.hosting!.record.removed = false
    const again = ({ email, access }: SentInvite): InviteRequest => {
      // The new links may be there to keep that very person out.
      if (removed) throw new Error('somebody was removed from the session')
      return requestFor(run, email, access)
    }
    const reason = removed ? NOT_SENT_AGAIN : NOT_RENEWED
    for (const { invite, result } of await this.sender.renew(run.link.room, again))
      this.noteInvited(run, invite, result ?? { status: 'failed', reason })
    this.rememberSent(run)
  }
}
