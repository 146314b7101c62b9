// Keeps FL's channel rack and the session's channels in step. FL makes, deletes and orders channels
// itself, so they are asked for in one request at a time instead of being written key by key.
import { messageOf } from '@vantoro/core'
import type { JsonObject } from '@vantoro/core'
import type { FlOp } from '../document.ts'
import { flKeyBetween } from '../order-keys.ts'
import type { RackAddition, RackAnswer, RackRequest } from '../script-link.ts'
import { same, textOf } from '../values.ts'
import type { Value } from '../values.ts'
import { align, increasing } from './align.ts'
import type { Channel, Channels } from './channels.ts'
import type { BridgeContext } from './context.ts'
import type { DocWriter } from './doc-writer.ts'
import type { ChannelFiles } from './files.ts'
import { CHANNEL_KEY, isFile, NOTE_KINDS } from './key-model.ts'

const AUTOMATION = 5

interface Partners {
  channels: Channels
  files: ChannelFiles
  docWriter: DocWriter
}

const shape = (kind: Value, plugin: Value): string =>
  `${textOf(kind ?? 0)}|${textOf(plugin).toLowerCase()}`
const shapeThere = ({ props }: Channel): string => shape(props.kind, props.plugin)

/** Bounds that are equal, or that a peer filled with nonsense, are given up one after the other. */
function keyAfter(previous: string | null, upper: string | null): string {
  try {
    return flKeyBetween(previous, upper)
  } catch {
    return upper === null ? flKeyBetween(null, null) : keyAfter(previous, null)
  }
}

export class Rack {
  racking: Promise<void> | undefined
  /** Channels that the person made during a request have their ids now. */
  onAdopted = (_tokens: ReadonlySet<string>): void => {}
  private readonly ctx: BridgeContext
  private readonly channels: Channels
  private readonly files: ChannelFiles
  private readonly docWriter: DocWriter
  private readonly newId: () => string
  private tokens: string[] = []
  /** By channel, the shape that FL failed to make. */
  private readonly unmakeable = new Map<string, string>()
  private readonly strangers = new Set<string>()
  /** FL did not delete them: they stay there alone. */
  private readonly undeleted = new Set<string>()
  private rackAgain = false

  constructor(ctx: BridgeContext, { channels, files, docWriter }: Partners, newId: () => string) {
    this.ctx = ctx
    this.channels = channels
    this.files = files
    this.docWriter = docWriter
    this.newId = newId
  }

  /** The host's FL decides which channels the session has. */
  host(tokens: string[], made: Set<string>): FlOp[] {
    const { keys } = this.ctx
    this.pair(tokens)
    this.tokens = tokens.filter((token) => keys.idOf(token))
    const deletes = this.channels
      .now()
      .filter(({ id }) => !keys.tokOf(id))
      .map(({ id }) => this.channels.unmake(id))
    return [...deletes, ...this.rackFromFl(tokens, made, true)]
  }

  /** The next reconcile deletes FL's channels that pair with none of the session's. */
  join(tokens: string[]): void {
    this.pair(tokens)
    this.tokens = tokens
    for (const token of tokens) if (!this.ctx.keys.idOf(token)) this.strangers.add(token)
  }

  /** During a request a report is left to the answer, which carries FL's rack. */
  reported(tokens: string[], made: Set<string>): FlOp[] {
    if (!this.racking) return this.rackFromFl(tokens, made, false)
    this.rackAgain = true
    return []
  }

  reconcile(): void {
    const { fl, log, running } = this.ctx
    if (!running()) return
    this.rackAgain = this.racking !== undefined
    if (this.racking) return
    const want = this.channels.now()
    const request = this.requestFor(want)
    if (!request) return
    const racking = fl
      .rack(request, (answer) => {
        this.racking = undefined
        if (running()) this.answered(request, want, answer)
        if (this.rackAgain) this.reconcile()
      })
      .then(
        () => {},
        (error: unknown) => {
          if (this.racking === racking) this.racking = undefined
          log(`the rack: ${messageOf(error)}`)
        },
      )
    this.racking = racking
  }

  private pair(tokens: string[]): void {
    const { keys, mirror } = this.ctx
    const channels = this.channels.now()
    const shaped = (token: string, channel: Channel): boolean =>
      this.shapeHere(token) === shapeThere(channel)
    const named = (token: string, channel: Channel): boolean =>
      same(mirror.local.get(`ch.${token}.name`), channel.props.name) && shaped(token, channel)
    for (const [i, j] of align(tokens, channels, named, shaped))
      keys.map(tokens[i]!, channels[j]!.id)
  }

  private shapeHere(token: string): string {
    const { local } = this.ctx.mirror
    return shape(local.get(`ch.${token}.kind`), local.get(`ch.${token}.plugin`))
  }

  private rackFromFl(reported: string[], made: Set<string>, quiet: boolean): FlOp[] {
    const { keys } = this.ctx
    const next = reported.filter((token) => !this.undeleted.has(token))
    const [before, after] = [new Set(this.tokens), new Set(next)]
    this.tokens = next
    const ops = [...before.difference(after)].flatMap((token) => this.deleted(token))
    const stayed = (a: Set<string>, b: Set<string>): string[] =>
      [...a].filter((token) => b.has(token) && keys.idOf(token))
    const reordered = !same(stayed(before, after), stayed(after, before))
    const orderOf = new Map(this.channels.now().map(({ id, order }) => [keys.tokOf(id), order]))
    const orders = next.map((token) => orderOf.get(token) ?? null)
    const inRun = reordered ? new Set(increasing(orders)) : undefined
    const kept = orders.map((order, index) => (inRun?.has(index) === false ? null : order))
    // All new channels get their ids first: one may name another that stands after it.
    for (const token of next.filter((token) => !keys.idOf(token))) {
      keys.map(token, this.newId())
      made.add(token)
    }
    let previous: string | null = null
    for (const [index, token] of next.entries()) {
      const order: string =
        kept[index] ??
        keyAfter(previous, kept.find((key, at) => at > index && key !== null) ?? null)
      const id = keys.idOf(token)!
      if (made.has(token)) ops.push(...this.created(token, id, order, quiet))
      else if (kept[index] === null && reordered && this.channels.exists(id))
        ops.push(this.channels.move(id, order))
      previous = order
    }
    return ops
  }

