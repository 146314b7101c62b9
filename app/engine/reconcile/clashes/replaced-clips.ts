// Somebody drags a Session clip to another slot while somebody else, who hasn't seen that, puts a clip into the former
// one. That deletes what lay there in their Live: the clip that has left is to stay.
import { createOpOf } from '@vantoro/core'
import type { Clock, DocChange, DocNode, DocOp, MoveOp, SetOp, SyncChange } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'

/** Until every Live shows the drag, also a busy one. */
const SHOWN_MS = 2000

interface Slot {
  track: string
  scene: string
}

const slotOf = ({ parent, props }: DocNode): Slot => ({
  track: parent!,
  scene: props.scene as string,
})

export class ReplacedClips {
  private readonly client: SyncContext['client']
  private readonly clock: Clock
  /** By clip: the slots from which the person has just dragged it. */
  private readonly left = new Map<string, Slot[]>()
  /** By clip: it and all that was in it. This Live may still show it, and its person drag it. */
  private readonly replaced = new Map<string, DocNode[]>()

  constructor({ client }: Pick<SyncContext, 'client'>, clock: Clock) {
    this.client = client
    this.clock = clock
  }

  noteOwn(changes: readonly DocChange[]): void {
    for (const change of changes) {
      if (change.kind !== 'move' && !(change.kind === 'set' && change.key === 'scene')) continue
      const { id } = change
      const clip = this.client.doc.get(id)
      if (clip?.type !== 'clip' || clip.props.view !== 'session') continue
      const slot = slotOf(clip)
      for (const one of changes)
        if (one.kind === 'move' && one.id === id) slot.track = one.prevParent
        else if (one.kind === 'set' && one.id === id && one.key === 'scene')
          slot.scene = one.prev as string
      this.left.set(id, [...(this.left.get(id) ?? []), slot])
      this.clock.after(SHOWN_MS, () => this.left.delete(id))
    }
  }

  /** Makes the clips again that others have deleted by putting one into a slot that the person's has left. */
  restore({ changes, committed, batch }: Extract<SyncChange, { origin: 'remote' }>): DocOp[] {
    const deleted = changes.flatMap((change) => (change.kind === 'delete' ? change.node : []))
    const clips = deleted.filter(({ type, props }) => type === 'clip' && props.view === 'session')
    if (clips.length === 0) return []
    const { confirmedDoc } = this.client
    const came = new Set(
      committed.map((change) =>
        change.kind === 'create' ? change.node.id : 'id' in change && change.id,
      ),
    )
    // Yet another person may have dragged the clip that was to come.
    const isRefused = batch.dropped?.some(({ code }) => code === 'busy') === true
    const isTaken = ({ track, scene }: Slot): boolean => {
      const there = confirmedDoc.sessionClipAt(track, scene)
      return there ? came.has(there.id) : isRefused
    }
    return clips.flatMap((clip) => {
      const nodes = [clip, ...deleted.filter(({ parent }) => parent === clip.id)]
      if (this.left.get(clip.id)?.some(isTaken)) return nodes.map(createOpOf)
      if (isTaken(slotOf(clip))) {
        this.replaced.set(clip.id, nodes)
        this.clock.after(SHOWN_MS, () => this.replaced.delete(clip.id))
      }
      return []
    })
  }

  /** The session refused the person's drag of the clip, which it had lost already. */
  draggedOut(op: MoveOp | SetOp): DocOp[] {
    const [clip, ...inside] = this.replaced.get(op.id) ?? []
    if (!clip) return []
    if (this.client.doc.has(op.id)) return [op]
    const there =
      op.op === 'move'
        ? { ...clip, parent: op.parent }
        : { ...clip, props: { ...clip.props, ...op.props } }
    return [there, ...inside].map(createOpOf)
  }
}
