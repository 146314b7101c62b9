// The session's channels, with this peer's unconfirmed creations, deletions and moves laid over them.
import type { JsonObject } from '@vantoro/core'
import type { FlOp } from '../document.ts'
import { byOrder } from '../order-keys.ts'
import type { RelayClient } from '../relay/client.ts'

export type Channel = { id: string; order: string | null; props: JsonObject }

export class Channels {
  private readonly made = new Map<string, Channel>()
  private readonly unmade = new Set<string>()
  private readonly moved = new Map<string, string>()
  private readonly relay: Pick<RelayClient, 'doc' | 'unanswered'>

  constructor(relay: Channels['relay']) {
    this.relay = relay
    // FL may have been opened again before the relay confirmed what was done in it.
    for (const op of relay.unanswered) this.recall(op)
  }

  now(): Channel[] {
    const { doc } = this.relay
    return [
      ...doc.all().filter((node) => node.type === 'channel'),
      ...this.made.values().filter(({ id }) => !doc.has(id)),
    ]
      .filter(({ id }) => !this.unmade.has(id))
      .map(({ id, order, props }) => ({
        id,
        props: { ...props },
        order: this.moved.get(id) ?? order,
      }))
      .sort(byOrder)
  }

  exists(id: string): boolean {
    return !this.unmade.has(id) && (this.made.has(id) || this.relay.doc.get(id)?.type === 'channel')
  }

  isNew(id: string): boolean {
    return this.made.has(id)
  }

  make(channel: Channel): FlOp {
    this.made.set(channel.id, channel)
    return { op: 'set', type: 'channel', ...channel }
  }

  move(id: string, order: string): FlOp {
    this.moved.set(id, order)
    return { op: 'set', id, props: {}, order }
  }

  unmake(id: string): FlOp {
    this.forget(id)
    this.unmade.add(id)
    return { op: 'delete', id }
  }

  /** The relay echoed an operation of this peer. */
  confirm(op: FlOp): void {
    if (op.op === 'delete') return void this.unmade.delete(op.id)
    if (op.type === 'channel') this.made.delete(op.id)
    if (op.order === this.moved.get(op.id)) this.moved.delete(op.id)
  }

  /** Whether anything was unconfirmed. */
  forget(id: string): boolean {
    return [this.made, this.unmade, this.moved].map((book) => book.delete(id)).includes(true)
  }

  private recall(op: FlOp): void {
    const { id } = op
    const made = this.made.get(id)
    if (op.op === 'delete') this.unmake(id)
    else if (made || op.type === 'channel')
      this.make({
        id,
        order: op.order ?? made?.order ?? null,
        props: { ...made?.props, ...op.props },
      })
    else if (typeof op.order === 'string') this.move(id, op.order)
  }
}
