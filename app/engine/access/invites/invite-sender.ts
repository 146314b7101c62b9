// Sends invites, sealed for each of the invitee's computers, and remembers whom they went to.
import { messageOf } from '@vantoro/core'
import { AccountError, refusedWith, seal } from '../account/index.ts'
import type { AccountManager, RecentPerson } from '../account/index.ts'
import { accountToken } from '../people/index.ts'
import { identityText } from './invite-inbox.ts'
import type { InboxOptions } from './invite-inbox.ts'

const RECENT_MS = 60_000
const KEPT_PER_ROOM = 100

export interface InviteRequest {
  email: string
  access: 'edit' | 'view'
  link: string
  /** The session's name. */
  session: string
  /** The service mails the link itself, and so sees it. */
  emailLink: boolean
  room: string
  /** The tokens of the accounts that the host has banned. */
  banned: readonly string[]
}

export interface InviteSendResult {
  status: 'sent' | 'emailed' | 'no-account' | 'no-devices'
  name?: string
}

export interface SentInvite extends Pick<InviteRequest, 'email' | 'access'> {
  id: string
  /** The invitee's user id. */
  account: string
}

export interface RenewedInvite {
  invite: SentInvite
  /** Absent when it couldn't be sent. */
  result?: InviteSendResult
}

export class InviteSender {
  private readonly account: AccountManager
  private readonly options: InboxOptions
  private readonly sent = new Map<string, SentInvite[]>()
  private renewing: Promise<unknown> = Promise.resolve()
  private people: { identity: string; at: number; list: RecentPerson[] } | undefined

  constructor(account: AccountManager, options: InboxOptions) {
    this.account = account
    this.options = options
  }

  async recent(): Promise<RecentPerson[]> {
    const [identity, at] = [identityText(this.account), this.options.clock.now()]
    if (!identity) return []
    if (this.people?.identity === identity && at - this.people.at < RECENT_MS)
      return this.people.list
    const people = await this.account.withCloud((api) => api.recentPeople())
    this.people = { identity, at, list: people.map(({ account: _, ...person }) => person) }
    return this.people.list
  }

  async send(request: InviteRequest): Promise<InviteSendResult> {
    const { email, session: sessionName, access, link } = request
    if (!this.account.signedIn)
      throw new AccountError('Sign in to Vantoro to invite people by email.', 'sign_in_required')
    this.people = undefined
    if (request.emailLink) {
      await this.account.withCloud((api) => api.sendInvite({ email, sessionName, access, link }))
      return { status: 'emailed' }
    }
    try {
      return await this.sendSealed(request)
    } catch (error) {
      if (!refusedWith(error, 'stale_devices')) throw error
      return this.sendSealed(request)
    }
  }

  /** The invites to the room that went to the account with this token. Gives the addresses of those that were withdrawn. */
  async withdrawFor(room: string, token: string): Promise<string[]> {
    const all = this.sentTo(room)
    const theirs = all.filter(({ account }) => accountToken(room, account) === token)
    this.sent.set(
      room,
      all.filter((invite) => !theirs.includes(invite)),
    )
    const withdrawn: string[] = []
    for (const { id, email } of theirs) {
      try {
        if (await this.account.withCloud((api) => api.withdrawInvite(id))) withdrawn.push(email)
      } catch (error) {
        this.options.log.info("an invite couldn't be withdrawn", { error: messageOf(error) })
      }
    }
    return withdrawn
  }

  sentTo(room: string): readonly SentInvite[] {
    return this.sent.get(room) ?? []
  }

  /** What an earlier run of the app sent. */
  restore(room: string, sent: readonly SentInvite[]): void {
    if (!this.sent.has(room)) this.sent.set(room, [...sent])
  }

  /** The room has new links: whoever hasn't answered an invite yet gets another one. */
  renew(room: string, requestFor: (invite: SentInvite) => InviteRequest): Promise<RenewedInvite[]> {
    const renewed = this.renewing.then(() => this.renewAll(room, requestFor))
    this.renewing = renewed
    return renewed
  }

  private async renewAll(room: string, requestFor: (invite: SentInvite) => InviteRequest) {
    const sent = this.sentTo(room)
    this.sent.delete(room)
    const renewed: RenewedInvite[] = []
    for (const invite of sent) {
      try {
        if (!(await this.account.withCloud((api) => api.withdrawInvite(invite.id)))) continue
        renewed.push({ invite, result: await this.send(requestFor(invite)) })
      } catch (error) {
        this.options.log.info("an invite wasn't sent anew", { error: messageOf(error) })
        renewed.push({ invite })
      }
    }
    return renewed
  }

  private async sendSealed(request: InviteRequest): Promise<InviteSendResult> {
    const { email, session, access, link, room, banned } = request
    const me = this.account.identity
    const { account, user, devices } = await this.account.withCloud((api) =>
      api.lookupInvitee(email),
    )
    if (!account || !user) return { status: 'no-account' }
    if (banned.includes(accountToken(room, user.id)))
      throw new AccountError(`${user.name} is banned from this session: lift the ban first.`)
    const payload = JSON.stringify({
      v: 1,
      link,
      session,
      host: me?.name,
      access,
      from: me?.userId,
      to: user.id,
    })
    const sealed = devices.flatMap(({ id, key }) => {
      try {
        return { device: id, ...seal(payload, key) }
      } catch {
        return []
      }
    })
    if (sealed.length === 0) return { status: 'no-devices', name: user.name }
    const { id } = await this.account.withCloud((api) =>
      api.sendInvite({ email, sessionName: session, access, sealed }),
    )
    const invite = { id, account: user.id, email, access }
    this.sent.set(room, [...this.sentTo(room), invite].slice(-KEPT_PER_ROOM))
    return { status: 'sent', name: user.name }
  }
}
