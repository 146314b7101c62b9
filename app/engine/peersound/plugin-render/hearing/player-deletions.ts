// To the person, a Player is the plug-in that it stands in for: deleting it deletes that for everyone,
// and Live's Undo brings it back.
import type { CreateOp } from '@vantoro/core'
import { textProp } from '../../../context/index.ts'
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
}

interface Deleted {
  at: number
  link: number | undefined
  nodes: CreateOp[]
}

export class PlayerDeletions {
  private readonly scope: RenderScope
  private readonly channel: CommandChannel
  /** By key. */
  private readonly waiting = new Map<string, Deletion>()
  private readonly deleted = new Map<string, Deleted>()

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
    this.waiting.set(key, { at: ctx.clock.monotonic(), standIn, link })
    ctx.log.info(
      'a Vantoro Player was deleted by the person: the plug-ins it stood for go from the session',
      { key },
    )
    loop.schedule(REPLACE_GRACE_MS)
    return true
  }

  async settleDeletions(): Promise<void> {
    const { ctx, notices, loop } = this.scope
    // What is submitted meanwhile isn't shared.
    if (ctx.building()) return
    for (const [key, deletion] of this.waiting) {
      if (!loop.reached(deletion.at + REPLACE_GRACE_MS)) continue
      const { trackId, kind, after } = deletion.standIn
      this.waiting.delete(key)
      notices.clear(`hear:${key}`)
      this.deleteDevices(deletion)
      const id = ctx.ids.toLive(trackId)
      await this.channel.send({ c: 'player', op: 'clear', id, kind, ...(after && { key: after }) })
    }
  }

  /** A Player appeared at the key, perhaps by Live's Undo. */
  undoneDeletion(key: string, link: number): void {
    const { client, clock, log, lackedPlugins } = this.scope.ctx
    if (this.waiting.delete(key)) {
      return log.info(
        "a Vantoro Player the person deleted was put back by Live's Undo before its plug-ins were deleted: nothing is deleted",
        { key },
      )
    }
    const deleted = this.deleted.get(key)
    this.deleted.delete(key)
    if (deleted?.link !== link || client.role === 'viewer') return
    const { at, nodes } = deleted
    if (clock.monotonic() - at > PLAYER_UNDO_MS || nodes.some(({ id }) => client.doc.has(id)))
      return
    for (const node of nodes) {
      if (!client.doc.has(node.parent)) continue
      this.scope.ctx.submit(node)
      // Else it would count as playing until Live refuses it, and the Player would go meanwhile.
      if (node.type === 'device') lackedPlugins.add(node.id)
    }
    log.info(
      "Live's Undo put back a Vantoro Player the person deleted: the plug-ins it stood for are made again",
      { key, count: nodes.length },
    )
  }

  /** Live was reloaded, and its undo history with it. */
  reset(): void {
    this.waiting.clear()
    this.deleted.clear()
  }

  private deleteDevices({ at, link, standIn }: Deletion): void {
    const { ctx, here, notices } = this.scope
    const { doc, role } = ctx.client
    const { key, trackId, kind } = standIn
    const left = standIn.devices.filter((id) => doc.has(id))
    if (left.length === 0 || left.some((id) => here.live(id)) || role === 'viewer') return
    // A device takes its automation lanes and its clip envelopes along.
    const ids = new Set([...left, ...left.flatMap((id) => [...doc.deletionEffects(id).deleted])])
    const nodes = [...ids].map((id): CreateOp => {
      const { type, parent, order, props } = doc.get(id)!
      return { op: 'create', id, type, parent: parent ?? '', order, props: structuredClone(props) }
    })
    const names = left.map((id) => textProp(doc.get(id), 'name') || 'a plug-in')
    this.deleted.set(key, { at: ctx.clock.monotonic(), link, nodes })
    for (const id of left) ctx.submit({ op: 'delete', id })
    notices.done(`deleted:${key}:${at}`, trackId, (where) =>
      deletedWithPlayerMessage(where, names, kind === 'effect'),
    )
    ctx.log.info('deleted the plug-ins of a Vantoro Player the person deleted', {
      key,
      devices: left,
    })
  }
}
