// Work that Live permanently refuses to export. It stays in the person's Live: it isn't shared, and the
// session's version isn't written over it, until they change it again.
import { textProp } from '../../context/index.ts'
import { slotKey } from './file-slots.ts'
import type { ReturnContext } from './options.ts'

export interface KeptValue {
  docId: string
  liveId: string
  slot: string
  keys: readonly string[]
  reason: string
  /** Done before the app was closed. */
  isOlder?: boolean | undefined
  at: number
}

export interface KeptView {
  id: string
  name: string
  reason: string
  at: number
}

const covers = ({ slot, keys }: KeptValue, key: string): boolean =>
  slot === key || keys.includes(key)

export class KeptValues {
  private readonly ctx: ReturnContext
  private readonly changed: () => void
  private readonly byNode = new Map<string, KeptValue[]>()

  constructor(ctx: ReturnContext, changed: () => void = () => {}) {
    this.ctx = ctx
    this.changed = changed
  }

  get keeping(): boolean {
    return this.byNode.size > 0
  }

  keep(value: Omit<KeptValue, 'at'>): void {
    const { ctx } = this
    const { docId, liveId, slot, reason, isOlder } = value
    const when = isOlder ? '' : ' while Vantoro was closed'
    const kept = this.byNode.get(docId) ?? []
    if (kept.some((other) => other.slot === slot)) return
    this.byNode.set(docId, [...kept, { ...value, at: ctx.clock.now() }])
    this.changed()
    ctx.log.warn("return: a value Live can't give: kept in Live, not shared", {
      node: docId,
      slot,
      reason,
    })
    ctx.problem({
      nodeId: docId,
      code: 'return_kept',
      message: `“${this.nameOf(liveId)}”: what you did to it${when} can't be shared (${reason}). It stays in your Live as it is, and the session's version isn't put over it.`,
    })
  }

  /** `key` is a document key or a slot's name. */
  isKept(docId: string, key: string): boolean {
    return this.byNode.get(docId)?.some((value) => covers(value, key)) ?? false
  }

  unkeep(docId: string, keys: readonly string[]): boolean {
    const kept = this.byNode.get(docId) ?? []
    const rest = kept.filter((value) => !keys.some((key) => covers(value, key)))
    if (rest.length === kept.length) return false
    if (rest.length > 0) this.byNode.set(docId, rest)
    else this.byNode.delete(docId)
    this.ctx.log.info('return: a value kept in Live was changed again and shared', {
      node: docId,
      keys: keys.slice(0, 8),
    })
    this.changed()
    return true
  }

  /** Forgets the values of nodes that have left the session. */
  ungone(): void {
    this.forget([...this.byNode.keys()].filter((docId) => !this.ctx.client.doc.has(docId)))
  }

  clear(): void {
    this.forget([...this.byNode.keys()])
  }

  keptKeys(): [docId: string, keys: string[]][] {
    return Array.from(this.byNode, ([docId, kept]) => [docId, kept.flatMap(({ keys }) => keys)])
  }

  keptList(): KeptView[] {
    return [...this.byNode].flatMap(([docId, kept]) => {
      const name = this.nameOf(this.ctx.ids.toLive(docId), kept[0]!.liveId)
      return kept.map(({ slot, reason, at }) => ({ id: slotKey(docId, slot), name, reason, at }))
    })
  }

  private forget(docIds: string[]): void {
    for (const docId of docIds) this.byNode.delete(docId)
    if (docIds.length > 0) this.changed()
  }

  private nameOf(...liveIds: string[]): string {
    return (
      liveIds.map((id) => textProp(this.ctx.shadow.get(id), 'name')).find(Boolean) ?? 'a device'
    )
  }
}
