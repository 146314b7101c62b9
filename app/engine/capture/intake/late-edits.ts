// The person's edits in what a collaborator has deleted. It stays in Live until their pause, and goes with
// whatever they still did in it. If the app ends before that, their return asks them about it: so a
// resume point must not take these edits for something that the session agreed to.
import { valuesEqual } from '@vantoro/core'
import type { DocOp, Props } from '@vantoro/core'
import { notesLost } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { isLivesOwnName } from '../judging/build-echoes.ts'
import type { BatchFacts } from '../judging/report.ts'
import type { CaptureScope } from '../scope.ts'

export class LateEdits {
  private readonly scope: CaptureScope
  /** By document id. */
  private readonly edits = new Map<string, Props>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    scope.holdsBack(() => this.ops())
  }

  note(live: LiveNode, up: LiveNode, { before = {}, moved }: BatchFacts): void {
    const { scope } = this
    const docId = scope.docIdOf(live)
    if (!scope.reconcile.deletedBySession(docId)) return this.noteNew(live)
    if (live.type === 'clip' && moved)
      scope.ctx.client.submitLate({
        op: 'move',
        id: docId,
        parent: scope.ctx.ids.toDoc(live.parent!),
      })
    const changed = Object.entries(up.props).filter(
      ([key, value]) =>
        before[key] !== undefined &&
        !valuesEqual(value, before[key]) &&
        !(key === 'name' && isLivesOwnName(live.type, value)),
    )
    const props = scope.docProps({ ...up, props: Object.fromEntries(changed) })
    if (Object.keys(props).length === 0) return
    this.edits.set(docId, { ...this.edits.get(docId), ...props })
    if (live.type === 'clip') scope.ctx.client.submitLate({ op: 'set', id: docId, props })
    else this.tellLost(live)
  }

  /** The person changed or removed what is in a clip that the session has lost. */
  tellLost({ type, parent }: Pick<LiveNode, 'type' | 'parent'>): void {
    const { reconcile, ctx } = this.scope
    const clip = ctx.ids.toDoc(parent ?? '')
    if (type === 'note' && reconcile.deletedBySession(clip)) ctx.problem(notesLost(clip))
  }

  private ops(): DocOp[] {
    for (const id of this.edits.keys())
      if (!this.scope.reconcile.deletedBySession(id)) this.edits.delete(id)
    return Array.from(this.edits, ([id, props]) => ({ op: 'set', id, props }))
  }

  /** What is made in such an object has no place in the session either. */
  private noteNew(live: LiveNode): void {
    const { id, parent } = live
    const { reconcile, ctx } = this.scope
    if (parent === null) return
    this.tellLost(live)
    const isLeaving = reconcile.deletedBySession(ctx.ids.toDoc(parent))
    if (isLeaving || ctx.localOnly.has(parent)) ctx.localOnly.add(id)
  }
}
