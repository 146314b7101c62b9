// What the steps of one merge hand on to each other. Each step sees what the ones before it settled.
import { SONG_ID } from '../base/index.ts'
import type { CreateOp, DeleteOp, Doc, DocOp, SpliceOp } from '../document/index.ts'
import { ConflictDrafts } from './conflict-drafts.ts'
import { NewReferences } from './new-references.ts'
import type { MergeSettings } from './types.ts'
import { Versions } from './versions.ts'

export class MergeState extends Versions {
  /** Nodes already dealt with. */
  readonly handled = new Set<string>()
  /** Nodes that the person's accepted deletes take out of the session. */
  readonly taken = new Set<string>()
  /** Keys that the restoring of something deleted holds, by node: later steps leave them alone. */
  readonly refKeys = new Map<string, Set<string>>()
  /** Nodes that such a restoring places. */
  readonly placed = new Set<string>()
  /** Nodes that both sides moved within one parent. */
  readonly bothMoved: string[] = []

  readonly deletes: DeleteOp[] = []
  /** Deletes that wait until the person's moves took out what survives them. */
  readonly lateDeletes: DeleteOp[] = []
  readonly creates: CreateOp[] = []
  /** Sets and moves. */
  readonly updates: DocOp[] = []
  readonly splices: SpliceOp[] = []
  readonly drafts = new ConflictDrafts()

  private myDeletedReturns: string[] | null = null

  readonly refsInMine: NewReferences
  readonly refsInCurrent: NewReferences

  constructor(base: Doc, mine: Doc, current: Doc, settings: MergeSettings) {
    super(base, mine, current, settings)
    this.refsInMine = new NewReferences(this, mine)
    this.refsInCurrent = new NewReferences(this, current)
  }

  /** Returns that the person deleted and the session still has. */
  get deletedReturns(): string[] {
    this.myDeletedReturns ??= this.base
      .children(SONG_ID, 'return')
      .map(({ id }) => id)
      .filter((id) => !this.mine.has(id) && this.current.has(id))
    return this.myDeletedReturns
  }

  /** Whether the session has the node and keeps it. */
  inSession(id: string): boolean {
    return this.current.has(id) && !this.taken.has(id)
  }

  /** Later steps leave these keys of the node to a conflict. */
  holdKeys(id: string, keys: Iterable<string>): void {
    const held = this.refKeys.get(id) ?? new Set()
    for (const key of keys) held.add(key)
    this.refKeys.set(id, held)
  }

  isHeld(id: string, key: string): boolean {
    return this.refKeys.get(id)?.has(key) === true
  }
}
