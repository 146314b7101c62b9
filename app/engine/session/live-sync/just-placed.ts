// The clips and tracks that this person has just made or put elsewhere. Whoever deletes that scene, track or group at
// the same moment hasn't seen them there.
import type { Clock, Doc, DocNode, DocOp, SyncChange } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'

/** For others' Lives to show them, and for somebody who is just deleting to notice it. */
const NOTICED_MS = 1000
/** Longer than the relay takes to pass on what it doesn't refuse. */
const ANSWERED_MS = 30_000

const PLACES: ReadonlySet<string> = new Set(['scene', 'group'])

interface Placed {
  at: number
  /** When the relay had passed it on. */
  sharedAt?: number
}

export class JustPlaced {
  private readonly clock: Clock
  private readonly placed = new Map<string, Placed>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  note({ origin, changes }: SyncChange, doc: Doc): void {
    if (origin !== 'local') return
    for (const change of changes) {
      const id = 'node' in change ? change.node.id : change.id
      const isPlace = change.kind === 'set' ? PLACES.has(change.key) : change.kind !== 'delete'
      const type = doc.get(id)?.type
      if (isPlace && (type === 'clip' || type === 'track'))
        this.placed.set(id, { at: this.clock.monotonic() })
    }
  }

  /** This person's clips that the session has in another scene than they chose: somebody else has filled that slot. */
  elsewhere(
    { origin, changes }: SyncChange,
    { client, shadow, ids }: Pick<SyncContext, 'client' | 'shadow' | 'ids'>,
  ): DocNode[] {
    if (origin === 'remote') return []
    const { doc, confirmedDoc } = client
    const isOwn = ({ id, props }: DocNode): boolean =>
      this.placed.has(id) || confirmedDoc.get(id)?.props.scene !== props.scene
    return changes.flatMap((change) => {
      const isPlace = change.kind === 'create' || (change.kind === 'set' && change.key === 'scene')
      const clip = isPlace ? doc.get('node' in change ? change.node.id : change.id) : undefined
      const chosen = clip && shadow.prop(ids.toLive(clip.id), 'scene')
      if (typeof chosen !== 'string') return []
      const other = doc.sessionClipAt(clip!.parent!, ids.toDoc(chosen))
      return other && other.id !== clip!.id && isOwn(clip!) && !isOwn(other) ? clip! : []
    })
  }

  noteShared(ops: readonly DocOp[]): void {
    for (const { id } of ops) {
      const one = this.placed.get(id)
      if (one) one.sharedAt ??= this.clock.monotonic()
    }
  }

  ids(): string[] {
    const now = this.clock.monotonic()
    for (const [id, { at, sharedAt }] of this.placed) {
      // On a slow line others' deletes are on their way as long as this was.
      const end = sharedAt === undefined ? at + ANSWERED_MS : 2 * sharedAt - at + NOTICED_MS
      if (now > end) this.placed.delete(id)
    }
    return [...this.placed.keys()]
  }
}
