// Writes the document's values into FL, each by the way that its kind takes.
import type { FlNode } from '../document.ts'
import { same } from '../values.ts'
import type { Channels } from './channels.ts'
import type { BridgeContext } from './context.ts'
import type { ChannelFiles } from './files.ts'
import { guardOf, isFile, namesPlugin, NOTE_KINDS } from './key-model.ts'
import type { Writer } from './writer.ts'

export class DocWriter {
  private readonly ctx: BridgeContext
  private readonly channels: Channels
  private readonly files: ChannelFiles
  private readonly writer: Writer

  constructor(ctx: BridgeContext, channels: Channels, files: ChannelFiles, writer: Writer) {
    this.ctx = ctx
    this.channels = channels
    this.files = files
    this.writer = writer
  }

  /** Nothing is written while this peer's own value is on its way: its echo or refusal settles it. */
  write(id: string, prop: string): void {
    const { keys, relay } = this.ctx
    const key = keys.keyOf(id, prop)
    const place = key === undefined ? undefined : keys.placeOf(key)
    if (!key || !place || relay.inFlight(id, prop)) return
    if (place.channel && !this.channels.exists(place.channel)) return
    if (isFile(place)) this.files.loadSample(id, prop)
    else this.writer.follow(key)
    if (!namesPlugin(prop)) return
    // What was turned while another plug-in stood here was neither shared nor written.
    for (const knob of Object.keys(relay.doc.get(id)?.props ?? {}))
      if (guardOf(keys.keyOf(id, knob) ?? '') === key) this.write(id, knob)
  }

  /** FL has made the channel: its properties follow, and everything that refers to it. */
  writeChannel(id: string): void {
    const { doc } = this.ctx.relay
    const channel = doc.get(id)
    if (!channel) return
    for (const prop of Object.keys(channel.props)) this.write(id, prop)
    for (const node of doc.all())
      for (const prop of referringProps(node, id)) this.write(node.id, prop)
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
