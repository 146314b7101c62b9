// Every local operation passes this gate on its way to the session. It decides, key by key, what may be
// shared now; undo and automation have their own methods.
import { dropOldest, isRenderKey, messageOf, parseNestedSoundKey, valuesEqual } from '@vantoro/core'
import type { ApplyResult, DocChange, DocOp, Json, OpKind } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { BuildGuard, Reconciler } from '../../reconcile/index.ts'
import type { Conflicts, FolderLedger, Returning } from '../../return/index.ts'
import { idOfChange, isFirstFile, isReading } from '../undo/index.ts'

/** Long enough for Live's burst of echoes to end before the session's value is written again. */
export const REWRITE_DELAY_MS = 150
const MADE_HERE_LIMITS = { note: 50_000, clip: 20_000 }
const HOLDS_LOGGED = 20
const HOLDS_LOGGED_EVERY = 200

export interface SubmitGateOptions {
  build: BuildGuard
  reconciler: Pick<
    Reconciler,
    'markDirty' | 'follow' | 'markOwn' | 'noteUndone' | 'soon' | 'onDropped'
  >
  kept: Returning['kept']
  /** A return is reading Live or has not merged yet. */
  returnPending: () => boolean
  conflicts: Pick<Conflicts, 'ownPart' | 'extendVersion' | 'editsContents' | 'beforeLocalEdit'>
  folder: Pick<FolderLedger, 'heldAtSubmit' | 'isResharing'>
  /** The key's value in Live before the latest change. */
  priorValue: (docId: string, key: string) => Json | undefined
}

type Context = Pick<
  SyncContext,
  'client' | 'ids' | 'localOnly' | 'status' | 'log' | 'notesMadeHere' | 'clipsMadeHere'
>

/** Sounds made for peers, and what a plug-in's sound needs: Live never reports them. */
const isMadeBesideLive = (key: string): boolean =>
  isRenderKey(key) || key === 'pcontent' || parseNestedSoundKey(key)?.what === 'c'

const keysOf = (op: DocOp): string[] => (op.op === 'set' ? Object.keys(op.props) : [])

/** Null when no key is left. */
function without(op: DocOp, keys: readonly string[]): DocOp | null {
  if (op.op !== 'set' || keys.length === 0) return op
  const rest = Object.entries(op.props).filter(([key]) => !keys.includes(key))
  return rest.length > 0 ? { ...op, props: Object.fromEntries(rest) } : null
}

/** The document put the node elsewhere than Live has it, as when its slot holds a collaborator's clip. */
function tookOtherwise(op: DocOp, changes: readonly DocChange[]): boolean {
  if (op.op === 'delete' || op.op === 'splice') return false
  const asked = op.op === 'move' ? {} : op.props
  return changes.some((change) =>
    change.kind === 'set'
      ? !valuesEqual(change.value, asked[change.key])
      : change.kind === 'create' && change.node.props.scene !== asked.scene,
  )
}

export class SubmitGate {
  private readonly ctx: Context
  private readonly options: SubmitGateOptions
  /** Above 0 while the app submits on its own behalf. */
  private own = 0

  constructor(ctx: Context, options: SubmitGateOptions) {
    this.ctx = ctx
    this.options = options
  }

  readonly submit: SyncContext['submit'] = (
    given,
    kind = 'edit',
    making = [],
    theirs = false,
    inside = [],
  ) => {
    if (this.ctx.client.role === 'viewer') return
    const { conflicts, folder } = this.options
    let op: DocOp | null = given
    if (kind !== 'decision') {
      if (this.own === 0) op = this.pastBuildGuard(op, making, theirs)
      op &&= this.pastKeptValues(op, kind)
      if (op && kind === 'edit' && this.own === 0) op = conflicts.ownPart(op)
      if (op?.op === 'set') op = without(op, folder.heldAtSubmit(op.id, keysOf(op)))
    }
    if (!op || (kind === 'edit' && this.joinsVersion(op))) return
    if (kind === 'edit') this.noteEdit(op, inside)
    this.send(op, kind)
  }

  submitOwn(op: DocOp, kind: OpKind = 'edit'): void {
    this.asOwn(() => this.submit(op, kind))
  }

  asOwn(run: () => void): void {
    this.own++
    try {
      run()
    } finally {
      this.own--
    }
  }

  /** For undo and redo: past every filter, and written into Live at once. */
  applyEdits(ops: DocOp[]): ApplyResult[] {
    if (!this.ctx.status.ready) return []
    const { reconciler } = this.options
    const results = this.shareDone(ops)
    const changes = results.flatMap((one) => (one.status === 'applied' ? one.changes : []))
    for (const change of changes) reconciler.markOwn(idOfChange(change))
    reconciler.follow(changes)
    reconciler.noteUndone(changes)
    return results
  }

