// What every component of `Capture` works with: the context, the managers of device contents, and the
// few operations between the mirror and the document that all of them repeat.
import { isNodeType, nodePath } from '@vantoro/core'
import type { CreateOp, Doc, DocNode, DocOp, OpKind, Props } from '@vantoro/core'
import type { SyncContext } from '../context/index.ts'
import { createOp, docIdOfLive, docProps } from '../live/index.ts'
import type { HeldKeys, LiveNode } from '../live/index.ts'
import type { Managers, ReconcileHooks } from './options.ts'

export class CaptureScope {
  readonly ctx: SyncContext
  readonly reconcile: ReconcileHooks
  readonly managers: Managers
  private readonly held: HeldKeys = (type, key) => this.ctx.switches.held(type, key)
  private readonly holders: (() => DocOp[])[] = []

  constructor(ctx: SyncContext, reconcile: ReconcileHooks, managers: Managers) {
    this.ctx = ctx
    this.reconcile = reconcile
    this.managers = managers
  }

  /**
   * Whoever keeps edits back for a while reports them here. They stand in the mirror, and a resume point must
   * not take them for something that the session has.
   */
  holdsBack(edits: () => DocOp[]): void {
    this.holders.push(edits)
  }

  heldEdits(): DocOp[] {
    return this.holders.flatMap((edits) => edits())
  }

  /** The optimistic document. The client replaces it on a resync, so nobody keeps it. */
  get doc(): Doc {
    return this.ctx.client.doc
  }

  get viewer(): boolean {
    return this.ctx.client.role === 'viewer'
  }

  get ready(): boolean {
    return this.ctx.status.ready
  }

  get mayShare(): boolean {
    return this.ready && !this.viewer
  }

  /** Not the wall time: when that is set back, all that Live did before would have happened just now. */
  now(): number {
    return this.ctx.clock.monotonic()
  }

  /** A time that Live or a file tells, as `now` counts it. */
  fromWallTime(time: number): number {
    const { clock } = this.ctx
    return clock.monotonic() - (clock.now() - time)
  }

  /** Milliseconds since `time`; infinite for what never happened. */
  since(time: number | undefined): number {
    return time === undefined ? Infinity : this.now() - time
  }

  /** Whether this Live made the object from the session. */
  fromSession(docId: string): boolean {
    return this.ctx.clipsFromSession.has(docId)
  }

  liveOf(docId: string): LiveNode | undefined {
    return this.ctx.shadow.get(this.ctx.ids.toLive(docId))
  }

  /** This Live couldn't load what the session has there. */
  isLacked(docId: string): boolean {
    const { failed, lackedPlugins } = this.ctx
    const isOut = failed.has(docId) || lackedPlugins.has(docId) || this.reconcile.keptOut?.(docId)
    return isOut === true && !this.liveOf(docId)
  }

  docIdOf(live: LiveNode): string {
    return docIdOfLive(this.ctx.ids, live)
  }

  nodeOf(live: LiveNode): DocNode | undefined {
    return this.doc.get(this.docIdOf(live))
  }

  hasParentOf({ parent }: LiveNode): boolean {
    return parent !== null && this.doc.has(this.ctx.ids.toDoc(parent))
  }

  /** The node's place in words, for messages. */
  pathOf(docId: string): string {
    return nodePath(this.doc, docId)
  }

  /** Has the session's state of the node written into Live again. */
  giveBack(docId: string): void {
    this.reconcile.dirty(docId)
    this.reconcile.soon()
  }

  /** Submits a `set`, unless there is nothing in it. */
  set(docId: string, props: Props, kind?: OpKind): void {
    if (Object.keys(props).length > 0) this.ctx.submit({ op: 'set', id: docId, props }, kind)
  }

  /** For the session, which lacks them, the values before Live changed them: no build echoes those. */
  setBase(docId: string, props: Props): void {
    if (Object.keys(props).length > 0)
      this.ctx.submit({ op: 'set', id: docId, props }, 'sync', undefined, true)
  }

  /**
   * Submits a file and what goes with it. `isNoEcho`: the build of the session into Live can't have made
   * it. Held back as an echo, it would stay in this Live alone, since nothing is written over it.
   */
  setFile(docId: string, props: Props, isNoEcho: boolean): void {
    this.ctx.submit({ op: 'set', id: docId, props }, 'edit', undefined, isNoEcho)
  }

  /** Live's props as a `set` takes them, without the keys of switches that are off. */
  docProps({ id, type, props }: LiveNode, dropped?: string[]): Props {
    if (!isNodeType(type)) return {}
    const { ids, log } = this.ctx
    const options = { log, held: this.held, liveId: id, ...(dropped && { dropped }) }
    return docProps(ids, type, props, true, options)
  }

  /** What the person has moved while Live wrote it stands in the mirror already. */
  placeBefore({ id }: LiveNode, before?: Props): Props | undefined {
    const start = this.ctx.changedInMaking.get(id)?.get('start')
    return before && start !== undefined ? { ...before, start } : before
  }

  /** Gives the props of a clip or locator their place in the session, and Live that place. */
  placeInSession({ id, type, parent }: LiveNode, props: Props, before?: Props): void {
    const key = type === 'locator' ? 'time' : 'start'
    const beat = props[key]
    const places = this.reconcile.places?.()
    if (!places || typeof beat !== 'number' || (type !== 'clip' && type !== 'locator')) return
    const there = Number(before?.[key] ?? NaN)
    const place = { id, track: parent, beat, ...(Number.isFinite(there) && { before: there }) }
    const at = places.toSession(place)
    if (at === beat) return
    props[key] = at
    this.giveBack(id)
  }

  createOp(live: LiveNode, order?: string): CreateOp | null {
    const { ids, shadow, log } = this.ctx
    return createOp(ids, shadow, this.doc, live, { log, held: this.held, ...(order && { order }) })
  }
}

/** A prop that should be a text. */
export const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined
