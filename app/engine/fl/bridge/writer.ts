// Writes into FL, one request at a time. A key is dirty until FL has answered its newest write, so
// that FL's report of that write is not taken for the person's edit.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf } from '@vantoro/core'
import type { Json, JsonObject } from '@vantoro/core'
import { same, textOf } from '../values.ts'
import type { BridgeContext } from './context.ts'
import { guardOf } from './key-model.ts'
import { isGroupKey } from './mirror.ts'

const ERRORS_LOGGED = 3
const SLOT = /^mx\.(\d+)\.fx\d+$/
const isOfSlot = (key: string, slot: string): boolean =>
  key.startsWith(slot) && /^(mix|on|name|color|icon|p\d+)$/.test(key.slice(slot.length))

/** What FL holds where the session has nothing any more. */
const emptyOf = (key: string): Json | undefined =>
  key.startsWith('lp.') ? 0 : /^(nt|pe|cl|mk|pm)\./.test(key) ? [] : undefined

export class Writer {
  /** Until nothing is queued or under way. */
  flushing: Promise<void> | undefined
  private readonly ctx: BridgeContext
  private pending = new Map<string, Json>()
  private underWay = new Map<string, Json>()
  /** The plug-ins that FL must have for the knobs under way. */
  private expected: JsonObject = {}
  /** By key, the group that FL did not take: `regroup` would ask for it again without end. */
  private readonly refusedGroups = new Map<string, Json>()

  constructor(ctx: BridgeContext) {
    this.ctx = ctx
  }

  isDirty(key: string): boolean {
    return this.pending.has(key) || this.underWay.has(key)
  }

  queueWrite(key: string, value: Json): void {
    if (!this.ctx.running()) return
    this.pending.set(key, value)
    this.flushing ??= this.flush()
  }

  /** Makes FL hold the session's value of the key, where it has one that may be written. */
  follow(key: string): void {
    const { mirror } = this.ctx
    const value = mirror.sessionValue(key) ?? (mirror.local.has(key) ? emptyOf(key) : undefined)
    if (value === undefined || !mirror.writable(key)) return
    if (!this.isDirty(key) && mirror.hasRoom(key, value)) return
    const written = mirror.toFl(key, value)
    const guard = guardOf(key) ?? ''
    const isUnderWay =
      this.underWay.has(key) &&
      same(this.underWay.get(key), written) &&
      same(this.expected[guard], mirror.sessionValue(guard))
    // A second write of one value would undo what the person does right after the first.
    if (isUnderWay) this.pending.delete(key)
    else this.queueWrite(key, written)
  }

  regroup(): void {
    const { keys, mirror, relay } = this.ctx
    for (const [token, id] of keys.pairs()) {
      const key = `ch.${token}.group`
      if (!mirror.local.has(key) || this.isDirty(key) || relay.inFlight(id, 'group')) continue
      const wanted = mirror.toFl(key, mirror.sessionValue(key) ?? null)
      if (!same(wanted, this.refusedGroups.get(key))) this.follow(key)
    }
  }

  private async flush(): Promise<void> {
    const { fl, mirror, log, running } = this.ctx
    await nextTurn()
    while (this.pending.size > 0 && running()) {
      const batch = (this.underWay = this.pending)
      this.pending = new Map()
      this.expected = this.pluginsOf(batch.keys())
      await fl
        .write(Object.fromEntries(batch), this.expected, ({ s, errors }) => {
          mirror.take(s)
          this.underWay = new Map()
          this.written(batch)
          this.logErrors(errors)
        })
        .catch((error: unknown) => log(`writing: ${messageOf(error)}`))
    }
    this.pending.clear()
    this.flushing = undefined
  }

  private pluginsOf(keys: Iterable<string>): JsonObject {
    const expect: JsonObject = {}
    for (const key of keys) {
      const guard = guardOf(key)
      const plugin = guard && this.ctx.mirror.sessionValue(guard)
      if (guard && plugin !== undefined) expect[guard] = plugin
    }
    return expect
  }

  private written(batch: Map<string, Json>): void {
    const { local } = this.ctx.mirror
    const keys = [...batch.keys()]
    if (batch.has('groups')) this.refusedGroups.clear()
    for (const [key, group] of batch) {
      if (isGroupKey(key) && !same(local.get(key), group)) this.refusedGroups.set(key, group)
      else this.refusedGroups.delete(key)
    }
    if (keys.some((key) => key === 'groups' || isGroupKey(key))) this.regroup()
    for (const slot of keys) {
      const track = SLOT.exec(slot)?.[1]
      if (track === undefined) continue
      if (local.get(slot)) this.writeSlot(track, slot)
      else for (const key of local.keys()) if (isOfSlot(key, slot)) local.delete(key)
    }
  }

  /** A slot's knobs can be written only once FL has its plug-in. */
  private writeSlot(track: string, slot: string): void {
    const { relay } = this.ctx
    const id = `mx${track}`
    for (const prop of Object.keys(relay.doc.get(id)?.props ?? {})) {
      const key = `mx.${track}.${prop}`
      if (isOfSlot(key, slot) && !relay.inFlight(id, prop)) this.follow(key)
    }
  }

  private logErrors(errors: JsonObject): void {
    const all = Object.entries(errors)
    for (const [key, reason] of all.slice(0, ERRORS_LOGGED))
      this.ctx.log(`writing ${key}: ${textOf(reason)}`)
    if (all.length > ERRORS_LOGGED)
      this.ctx.log(`... and ${all.length - ERRORS_LOGGED} more keys not written`)
  }
}
