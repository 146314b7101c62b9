// Live's mirror as a document, at a resume point and now. A large Set takes a while, so both are made in
// slices between which the event loop runs.
import { Doc, createOpOf, pause, valuesEqual } from '@vantoro/core'
import type { DocOp, Json, NodeType } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { IdMap, Shadow, liveToDoc, liveToDocSteps } from '../../live/index.ts'
import type { HeldKeys, LiveToDocOptions } from '../../live/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { revertOps, same } from './corrections.ts'

type Context = Pick<
  SyncContext,
  'bridge' | 'client' | 'shadow' | 'ids' | 'renames' | 'switches' | 'clock' | 'log'
>

/** A switch flipped between the two documents would make its keys look like the person's work. */
function frozen(held: HeldKeys): HeldKeys {
  const answers = new Map<NodeType, Map<string, boolean>>()
  return (type, key) => {
    const known = answers.get(type) ?? answers.set(type, new Map()).get(type)!
    return known.get(key) ?? known.set(key, held(type, key)).get(key)!
  }
}

/**
 * The pending values that Live held, as `atPoint` says. A save's point also lists what was done soon afterwards,
 * which is not in the Set's file.
 */
function heldByLive(
  atPoint: Doc,
  { file, pending }: Pick<ResumePoint, 'file' | 'pending'>,
): DocOp[] {
  if (!file) return pending
  const byNode = Map.groupBy(pending, ({ id }) => id)
  return pending.map((op) => {
    const held = op.op === 'set' && atPoint.get(op.id)?.props
    if (!held) return op
    const isHeld = (key: string): boolean =>
      !(key in held) ||
      byNode.get(op.id)!.some((one) => one.op === 'set' && same(one.props[key], held[key], key))
    return {
      ...op,
      props: Object.fromEntries(Object.entries(op.props).filter(([key]) => isHeld(key))),
    }
  })
}

/** The work that was pending at a point, without what the session has `taken` since. */
export function stillPending(pending: readonly DocOp[], taken: Iterable<DocOp>): DocOp[] {
  const byNode = Map.groupBy(taken, ({ id }) => id)
  return pending.flatMap((op) => {
    const known = byNode.get(op.id) ?? []
    // A later write may have joined a `set` before that was sent.
    const isPending = ([key, value]: [string, Json]): boolean =>
      !known.some((one) => 'props' in one && same(one.props[key], value, key))
    if (op.op === 'set')
      return { ...op, props: Object.fromEntries(Object.entries(op.props).filter(isPending)) }
    const isTaken = (one: DocOp): boolean =>
      op.op === 'create' ? one.op === 'create' : valuesEqual(one, op)
    return known.some(isTaken) ? [] : op
  })
}

/** What Live and the session agreed on. What Live held beyond that is the person's work still. */
export function agreedBase(
  atPoint: Doc,
  point: Pick<ResumePoint, 'file' | 'pending' | 'unshared'>,
  shared: Doc,
): Doc {
  const base = atPoint.clone()
  revertOps(base, shared, heldByLive(atPoint, point))
  // Live held an edit of what the session had deleted. Any difference makes that a conflict.
  for (const op of point.pending)
    if (op.op === 'set' && !shared.has(op.id)) base.unset(op.id, Object.keys(op.props))
  for (const id of point.unshared ?? []) if (!shared.has(id)) base.apply({ op: 'delete', id })
  return base
}

export class MirrorDocs {
  private readonly ctx: Context
  private readonly options: LiveToDocOptions

  constructor(ctx: Context) {
    this.ctx = ctx
    this.options = { log: ctx.log, renames: ctx.renames, held: frozen(ctx.switches.held) }
  }

  async atPoint(point: ResumePoint, confirmed: Doc): Promise<Doc> {
    const steps = liveToDocSteps(
      Shadow.from(point.live),
      IdMap.from(point.ids),
      confirmed,
      this.options,
    )
    return (await this.inSlices(steps))!
  }

  /** With the files and lanes, which no mirror has. */
  async former(point: ResumePoint): Promise<Doc> {
    const confirmed = Doc.fromSnapshot(point.doc)
    const doc = await this.atPoint(point, confirmed)
    for (const node of confirmed.all()) {
      const known = doc.get(node.id)?.props
      if (!known && node.type === 'lane') doc.apply(createOpOf(node))
      for (const key in known && node.props)
        if (!(key in known!))
          doc.apply({ op: 'set', id: node.id, props: { [key]: node.props[key]! } })
    }
    return doc
  }

  /** Null when Live changed meanwhile. */
  async mine(base: Doc): Promise<Doc | null> {
    const { bridge, shadow, ids } = this.ctx
    let changed = false
    const stopListening = bridge.on('changes', ({ upserts, deletes, orders }) => {
      changed ||= upserts.length + deletes.length + Object.keys(orders).length > 0
    })
    const steps = liveToDocSteps(shadow, ids, base, this.mineOptions)
    const doc = await this.inSlices(steps, () => changed)
    stopListening()
    return doc
  }

  mineAtOnce(base: Doc): Doc {
    return liveToDoc(this.ctx.shadow, this.ctx.ids, base, this.mineOptions)
  }

  private get mineOptions(): LiveToDocOptions {
    return { ...this.options, session: this.ctx.client.confirmedDoc }
  }

  private async inSlices(
    steps: Generator<void, Doc>,
    isOutdated = () => false,
  ): Promise<Doc | null> {
    while (!isOutdated()) {
      const step = steps.next()
      if (step.done) return step.value
      await pause(this.ctx.clock, 0)
    }
    return null
  }
}
