// The invite link that the person just opened, shown until they join or dismiss it.
import { formatLink, parseInvite } from '../../access/index.ts'
import type { ParsedInvite } from '../../access/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { OpenedLink } from '../types/index.ts'

export class OpenedLinks implements Flow {
  readonly calls: CallTable = {
    'link.open': ({ url }) => {
      const invite = parseInvite(url)
      if (!invite) throw new ServiceError("That isn't a Vantoro invite link.")
      const what =
        invite.kind === 'session' ? { room: invite.link.room } : { kind: 'account invite' }
      this.ctx.log.info('an invite link was opened', what)
      this.show(invite)
    },
    'link.dismiss': ({ id }) => {
      const { state, store } = this.ctx
      if (!state.opened || state.opened.id !== id) return
      state.opened = null
      store.changed()
    },
  }

  private readonly ctx: ServiceContext
  private openings = 0

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  show(invite: ParsedInvite): void {
    const { state, store, events } = this.ctx
    const { name, host } = invite
    const common = { id: ++this.openings, ...(name && { name }), ...(host && { host }) }
    let opened: OpenedLink
    if (invite.kind === 'session') {
      const { server, room, key } = invite.link
      opened = { ...common, kind: 'session', link: formatLink(server, room, key), room }
    } else opened = { ...common, kind: 'invite', invite: invite.id }
    state.opened = opened
    store.changed()
    events.emit('linkOpened', opened)
  }
}
