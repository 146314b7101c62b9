// From the session to FL: joining, the batches that the relay applied, and its refusals.
import { textsOf } from '@vantoro/core'
import type { FlNode } from '../document.ts'
import type { Change } from '../relay/client.ts'
import { same } from '../values.ts'
import type { BridgeContext } from './context.ts'
import { isFile, isReadOnly, NOTE_KINDS } from './key-model.ts'
import type { Notices } from './notices.ts'
import type { Components } from './outgoing.ts'

export class Incoming {
  private readonly ctx: BridgeContext
  private readonly parts: Components
  private readonly notices: Notices

  constructor(ctx: BridgeContext, parts: Components, notices: Notices) {
    this.ctx = ctx
    this.parts = parts
    this.notices = notices
  }

  join(): void {
    const { mirror, relay } = this.ctx
    this.parts.rack.join(textsOf(mirror.local.get('rack')))
    this.parts.files.shareWaiting()
    for (const { id, props } of relay.doc.all())
      for (const prop of Object.keys(props)) this.settle(id, prop)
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
        for (const prop of props) this.settle(op.id, prop)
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
    for (const prop of props) this.settle(id, prop)
    const list = props.map((prop) => keys.keyOf(id, prop) ?? prop).join(', ')
    log(`${by ?? 'somebody'} is changing that (${list}): yours was undone`)
    this.notices.undone(by, props.map((prop) => keys.keyOf(id, prop)).find(Boolean))
    if (props.some(isReadOnly)) this.parts.rack.reconcile()
  }

  /** FL has made the channel: its properties follow, and everything that refers to it. */
  writeChannel(id: string): void {
    const { doc } = this.ctx.relay
    const channel = doc.get(id)
    if (!channel) return
    for (const prop of Object.keys(channel.props)) this.settle(id, prop)
    for (const node of doc.all())
      for (const prop of referringProps(node, id)) this.settle(node.id, prop)
  }

  /** Nothing is written while this peer's own value is on its way: its echo or refusal settles it. */
  private settle(id: string, prop: string): void {
    const { keys, relay } = this.ctx
    const key = keys.keyOf(id, prop)
    const place = key === undefined ? undefined : keys.placeOf(key)
    if (!key || !place || relay.inFlight(id, prop)) return
    if (place.channel && !this.parts.channels.exists(place.channel)) return
    if (isFile(place)) this.parts.files.loadSample(key, place)
    else this.parts.writer.follow(key)
  }
}

const REFERRING: Partial<Record<FlNode['type'], string[]>> = {
  session: ['links'],
  track: ['tie'],
  channel: ['children', 'target'],
}

function referringProps({ type, props }: FlNode, id: string): string[] {
  if (type === 'notes')
    return NOTE_KINDS.filter(({ letter, empty }) => !same(props[letter + id] ?? empty, empty)).map(
      ({ letter }) => letter + id,
    )
  const candidates = type === 'clips' ? Object.keys(props) : (REFERRING[type] ?? [])
  return candidates.filter((prop) => JSON.stringify(props[prop] ?? null).includes(`"ch:${id}"`))
}
