// The invites that wait for this computer: polled from the account service, and unsealed here.
import { Emitter, cleanText, isPictureHash, messageOf, parseJson } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { AccountError, hasTexts, open, refusedWith, textsOf } from '../account/index.ts'
import type { AccountInvite, AccountManager, AccountUser, SealedInvite } from '../account/index.ts'
import { parseLink } from '../links/index.ts'

const INVITE_POLL_MS = 20_000
const MAX_POLL_MS = 300_000
const MAX_SESSION_NAME = 120

const SENT_BEFORE = 'It was sent to your other computers, before this one could receive invites.'
const FOR_ANOTHER = "This computer can't open it (it was sealed for another of your computers)."
const SIGN_IN =
  'Sign in to Vantoro with the email address the invite was sent to, then open it again.'
const NOT_WAITING =
  "This invite isn't waiting for the account you're signed in with: it was answered, it expired, or it was sent to another email address."

export interface InviteView {
  id: string
  from: Omit<AccountUser, 'id'>
  /** The session's name. */
  session: string
  access: 'edit' | 'view'
  at: number
  expiresAt: number
  /** Why it can't be opened here. */
  unavailable?: string
}

/**
 * Holds either a link or the problem that stands in its way. The link stays out of the view and is
 * given only by `open`.
 */
interface InboxItem {
  invite: AccountInvite
  session: string
  link?: string
  problem?: string
}

export interface InboxOptions {
  clock: Clock
  log: Logger
  pollMs?: number | undefined
}

/** Empty while signed out. */
export const identityText = ({ identity }: AccountManager): string =>
  identity ? `${identity.userId} ${identity.deviceId}` : ''

/**
 * Leaves out the sender's id, and the picture too unless it is a valid hash.
 */
function viewOf({ invite, session, problem }: InboxItem): InviteView {
  const { id, access, createdAt: at, expiresAt } = invite
  const { id: _, picture, ...sender } = invite.from
  const from = { ...sender, ...(isPictureHash(picture) && { picture }) }
  return { id, from, session, access, at, expiresAt, ...(problem && { unavailable: problem }) }
}

/**
 * Polls for the signed-in identity's invites, unseals each once and emits `change` when the
 * visible list differs. Each fetch schedules the next when it ends, so requests don't pile up. A
 * change of identity empties the list, and an answer asked for under the old one is dropped.
 */
export class InviteInbox extends Emitter<{ change: [] }> {
  private readonly account: AccountManager
  private readonly options: InboxOptions
  private items = new Map<string, InboxItem>()
  private identity = ''
  /**
   * The last published view as JSON. It starts as the empty list, so an inbox with nothing in it
   * emits nothing.
   */
  private shown = '[]'
  private failures = 0
  private fetching: Promise<void> | undefined
  private cancelPoll: Cancel | undefined
  private stopFollowing: Cancel | undefined

  constructor(account: AccountManager, options: InboxOptions) {
    super()
    this.account = account
    this.options = options
  }

  start(): void {
    this.stopFollowing ??= this.account.on('change', () => this.follow())
    this.follow()
  }

  stop(): void {
    this.stopFollowing?.()
    // `schedule` checks this field, so a fetch that ends after `stop` sets no new timer.
    this.stopFollowing = undefined
    this.cancelPoll?.()
  }

  view(): InviteView[] {
    return [...this.items.values()].filter((item) => this.waits(item)).map(viewOf)
  }

  async refresh(): Promise<void> {
    // Joins a fetch under way. Its failure reaches the caller, while a signed-out account makes
    // this do nothing.
    if (this.account.signedIn) await (this.fetching ??= this.fetchList())
  }

  async open(id: string): Promise<{ invite: InviteView; link: string }> {
    if (!this.account.signedIn) throw new AccountError(SIGN_IN, 'sign_in_required')
    // The id may be newer than the last poll, so the service is asked once before the invite is
    // refused.
    if (!this.items.has(id)) await this.refresh()
    const item = this.items.get(id)
    if (!item || !this.waits(item)) throw new AccountError(NOT_WAITING)
    if (!item.link) throw new AccountError(item.problem ?? "This computer can't open this invite.")
    return { invite: viewOf(item), link: item.link }
  }

  async decline(id: string): Promise<void> {
    try {
      await this.account.withCloud((api) => api.answerInvite(id, 'decline'))
    } catch (error) {
      // An invite the service no longer has needs no answer, so it is forgotten as well. After
      // other failures it stays in the list.
      if (!refusedWith(error, 'not_found', 'expired')) throw error
    }
    this.forget(id)
  }

