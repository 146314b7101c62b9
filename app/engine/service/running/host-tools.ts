// What only a session's host can do: remove and ban people, lift bans, and replace the invite links.
import { messageOf, pause, textOf } from '@vantoro/core'
import type { ReplyMessage, SyncClient } from '@vantoro/core'
import { banView } from '../../access/index.ts'
import type { BanView, InviteSender } from '../../access/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { HostedRecord } from '../records/records.ts'
import type { InviteLinks } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

type Request = Parameters<SyncClient['request']>[0]

const REKEY_AGAIN_MS = 5000
const OLD_SERVER =
  "The session's server is older than this app, so it can't do that. Update Vantoro where it runs."

async function hostRequest(
  { session: { client } }: RunningSession,
  request: Request,
  unanswered?: () => void,
): Promise<ReplyMessage> {
  const wasSent = client.status === 'synced'
  const reply = await client.request(request).catch((error: unknown) => {
    if (wasSent) unanswered?.()
    throw new ServiceError(messageOf(error))
  })
  if (!reply.ok) throw new ServiceError(reply.message ?? "The session's server refused that.")
  return reply
}

export class HostTools implements Flow {
  readonly calls: CallTable = {
    'session.remove': ({ peerId, ban }) => this.removePeer(textOf(peerId), ban === true),
    'session.bans': () => this.keepBans({ t: 'bans' }),
    'session.unban': ({ id }) => this.keepBans({ t: 'unban', id: textOf(id) }),
    'session.rekey': () => this.rekey(this.hosting()),
  }

  private readonly ctx: ServiceContext
  private readonly invites: Pick<InviteSender, 'withdrawFor'>
  /** Its relay may have made new keys that never arrived here. */
  private keysLost: RunningSession | undefined

  constructor(ctx: ServiceContext, invites: Pick<InviteSender, 'withdrawFor'>) {
    this.ctx = ctx
    this.invites = invites
  }

  private hosting(): RunningSession {
    const run = this.ctx.current
    if (!run) throw new ServiceError("You're not in a session.")
    if (run.view.canRemove) return run
    throw new ServiceError(run.hosting ? OLD_SERVER : "Only the session's host can do that.")
  }

  private async removePeer(
    clientId: string,
    ban: boolean,
  ): Promise<{ banned: boolean; text: string }> {
    const run = this.hosting()
    const peer = run.session.client.peers.find((other) => other.clientId === clientId)
    if (!peer) throw new ServiceError("That person isn't in the session any more.")
    if (peer.host) throw new ServiceError("The session's host can't be removed.")
    run.people.removed.add(clientId)
    const reply = await hostRequest(run, { t: 'remove', clientId, ...(ban && { ban }) }).catch(
      (error: unknown) => {
        run.people.removed.delete(clientId)
        throw error
      },
    )
    if (ban) this.keepBans({ t: 'bans' }, reply.account).catch(() => {})
    if (!reply.account && run.hosting) {
      run.hosting.record.removed = true
      await this.remember(run, "couldn't save that somebody was removed")
    }

    const { name } = peer
    if (!reply.banned) {
      const text = ban
        ? `${name} was removed, but their app gave nothing to ban them by: make new invite links to keep them out.`
        : `${name} was removed. They can join again with the invite link.`
      return { banned: false, text }
    }
    const [invited] = reply.account
      ? await this.invites.withdrawFor(run.link.room, reply.account)
      : []
    // They may have said a friend's account.
    const invites = invited ? ` The invite you sent to ${invited} was withdrawn.` : ''
    run.notice({
      level: 'info',
      title: `${name} is banned`,
      body: "That keeps out the computer they used. With the invite link they could still come from another one. New invite links keep them out for good; friends who aren't here now then need the new link too.",
      action: { label: 'Make new links', command: 'session.rekey' },
    })
    return { banned: true, text: `${name} was removed and banned.${invites}` }
  }

  /** `newest`: the account token of the last ban. */
  private async keepBans(request: Request, newest?: string): Promise<BanView[]> {
    const run = this.hosting()
    const { bans = [] } = await hostRequest(run, request)
    run.view.bans = bans.map(banView)
    this.ctx.store.changed()
    if (run.hosting) await this.rememberBanned(run, run.hosting.record, newest)
    return run.view.bans
  }

  private async rememberBanned(run: RunningSession, record: HostedRecord, newest?: string) {
    const { bans = [] } = run.view
    const known = [...(record.banned ?? [])]
    const ban = newest && bans.at(-1)?.id
    if (ban) known.push({ ban, token: newest })
    const banned = known.filter((one) => bans.some(({ id }) => id === one.ban))
    if (!ban && banned.length === known.length) return
    record.banned = banned
    await this.remember(run, "couldn't save whom the session has banned")
  }

  private remember(run: RunningSession, failure: string): Promise<void> {
    return run
      .remember()
      .catch((error: unknown) => this.ctx.log.warn(failure, { error: messageOf(error) }))
  }

  private async rekey(run: RunningSession): Promise<InviteLinks> {
    const { keys } = await hostRequest(run, { t: 'rekey' }, () => this.rekeyAgain(run))
    this.keysLost = undefined
    if (!keys || !run.hosting) throw new ServiceError("The session's server didn't give new keys.")
    run.session.useKey(keys.editor)
    run.link.key = keys.editor
    Object.assign(run.hosting.record, { editorKey: keys.editor, viewerKey: keys.viewer })
    run.hosting.passage?.doorsChanged()
    await this.remember(run, "couldn't save the session's new keys")
    run.refreshInvite()
    run.tell("You made new invite links: the old ones don't work any more")
    this.ctx.events.emit('linksRenewed', run)
    const { share, ...direct } = run.view.invite
    return { ...direct, ...share }
  }

  /** With the old keys the session could never be opened again. */
  private async rekeyAgain(run: RunningSession): Promise<void> {
    if (this.keysLost === run) return
    this.keysLost = run
    while (this.keysLost === run && run.isCurrent) {
      await pause(this.ctx.computer.clock, REKEY_AGAIN_MS)
      if (this.keysLost === run && run.isCurrent) await this.rekey(run).catch(() => {})
    }
  }
}
