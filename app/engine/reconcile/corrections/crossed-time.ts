// Somebody puts a clip behind the beat at which somebody else inserts or deletes time, and hasn't seen that yet: it
// goes where it was meant. Whoever did the later of the two sees to it.
import { isArrangementClip } from '@vantoro/core'
import type { Clock, DocChange, DocOp, SyncChange } from '@vantoro/core'
import { movedBeat, movedTime } from '../../context/index.ts'
import type { MovedClips, SyncContext } from '../../context/index.ts'
import { standsInLive } from '../lookups.ts'

type Context = Pick<SyncContext, 'client' | 'ids' | 'shadow'>
type Placing = Extract<DocChange, { kind: 'create' | 'set' }>

const isCreate = (change: DocChange): boolean => change.kind === 'create'
const placesClip = (change: DocChange): change is Placing =>
  change.kind === 'create'
    ? isArrangementClip(change.node)
    : change.kind === 'set' && change.key === 'start'

export class CrossedTime {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly submit: (ops: DocOp[]) => void
  /** Whether Live is yet to get what the document says of a node. */
  private readonly isOnItsWay: (docId: string) => boolean
  /** What this Live has yet to show. */
  private unseen: MovedClips[] = []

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
      const theirs = event.committed.filter(placesClip)
      if (theirs.length === 0) return
      const own = this.unconfirmed()
      const time = movedTime(theirs, client.confirmedDoc)
      if (time) {
        this.unseen = [...this.unseen.filter((one) => this.isUnseen(one)), time]
        const edited = new Set(client.unconfirmedEdits().map(({ id }) => id))
        // A gesture that also concerns what has moved is refused whole, or taken as it is.
        if (edited.isDisjointFrom(new Set(time.ids))) this.follow(own, [time])
      } else {
        const ownTime = movedTime([...own, ...theirs.filter(isCreate)], client.doc)
        if (ownTime) this.follow(theirs, [ownTime])
      }
    } else if (event.origin === 'local' && event.kind === 'edit' && this.unseen.length > 0) {
      this.unseen = this.unseen.filter((one) => this.isUnseen(one))
      this.follow(event.changes.filter(placesClip), this.unseen)
    }
  }

  /** What the person has done that the session is yet to confirm. */
  private unconfirmed(): Placing[] {
    const { doc, confirmedDoc } = this.ctx.client
    return this.ctx.client.unconfirmedEdits().flatMap((op): Placing[] => {
      const node = doc.get(op.id)
      if (!isArrangementClip(node)) return []
      if (op.op === 'create') return [{ kind: 'create', node }]
      const { start } = op.op === 'set' ? op.props : {}
      const prev = confirmedDoc.get(op.id)?.props.start
      if (start === undefined || prev === undefined) return []
      return [{ kind: 'set', id: op.id, key: 'start', value: start, prev }]
    })
  }

  private isUnseen({ ids }: MovedClips): boolean {
    const { ctx, isOnItsWay } = this
    const clips = ids.flatMap((id) => ctx.client.doc.get(id) ?? [])
    return (
      clips.length > 0 && clips.every((clip) => isOnItsWay(clip.id) && !standsInLive(ctx, clip))
    )
  }

  private follow(placings: readonly Placing[], times: readonly MovedClips[]): void {
    const moved = new Set(times.flatMap(({ ids }) => ids))
    const placed = new Set(placings.map((one) => (one.kind === 'create' ? one.node.id : one.id)))
    const ops = [...placed.difference(moved)].flatMap((id): DocOp[] => {
      const clip = this.ctx.client.doc.get(id)
      if (!isArrangementClip(clip)) return []
      const before = Number(clip.props.start)
      const start = times.reduce(movedBeat, before)
      return start === before ? [] : [{ op: 'set', id, props: { start } }]
    })
    // After everybody has heard of the clips.
    if (ops.length > 0) this.clock.after(0, () => this.submit(ops))
  }
}