  /** For what Live has done already, and for automation, which writes its lanes into Live by itself. */
  shareDone(ops: DocOp[], options?: { sync: boolean }): ApplyResult[] {
    const { client } = this.ctx
    if (client.role === 'viewer') return []
    for (const op of ops) this.options.conflicts.beforeLocalEdit(op)
    return client.submit(ops, options)
  }

  /** While the session is first written into Live, what Live reports is mostly its echo. */
  private pastBuildGuard(op: DocOp, making: readonly string[], theirs: boolean): DocOp | null {
    const { build } = this.options
    const keys = keysOf(op)
    if (!build.active || (op.op === 'set' && keys.every(isMadeBesideLive))) return op
    const has = (id: string): boolean => this.ctx.client.doc.has(id)
    if (op.op === 'create' && !has(op.id)) build.noteMade(op.id)
    if (!theirs && build.holds(op, has)) {
      this.noteHeld(op, keys)
      return null
    }
    const held = keys.filter((key) => making.includes(key))
    if (held.length === 0 || !build.holdsMaking(op, has)) return op
    this.noteHeld(op, held)
    return without(op, held)
  }

  private noteHeld({ op, id }: DocOp, keys: string[]): void {
    const { build } = this.options
    const { held } = build
    if (held <= HOLDS_LOGGED || held % HOLDS_LOGGED_EVERY === 0) {
      const fields = { op, id, ...(op === 'set' && { keys: keys.slice(0, 8) }), held }
      this.ctx.log.debug('not shared while the session is being written into Live', fields)
    }
    if (build.rewrite(id)) this.replan(id)
  }

  private replan(docId: string): void {
    this.options.reconciler.markDirty(docId)
    this.options.reconciler.soon(REWRITE_DELAY_MS)
  }

  private pastKeptValues(op: DocOp, kind: OpKind): DocOp | null {
    const { kept, returnPending } = this.options
    const keys = kept.keeping ? keysOf(op).filter((key) => kept.isKept(op.id, key)) : []
    if (keys.length === 0) return op
    if (kind !== 'edit' || returnPending()) return without(op, keys)
    // The person changed a kept value again: this one is theirs to share.
    kept.unkeep(op.id, keys)
    return op
  }

  /** Of an object that only a conflict's version has: what the person isn't doing just now decides nothing. */
  private joinsVersion(op: DocOp): boolean {
    const { conflicts, folder } = this.options
    if (op.op !== 'set' || this.ctx.client.confirmedDoc.has(op.id)) return false
    const isEarlier = this.follows(op) || folder.isResharing(op.id, keysOf(op))
    return isEarlier && conflicts.extendVersion(op)
  }

  private noteEdit(op: DocOp, inside: readonly string[]): void {
    const { conflicts } = this.options
    const insideKeys = keysOf(op).filter((key) => inside.includes(key))
    if (insideKeys.length > 0) conflicts.editsContents(op.id, insideKeys)
    conflicts.beforeLocalEdit(op)
    if (op.op !== 'create' || (op.type !== 'note' && op.type !== 'clip')) return
    const made = op.type === 'note' ? this.ctx.notesMadeHere : this.ctx.clipsMadeHere
    made.add(op.id)
    dropOldest(made, MADE_HERE_LIMITS[op.type])
  }

  /** Whether the values only follow their object into the session, and nobody has set them. */
  private follows(op: DocOp): boolean {
    const { doc } = this.ctx.client
    const node = doc.get(op.id)
    if (op.op !== 'set' || !node) return false
    const changes = Object.entries(op.props).flatMap(([key, value]): DocChange[] => {
      const prev = node.props[key] ?? this.options.priorValue(node.id, key)
      if (valuesEqual(prev, value)) return []
      return [{ kind: 'set', id: node.id, key, value, ...(prev !== undefined && { prev }) }]
    })
    const isRead = (change: DocChange): boolean =>
      ('key' in change && change.key === 'params') || isReading(change, doc)
    return (node.type === 'device' && isFirstFile(changes)) || changes.every(isRead)
  }

  private send(op: DocOp, kind: OpKind): void {
    const { client, ids, localOnly, log } = this.ctx
    const { reconciler } = this.options
    try {
      // An edit would keep others from setting them for a moment.
      const sync = kind === 'sync' || (kind === 'edit' && this.follows(op))
      const [result] = client.submit([op], { sync, decision: kind === 'decision' })
      if (result?.status === 'applied') {
        if (op.op === 'create') localOnly.delete(ids.liveIdOf(op))
        if (kind === 'decision' || tookOtherwise(op, result.changes))
          reconciler.follow(result.changes)
      } else if (result?.status === 'dropped') {
        const { code, reason } = result
        log.debug('local op not applicable', { op: op.op, code, reason })
        // Live keeps a refused object, which the next full plan would remove, and loses a refused value.
        if (op.op === 'create') reconciler.onDropped([{ i: 0, code, reason }], [op])
        else this.replan(op.id)
      } else if (op.op === 'set' && 'scene' in op.props) this.replan(op.id)
    } catch (error) {
      log.warn('could not submit a change', { error: messageOf(error) })
    }
  }
}
