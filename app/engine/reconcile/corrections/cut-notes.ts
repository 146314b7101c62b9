// Somebody edits a clip's notes while somebody else cuts the clip in two, and hasn't seen that yet. Both pieces have
// the notes of all of it, so the edit is repeated in the new one: that may be where it is heard.
import { deriveId, valuesEqual } from '@vantoro/core'
import type { DocChange, DocNode, DocOp, SyncChange } from '@vantoro/core'
import { cutClips } from '../../context/index.ts'
import type { Cut, SyncContext } from '../../context/index.ts'
import type { LiveSight } from './crossed-time.ts'

const IDENTITY = ['pitch', 'start', 'duration'] as const

const opOf = (change: DocChange): DocOp | [] => {
  if (change.kind === 'create') return { op: 'create', ...change.node } as DocOp
  if (change.kind === 'delete') return { op: 'delete', id: change.node.id }
  if (change.kind !== 'set' || change.value === undefined) return []
  return { op: 'set', id: change.id, props: { [change.key]: change.value } }
}

export class CutNotes {
  private readonly client: SyncContext['client']
  private readonly sight: LiveSight
  /** What this Live has yet to show. */
  private unseen: Cut[] = []

  constructor({ client }: Pick<SyncContext, 'client'>, sight: LiveSight) {
    this.client = client
    this.sight = sight
  }

  onDocChange(event: SyncChange): void {
    const { client, sight } = this
    if (event.origin === 'remote') {
      const cuts = cutClips(event.committed, client.confirmedDoc)
      if (cuts.length === 0) return
      this.unseen = [...this.unseen.filter(({ clip }) => sight.isBehind(clip.id)), ...cuts]
      this.repeat(client.unconfirmedEdits(), cuts)
    } else if (event.origin === 'local' && event.kind === 'edit' && this.unseen.length > 0) {
      this.unseen = this.unseen.filter(({ clip }) => sight.isBehind(clip.id))
      this.repeat(event.changes.flatMap(opOf), this.unseen)
    }
  }

  private repeat(edits: readonly DocOp[], cuts: readonly Cut[]): void {
    const { confirmedDoc } = this.client
    const ops = cuts.flatMap(({ clip, piece }) =>
      edits.flatMap((op): DocOp[] => {
        if (op.op === 'create') {
          if (op.type !== 'note' || op.parent !== clip.id) return []
          return [{ ...op, id: deriveId(op.id, piece.id), parent: piece.id }]
        }
        const note = confirmedDoc.get(op.id)
        if (note?.type !== 'note' || note.parent !== clip.id) return []
        const same = (one: DocNode): boolean =>
          IDENTITY.every((key) => valuesEqual(one.props[key], note.props[key]))
        const there = confirmedDoc.children(piece.id, 'note').find(same)
        return there ? [{ ...op, id: there.id }] : []
      }),
    )
    if (ops.length > 0) this.sight.submitSoon(ops)
  }
}
