// Values that are looked at again later: a clip's edges and the helper's settings, which Live may take
// at a second try, and corrections, which the session may.
import {
  AFTER_LEASE_MS,
  SONG_DOC_KEYS,
  isNoteToolKey,
  isObjectSettingKey,
  nodePath,
} from '@vantoro/core'
import type { Clock, DocNode, Json, NodeType, Props, SetOp } from '@vantoro/core'
import { KeyedTimers, sameValue } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { DirtySet } from '../dirty-set.ts'
import { liveOf, valuesOf } from '../lookups.ts'

const EDGE_RECHECK_MS = 4000
const EDGE_TRIES = 5
const KEPT_ASK_MS = 2000
const KEPT_ASK_AGAIN_MS = 30_000

const helperSetting = (type: NodeType, key: string): boolean =>
  isObjectSettingKey(type, key) ||
  (type === 'clip' && key.startsWith('ws:')) ||
  (type === 'song' && (SONG_DOC_KEYS.has(key) || isNoteToolKey(key)))

type Context = Pick<
  SyncContext,
  'bridge' | 'client' | 'shadow' | 'ids' | 'status' | 'building' | 'submit' | 'problem' | 'log'
>

export class ValueRechecks {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet
  private readonly edgeMs: number
  /** All four by node and key. */
  private readonly edgeLooks: KeyedTimers
  private readonly edgeTries = new Map<string, number>()
  /** A setting isn't written again while its timer runs. */
  private readonly askedLately: KeyedTimers
  private readonly corrections = new Map<string, { wanted: Json; value: Json }>()

  constructor(ctx: Context, clock: Clock, dirty: DirtySet, edgeMs = EDGE_RECHECK_MS) {
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
    this.edgeMs = edgeMs
    this.edgeLooks = new KeyedTimers(clock)
    this.askedLately = new KeyedTimers(clock)
  }

  /** The `set` that a look causes leads back here, when Live still doesn't take the value. */
  edgeLater(docId: string, key: string, wanted: Json): void {
    const slot = `${docId}:${key}`
    const tries = this.edgeTries.get(slot) ?? 0
    this.edgeLooks.set(slot, this.edgeMs * 2 ** tries, () => {
      this.edgeTries.delete(slot)
      if (this.otherValue(docId, key, wanted) === undefined) return
      if (tries >= EDGE_TRIES) return this.tellEdge(docId, key)
      this.edgeTries.set(slot, tries + 1)
      this.writeAgain(docId)
    })
  }

  keptLater({ id, type }: DocNode, key: string, wanted: Json): void {
    const { ctx } = this
    const slot = `${id}:${key}`
    if (!helperSetting(type, key) || ctx.building() || this.askedLately.has(slot)) return
    this.askedLately.set(slot, KEPT_ASK_AGAIN_MS, () => {})
    this.clock.after(KEPT_ASK_MS, () => {
      const here = ctx.status.ready ? this.otherValue(id, key, wanted) : undefined
      if (here === undefined) return
      const fields = { node: id, key, session: wanted, here }
      ctx.log.debug('a setting this Live kept its own value of is written once more', fields)
      this.writeAgain(id)
    })
  }

  /** Gives the session Live's `values` in place of the `wanted` ones. */
  takeOver(id: string, values: Props, wanted: Props): void {
    for (const [key, value] of Object.entries(values)) {
      this.corrections.set(`${id}:${key}`, { wanted: wanted[key]!, value })
    }
    this.ctx.submit({ op: 'set', id, props: values }, 'sync')
  }

  /**
   * The relay refused these keys because someone is editing them; true when they were corrections. One
   * follows its edit so closely that it nearly always meets that edit's lease, so it is sent again.
   */
  retryRefused({ id, props }: SetOp, keys: readonly string[]): boolean {
    const refused = keys.filter((key) => {
      const sent = this.corrections.get(`${id}:${key}`)
      if (!sent || !sameValue(sent.value, props[key], key)) return false
      this.corrections.delete(`${id}:${key}`)
      this.clock.after(AFTER_LEASE_MS, () => {
        const { wanted, value } = sent
        if (!sameValue(this.otherValue(id, key, wanted), value, key)) return
        if (this.ctx.client.hasPendingWrite(id, key)) return
        this.takeOver(id, { [key]: value }, { [key]: wanted })
      })
      return true
    })
    return refused.length === keys.length
  }

  /** Live's value, when the document still wants this one and Live still holds another. */
  private otherValue(docId: string, key: string, wanted: Json): Json | undefined {
    const live = liveOf(this.ctx, docId)
    if (!live || !sameValue(this.ctx.client.doc.get(docId)?.props[key], wanted, key))
      return undefined
    const here = valuesOf(this.ctx, live)[key]
    return sameValue(here, wanted, key) ? undefined : here
  }

  private writeAgain(docId: string): void {
    this.dirty.mark(docId)
    this.dirty.soon()
  }

  private tellEdge(nodeId: string, key: string): void {
    const { bridge, client } = this.ctx
    const why =
      bridge.welcome?.clipEdges === true
        ? 'Live kept it at another length'
        : "Vantoro can't change a clip's length in this Live"
    const what =
      key === 'length'
        ? `can't be made as long here as in the session (${why}): drag its end to match`
        : "can't be placed here as in the session: drag it to match"
    this.ctx.problem({ nodeId, code: key, message: `${nodePath(client.doc, nodeId)} ${what}` })
  }
}
