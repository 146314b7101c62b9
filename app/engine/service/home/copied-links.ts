// The offer to join the session whose link the person copied.
import { textOf } from '@vantoro/core'
import { InviteOffers } from '../../access/index.ts'
import { RelayApi, checkSession } from '../../storage/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'

export class CopiedLinks implements Flow {
  readonly calls: CallTable = {
    'clipboard.check': async ({ text }) =>
      this.show(
        await this.offers.look(textOf(text), (room) => this.ctx.hooks.switcher.notOffered(room)),
      ),
    'offer.dismiss': ({ room }) => this.show(this.offers.dismiss(textOf(room))),
  }

  private readonly ctx: ServiceContext
  private readonly offers: InviteOffers

  constructor(ctx: ServiceContext) {
    const { computer, events } = ctx
    this.ctx = ctx
    this.offers = new InviteOffers((link) =>
      checkSession(link, new RelayApi(link.server, { computer })),
    )
    events.on('linkOpened', (opened) =>
      this.show(opened.kind === 'session' && this.offers.drop(opened.room)),
    )
    events.on('sessionChanged', (run) => this.show(run !== null && this.offers.drop(run.link.room)))
  }

  private show(changed: boolean): void {
    if (!changed) return
    this.ctx.state.offer = this.offers.current
    this.ctx.store.changed()
  }
}
