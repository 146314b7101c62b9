// A document and a mirror that start alike, for tests that change one of them and look at the plan.
import assert from 'node:assert/strict'
import { Doc, SCHEMA, SONG_ID, keyBetween } from '@vantoro/core'
import type { DocNode, DocOp, FileRef, NodeType, Props } from '@vantoro/core'
import { IdMap, Shadow } from '../../live/index.ts'
import type { PlanDeps } from './plan-deps.ts'
import type { PlanResult } from './plan-result.ts'
import { plan } from './plan.ts'

export const fileRef = (digit: string): FileRef => ({
  sha256: digit.repeat(64),
  name: digit,
  size: 1,
})

export class Sketch {
  readonly doc = Doc.empty()
  readonly shadow = Shadow.from({ nodes: this.doc.all(), orders: {} })
  readonly ids = new IdMap()
  private readonly dirty = new Set<string>()
  private readonly removed = new Map<string, DocNode>()

  /** A node that both sides have; `inLive` is what Live has besides or instead. */
  both(type: NodeType, id: string, parent = SONG_ID, props: Props = {}, inLive: Props = {}): this {
    this.add(type, id, parent, props).dirty.delete(id)
    return this.inLive(type, id, parent, { ...props, ...inLive })
  }

  inLive(type: NodeType, id: string, parent: string, props: Props): this {
    this.shadow.upsert({ id, type, parent, props })
    const key = Shadow.orderKey(type, parent)
    if (key) this.shadow.orders.set(key, [...(this.shadow.orders.get(key) ?? []), id])
    return this
  }

  /** A collaborator makes the node, behind its like. */
  add(type: NodeType, id: string, parent = SONG_ID, props: Props = {}): this {
    const last = this.doc.children(parent, type).at(-1)?.order ?? null
    const order = SCHEMA[type].ordered ? keyBetween(last, null) : null
    return this.edit({ op: 'create', id, type, parent, order, props })
  }

  set(id: string, props: Props): this {
    return this.edit({ op: 'set', id, props })
  }

  delete(...ids: string[]): this {
    for (const id of ids) this.edit({ op: 'delete', id })
    return this
  }

  /** Puts the nodes behind the parent's other children, in this order. */
  move(parent: string, ...ids: string[]): this {
    for (const id of ids) {
      const last = this.doc.children(parent, this.doc.get(id)!.type).at(-1)?.order ?? null
      this.edit({ op: 'move', id, parent, order: keyBetween(last, null) })
    }
    return this
  }

  touch(id: string): this {
    this.dirty.add(id)
    return this
  }

  plan(deps: Partial<PlanDeps> = {}): PlanResult {
    const { doc, shadow, ids } = this
    const plain = { localOnly: new Set<string>(), failed: new Map<string, string>() }
    return plan(this.dirty, this.removed, {
      doc,
      shadow,
      ids,
      ...plain,
      filePath: () => null,
      ...deps,
    })
  }

  /** Each command as its kind and its object. */
  steps(deps: Partial<PlanDeps> = {}): string[] {
    return this.plan(deps).commands.map(({ kind, docId }) => `${kind} ${docId}`)
  }

  commands(deps: Partial<PlanDeps> = {}): unknown[] {
    return this.plan(deps).commands.map(({ cmd }) => cmd)
  }

  private edit(op: DocOp): this {
    const result = this.doc.apply(op)
    assert.ok(result.status === 'applied', JSON.stringify(result))
    for (const change of result.changes) {
      this.dirty.add('node' in change ? change.node.id : change.id)
      if (change.kind === 'delete') this.removed.set(change.node.id, change.node)
    }
    return this
  }
}
