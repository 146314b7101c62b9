// From the session to FL: joining, the batches that the relay applied, and its refusals.
import { textsOf } from '@vantoro/core'
import type { Change } from '../relay/client.ts'
import { same } from '../values.ts'
import type { Channels } from './channels.ts'
import type { BridgeContext } from './context.ts'
import type { DocWriter } from './doc-writer.ts'
import type { ChannelFiles } from './files.ts'
import { isReadOnly } from './key-model.ts'
import type { Notices } from './notices.ts'
import type { Rack } from './rack.ts'
import type { Writer } from './writer.ts'

interface Partners {
  channels: Channels
  rack: Rack
  files: ChannelFiles
  writer: Writer
  docWriter: DocWriter
}

export class Incoming {
  private readonly ctx: BridgeContext
  private readonly parts: Partners
  private readonly notices: Notices

  constructor(ctx: BridgeContext, parts: Partners, notices: Notices) {
    this.ctx = ctx
    this.parts = parts
    this.notices = notices
  }

  join(): void {
    const { mirror, relay } = this.ctx
    this.parts.rack.join(textsOf(mirror.local.get('rack')))
    this.parts.files.shareWaiting()
    for (const { id, props } of relay.doc.all())
      for (const prop of Object.keys(props)) this.parts.docWriter.write(id, prop)
    this.clearOwnMusic()
    this.parts.rack.reconcile()
  }

  /** The notes and clips of the project that FL had open would sound among the session's. */
  private clearOwnMusic(): void {
    const { keys, mirror, relay } = this.ctx
    for (const [key, value] of mirror.local) {
      const { id, type, prop } = keys.placeOf(key) ?? {}
      if (!id || !prop || (type !== 'notes' && type !== 'clips')) continue
      if (mirror.sessionValue(key) !== undefined || relay.inFlight(id, prop)) continue
      const empty = key.startsWith('lp.') ? 0 : []
      if (!same(value, empty)) this.parts.writer.queueWrite(key, empty)
    }
  }

  remote({ ops, mine }: Change): void {
    const { keys, relay } = this.ctx
    const { channels, rack, writer } = this.parts
    let rackChanged = false
    let groupsChanged = false
    for (const op of ops) {
      if (mine) channels.confirm(op)
      if (op.op === 'delete') {
        // A channel that FL is making just now has no token yet.
        if (keys.tokOf(op.id) || channels.isNew(op.id) || rack.racking) {
          channels.forget(op.id)
          rackChanged = true
        }
      } else if (op.op === 'set') {
        const props = Object.keys(op.props)
        // Own echoes count too: a key that ties with a peer's may sort elsewhere than FL has it.
        if (relay.doc.get(op.id)?.type === 'channel')
          rackChanged ||= op.type === 'channel' || op.order !== undefined || props.some(isReadOnly)
        groupsChanged ||= props.some((prop) => keys.keyOf(op.id, prop) === 'groups')
        for (const prop of props) this.parts.docWriter.write(op.id, prop)
        if (!mine && op.props.sample === null) this.parts.files.removeSample(op.id)
      }
    }
    if (groupsChanged) writer.regroup()
    if (rackChanged) rack.reconcile()
  }

  refused(id: string, props: string[] | undefined, by: string | undefined): void {
    const { keys, log } = this.ctx
    if (!props) {
      if (this.parts.channels.forget(id) || keys.tokOf(id)) this.parts.rack.reconcile()
      return
    }
    for (const prop of props) this.parts.docWriter.write(id, prop)
    const list = props.map((prop) => keys.keyOf(id, prop) ?? prop).join(', ')
    log(`${by ?? 'somebody'} is changing that (${list}): yours was undone`)
    this.notices.undone(by, props.map((prop) => keys.keyOf(id, prop)).find(Boolean))
    if (props.some(isReadOnly)) this.parts.rack.reconcile()
  }
}
