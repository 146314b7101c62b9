// Somebody edits a clip's notes while somebody else cuts the clip in two, and hasn't seen that yet. Both pieces have
// the notes of all of it, so the edit is repeated in the new one: that may be where it is heard.
import { deriveId, valuesEqual } from '@vantoro/core'
import type { Clock, DocChange, DocNode, DocOp, SyncChange } from '@vantoro/core'
import { cutClips } from '../../context/index.ts'
import type { Cut, SyncContext } from '../../context/index.ts'
import { standsInLive } from '../lookups.ts'

type Context = Pick<SyncContext, 'client' | 'ids' | 'shadow'>

const IDENTITY = ['pitch', 'start', 'duration'] as const

const opOf = (change: DocChange): DocOp | [] => {
  if (change.kind === 'create') return { op: 'create', ...change.node } as DocOp
  if (change.kind === 'delete') return { op: 'delete', id: change.node.id }
  if (change.kind !== 'set' || change.value === undefined) return []
  return { op: 'set', id: change.id, props: { [change.key]: change.value } }
}

export class CutNotes {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly submit: (ops: DocOp[]) => void
  private readonly isOnItsWay: (docId: string) => boolean
  /** What this Live has yet to show. */
  private unseen: Cut[] = []

  constructor(
    ctx: Context,
    clock: Clock,
    submit: (ops: DocOp[]) => void,
    isOnItsWay: (docId: string) => boolean,
  ) {
    this.ctx = ctx
    this.clock = clock
    this.submit = submit
    this.isOnItsWay = isOnItsWay
  }

  onDocChange(event: SyncChange): void {
    const { client } = this.ctx
    if (event.origin === 'remote') {
      const cuts = cutClips(event.committed, client.confirmedDoc)
      if (cuts.length === 0) return
      this.unseen = [...this.unseen.filter((one) => this.isUnseen(one)), ...cuts]
      this.repeat(client.unconfirmedEdits(), cuts)
    } else if (event.origin === 'local' && event.kind === 'edit' && this.unseen.length > 0) {
      this.unseen = this.unseen.filter((one) => this.isUnseen(one))
      this.repeat(event.changes.flatMap(opOf), this.unseen)
    }
  }

  private isUnseen({ clip: { id } }: Cut): boolean {
    const clip = this.ctx.client.doc.get(id)
    return clip !== undefined && this.isOnItsWay(id) && !standsInLive(this.ctx, clip)
  }

  private repeat(edits: readonly DocOp[], cuts: readonly Cut[]): void {
    const { confirmedDoc } = this.ctx.client
    const ops = cuts.flatMap(({ clip, piece }) =>
      edits.flatMap((op): DocOp[] => {
        const copy = deriveId(op.id, piece.id)
        if (op.op === 'create')
          return op.type === 'note' && op.parent === clip.id
            ? [{ ...op, id: copy, parent: piece.id }]
            : []
        const note = confirmedDoc.get(op.id)
        if (note?.type !== 'note' || note.parent !== clip.id) return []
        const same = (one: DocNode): boolean =>
          IDENTITY.every((key) => valuesEqual(one.props[key], note.props[key]))
        const there = confirmedDoc.children(piece.id, 'note').find(same)
        return there ? [{ ...op, id: there.id }] : []
      }),
    )
    // After everybody has heard of the piece.
    if (ops.length > 0) this.clock.after(0, () => this.submit(ops))
  }
}
