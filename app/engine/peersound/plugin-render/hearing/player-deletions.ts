// To the person, a Player is the plug-in that it stands in for: deleting it deletes that for everyone,
// and Live's Undo brings it back.
import { recreateOps } from '@vantoro/core'
import type { CreateOp } from '@vantoro/core'
import { isInstrument, textProp } from '../../../context/index.ts'
import { deletedWithPlayerMessage } from '../../messages/index.ts'
import type { CommandChannel } from '../../passes/command-channel.ts'
import type { RenderScope } from '../scope.ts'
import type { StandIn } from './stand-ins.ts'

/** Dropping the plug-in itself on the Player deletes the Player first. */
const REPLACE_GRACE_MS = 2000
const PLAYER_UNDO_MS = 600_000

interface Deletion {
  at: number
  standIn: StandIn
  link: number | undefined
  /** What it stood in for, with all that belongs to that. */
  nodes: CreateOp[]
}

export class PlayerDeletions {
  private readonly scope: RenderScope
  private readonly channel: CommandChannel
  /** By key. */
  private readonly waiting = new Map<string, Deletion>()
  private readonly deleted = new Map<string, Deletion>()

  constructor(scope: RenderScope, channel: CommandChannel) {
    this.scope = scope
    this.channel = channel
  }

  isPending(key: string): boolean {
    return this.waiting.has(key)
  }

  /** False when deleting this Player only says that the person doesn't want it. */
  begin(standIn: StandIn, link: number | undefined): boolean {
    const { ctx, here, loop } = this.scope
    const { key, devices } = standIn
    const pluginsStay =
      (standIn.limited && standIn.inner) || devices.every((id) => here.lacksContent(id))
    if (pluginsStay || ctx.client.role === 'viewer') return false
    const nodes = devices
      .flatMap((id) => recreateOps(ctx.client.doc, id))
      .filter((op) => op.op === 'create')
    this.waiting.set(key, { at: ctx.clock.monotonic(), standIn, link, nodes })
    ctx.log.info(
      'a Vantoro Player was deleted by the person: the plug-ins it stood for go from the session',
      { key },
    )
    loop.schedule(REPLACE_GRACE_MS)
    return true
  }

  async settleDeletions(): Promise<void> {
    const { ctx, here, notices, loop } = this.scope
    // What is submitted meanwhile isn't shared.
    if (ctx.building()) return
    for (const [key, deletion] of this.waiting) {
      const { trackId, kind, after, devices } = deletion.standIn
      const id = ctx.ids.toLive(trackId)
      // A new instrument takes out the one that it replaces, once it is shared, and no effects.
      const isReplaced = devices.some((one) => !ctx.client.doc.has(one) || here.live(one))
      const isTaken = kind === 'instrument' && ctx.shadow.children(id, 'device').some(isInstrument)
      if (!isReplaced && (isTaken || !loop.reached(deletion.at + REPLACE_GRACE_MS))) continue
      this.waiting.delete(key)
      notices.clear(`hear:${key}`)
      if (!isReplaced) this.deleteDevices(deletion)
      const nodes = deletion.nodes.filter((node) => !ctx.client.doc.has(node.id))
      if (nodes.length > 0) this.deleted.set(key, { ...deletion, nodes })
      await this.channel.send({ c: 'player', op: 'clear', id, kind, ...(after && { key: after }) })
    }
  }

  /** A Player appeared at the key, perhaps by Live's Undo. */
  undoneDeletion(key: string, link: number): void {
    const { client, clock, log, lackedPlugins } = this.scope.ctx
    const waiting = this.waiting.get(key)
    const deletion = waiting ?? this.deleted.get(key)
    this.waiting.delete(key)
    this.deleted.delete(key)
    if (!deletion || client.role === 'viewer') return
    const { at, nodes } = deletion
    const missing = nodes.filter(({ id }) => !client.doc.has(id))
    if (waiting && missing.length === 0) {
      return log.info(
        "a Vantoro Player the person deleted was put back by Live's Undo before its plug-ins were deleted: nothing is deleted",
        { key },
      )
    }
    const isBack = !waiting && missing.length < nodes.length
    if (isBack || deletion.link !== link || clock.monotonic() - at > PLAYER_UNDO_MS) return
    for (const node of missing) {
      if (!client.doc.has(node.parent)) continue
      this.scope.ctx.submit(node)
      // Else it would count as playing until Live refuses it, and the Player would go meanwhile.
      if (node.type === 'device') lackedPlugins.add(node.id)
    }
    log.info(
      "Live's Undo put back a Vantoro Player the person deleted: the plug-ins it stood for are made again",
      { key, count: missing.length },
    )
  }

  /** Live was reloaded, and its undo history with it. */
  reset(): void {
    this.waiting.clear()
    this.deleted.clear()
  }

  private deleteDevices({ at, standIn }: Deletion): void {
    const { ctx, notices } = this.scope
    const { doc, role } = ctx.client
    const { key, trackId, kind, devices } = standIn
    if (role === 'viewer') return
    const names = devices.map((id) => textProp(doc.get(id), 'name') || 'a plug-in')
    for (const id of devices) ctx.submit({ op: 'delete', id })
    notices.done(`deleted:${key}:${at}`, trackId, (where) =>
      deletedWithPlayerMessage(where, names, kind === 'effect'),
    )
    ctx.log.info('deleted the plug-ins of a Vantoro Player the person deleted', { key, devices })
  }
}
