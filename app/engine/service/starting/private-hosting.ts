// Private sessions in the service: the passage of one that is hosted here, and the end of a guest's
// streams when the service stops.
import {
  PassageHost,
  closePrivateTransports,
  newSessionKeyPair,
  passageAddress,
  privateTransport,
} from '../../access/index.ts'
import { roomKeyHashes } from '../../storage/index.ts'
import type { RelayStart } from '../../storage/index.ts'
import type { Flow, PrivateHosting, PrivateHostingHook, ServiceContext } from '../base/index.ts'

export class PrivateSessions implements Flow, PrivateHostingHook {
  readonly onStop = { storage: () => closePrivateTransports(this.ctx.computer) }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.hooks.privateHosting = this
    ctx.hooks.hostThere = ({ server, key }) => privateTransport(server, ctx.computer).hostThere(key)
  }

  create(relay: string): PrivateHosting {
    const key = newSessionKeyPair(this.ctx.computer.randomBytes)
    return { relay, key, address: passageAddress(relay, key.x) }
  }

  openPassage(
    { address, key }: PrivateHosting,
    room: string,
    { url, embedded }: RelayStart,
  ): PassageHost {
    if (!embedded) throw new Error("a private session runs in this app's own session server")
    const { computer, log } = this.ctx
    const passage = new PassageHost({
      address,
      key,
      room,
      relayUrl: url,
      keyHashes: () => roomKeyHashes(embedded, room),
      token: computer.env.KESTRIN_CREATE_TOKEN || undefined,
      logger: log,
      computer,
    })
    passage.start()
    return passage
  }
}