  /** Joining a session accepts the invites to it. */
  joined(room: string): void {
    for (const [id, { link }] of this.items) {
      // Only unsealed invites can match, since the room is read from the link.
      if (!link || parseLink(link)?.room !== room) continue
      // Removed without waiting for the service. A Map allows deleting the current entry during a
      // loop.
      this.forget(id)
      this.account
        .withCloud((api) => api.answerInvite(id, 'accept'))
        .catch((error: unknown) =>
          this.options.log.info("couldn't mark an invite accepted", { error: messageOf(error) }),
        )
    }
  }

  forget(id: string): void {
    this.items.delete(id)
    this.publish()
  }

  private waits({ invite }: InboxItem): boolean {
    // At the very moment of `expiresAt` the invite no longer waits.
    return invite.expiresAt > this.options.clock.now()
  }

  private follow(): void {
    const identity = identityText(this.account)
    // The account also reports changes that leave the identity as it was, and those must not empty
    // the list.
    if (identity === this.identity) return
    this.identity = identity
    this.items.clear()
    this.failures = 0
    this.publish()
    this.schedule(0)
  }

  private schedule(ms: number): void {
    const { clock, log } = this.options
    // Cancels the earlier timer first, so at most one is waiting.
    this.cancelPoll?.()
    if (!this.stopFollowing || !this.account.signedIn) return
    const failed = (error: unknown) =>
      log.debug("couldn't ask for invites", { error: messageOf(error) })
    this.cancelPoll = clock.after(ms, () => void this.refresh().catch(failed), true)
  }

  private async fetchList(): Promise<void> {
    const asked = identityText(this.account)
    const current = () => asked === identityText(this.account)
    try {
      const invites = await this.account.withCloud((api) => api.invites())
      this.failures = 0
      if (!current()) return
      // An invite already known keeps its link or problem and isn't unsealed again, but its other
      // data, such as the expiry, comes from the new answer. One that is missing from the answer
      // drops out.
      const take = (invite: AccountInvite) => ({
        ...(this.items.get(invite.id) ?? this.unseal(invite)),
        invite,
      })
      this.items = new Map(invites.map((invite) => [invite.id, take(invite)]))
      this.publish()
    } catch (error) {
      this.failures++
      throw error
    } finally {
      this.fetching = undefined
      // The wait doubles with each failure in a row: 20,000 ms, then 40,000, 80,000 and 160,000.
      // After the fourth it would be 320,000, which the next line cuts to 300,000.
      const period = (this.options.pollMs ?? INVITE_POLL_MS) * 2 ** Math.min(this.failures, 4)
      // A changed identity is asked for at once, since this answer wasn't for it.
      this.schedule(current() ? Math.min(MAX_POLL_MS, period) : 0)
    }
  }

  private unseal(invite: AccountInvite): Omit<InboxItem, 'invite'> {
    const { id, sealed, from, sessionName } = invite
    const unavailable = (why: string) => ({
      session: sessionName,
      problem: `${why} Ask ${from.name} to invite you again.`,
    })
    if (!sealed) return unavailable(SENT_BEFORE)
    const payload = this.payloadOf(sealed, from.id)
    // A string names the step that failed, which goes to the log, while the person reads a plainer
    // reason.
    if (typeof payload !== 'string')
      return { link: payload.link, session: payload.session || sessionName }
    this.options.log.info("an invite doesn't open on this computer", { invite: id, step: payload })
    return unavailable(FOR_ANOTHER)
  }

  /** Or the step that failed. */
  private payloadOf(
    sealed: SealedInvite,
    sender: string,
  ): { link: string; session: string } | string {
    const { inviteKeys, accountId } = this.account
    if (!inviteKeys) return 'no key'
    let payload: unknown
    try {
      // This is the imported `open` that unseals a box, not the method above.
      payload = parseJson(open(sealed, inviteKeys).toString())
    } catch {
      return "doesn't open with this computer's key"
    }
    if (!hasTexts(payload, 'link') || payload.v !== 1 || !parseLink(payload.link))
      return "isn't an invite"
    // The sealed text names both accounts. They must be the one signed in here and the sender the
    // service gives, so a box made for another pair of accounts is refused even if the key opens
    // it.
    if (payload.to !== accountId || payload.from !== sender) return 'is for another account'
    const { session = '' } = textsOf(payload, 'session')
    return { link: payload.link, session: cleanText(session).slice(0, MAX_SESSION_NAME) }
  }

  private publish(): void {
    // Compares what is shown, not the items, so a poll that brings nothing new stays silent.
    const shown = JSON.stringify(this.view())
    if (shown === this.shown) return
    this.shown = shown
    this.emit('change')
  }
}