  private deleted(token: string): FlOp[] {
    const { keys, relay, log } = this.ctx
    const id = keys.idOf(token)
    keys.unmap(token)
    if (!id || !this.channels.exists(id)) return []
    const ops = [this.channels.unmake(id)]
    for (const node of relay.doc.all().filter(({ type }) => type === 'notes'))
      for (const { letter } of NOTE_KINDS)
        if (Object.hasOwn(node.props, letter + id))
          ops.push({ op: 'set', id: node.id, props: { [letter + id]: null } })
    log('a channel deleted here: deleted for everybody')
    return ops
  }

  private created(token: string, id: string, order: string, quiet: boolean): FlOp[] {
    const { keys, mirror, log } = this.ctx
    const props: JsonObject = {}
    const notes: FlOp[] = []
    for (const [key, value] of mirror.local) {
      if (!key.includes(token)) continue
      const place = keys.placeOf(key)
      const [, owner, prop = ''] = CHANNEL_KEY.exec(key) ?? []
      if (place?.channel === id && isFile(place)) this.files.shareSample(id, value, quiet, prop)
      else if (owner === token) props[prop] = mirror.toRoom(key, value)
      else if (place?.channel === id && value && !same(value, []))
        notes.push({ op: 'set', id: place.id, type: 'notes', props: { [place.prop]: value } })
    }
    if (!quiet) log(`a channel made here (${textOf(props.name)}): made for everybody`)
    return [this.channels.make({ id, order, props }), ...notes]
  }

  private requestFor(want: Channel[]): RackRequest | undefined {
    const { keys, relay } = this.ctx
    const wanted = new Set(want.map(({ id }) => id))
    const del = this.tokens.filter((token) => {
      const id = keys.idOf(token)
      return id ? !wanted.has(id) : this.strangers.has(token)
    })
    this.strangers.clear()
    const missing = want.filter((channel) => {
      const { id } = channel
      const token = keys.tokOf(id)
      if (this.unmakeable.get(id) === shapeThere(channel)) return false
      if (!token) return true
      const changing =
        this.channels.isNew(id) || relay.inFlight(id, 'kind') || relay.inFlight(id, 'plugin')
      if (changing || this.shapeHere(token) === shapeThere(channel)) return false
      del.push(token)
      return true
    })
    const making = new Set(missing.map(({ id }) => id))
    const order = want.map(({ id }) => (making.has(id) ? id : (keys.tokOf(id) ?? id)))
    const paired = (tokens: string[]): string[] => tokens.filter((token) => keys.idOf(token))
    if (del.length === 0 && missing.length === 0 && same(paired(this.tokens), paired(order)))
      return undefined
    const add = missing.map((channel) => this.addition(channel, making))
    return {
      del,
      add: add.sort((a, b) => Number(a.kind === AUTOMATION) - Number(b.kind === AUTOMATION)),
      order,
    }
  }

  private addition({ id, props }: Channel, making: Set<string>): RackAddition {
    const kind = typeof props.kind === 'number' ? props.kind : 0
    return {
      ref: id,
      plugin: textOf(props.plugin),
      kind,
      ...(kind === AUTOMATION && { target: this.ctx.mirror.targetsToFl(props.target, making) }),
    }
  }

  private answered(
    { del, add }: RackRequest,
    want: Channel[],
    { s, added, errors, rack }: RackAnswer,
  ): void {
    const { keys, mirror, relay, log } = this.ctx
    const channelOf = new Map(want.map((channel) => [channel.id, channel]))
    for (const token of del) {
      keys.unmap(token)
      if (rack?.includes(token)) this.undeleted.add(token)
    }
    mirror.take(s)
    for (const [ref, token] of Object.entries(added)) {
      keys.map(textOf(token), ref)
      const channel = channelOf.get(ref)
      if (channel && this.shapeHere(textOf(token)) !== shapeThere(channel))
        this.unmakeable.set(ref, shapeThere(channel))
    }
    for (const [ref, reason] of Object.entries(errors)) {
      const channel = channelOf.get(ref)
      if (channel) this.unmakeable.set(ref, shapeThere(channel))
      log(`channel ${textOf(channel?.props.name ?? ref)}: ${textOf(reason)}`)
    }
    const known = rack ? [...rack, ...this.tokens] : [...this.tokens, ...Object.values(added)]
    this.tokens = [...new Set(known.map(textOf))].filter((token) => keys.idOf(token))
    const made = new Set<string>()
    if (rack) relay.submit(this.rackFromFl(rack, made, false))
    if (made.size > 0) this.onAdopted(made)
    if (del.length > 0 || add.length > 0)
      log(`channels made like the room's: ${Object.keys(added).length} made, ${del.length} deleted`)
    for (const id of Object.keys(added)) this.docWriter.writeChannel(id)
  }
}
