// Merges offline work with what the session did meanwhile. Compatible changes are applied; where both
// sides changed the same thing, both versions go into a conflict record and the person decides.
import { SONG_ID } from '../base/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import { bothSides } from './both-sides.ts'
import { conflictOf, recordProps } from './conflict-records.ts'
import { dryRun } from './dry-run.ts'
import { MergeState } from './merge-state.ts'
import { myDeletes } from './my-deletes.ts'
import { records } from './records.ts'
import { orphans } from './orphans.ts'
import type { Conflict, MergeOptions, MergeResult } from './types.ts'
import { splitRefs } from './references.ts'
import { createOpOf, inCreationOrder } from './recreate.ts'

/** One merge: made for one run. The same documents give the same operations and records. */
class Merger {
  private readonly state: MergeState
  private readonly options: MergeOptions
  /** Records that the person made offline. */
  private readonly carried = new Set<string>()

  /**
   * `base` is the session when the person's unseen work began, `mine` has that work in it, `current`
   * is the session now. None of them is changed.
   */
  constructor(base: Doc, mine: Doc, current: Doc, options: MergeOptions) {
    this.state = new MergeState(base, mine, current, options)
    this.options = options
  }

  run(): MergeResult {
    const { state } = this
    // Which documents have a node decides its step, and each step relies on the earlier ones. What only
    // the session has stays as it is.
    records(state) // Conflict records, wherever they are.
    myDeletes(state) // In the base and the session: the person deleted it.
    orphans(state) // In the base and mine, or new inside such a thing: others deleted it.
    myCreates(state) // Only in mine.
    bothSides(state) // In mine and in the session.
    return this.finish(dryRun(state))
  }

  /** Writes the conflict into the document; a record that is there already opens again. */
  recordOp(conflict: Conflict, now: number): DocOp {
    const { id, target, kind } = conflict
    const props = recordProps(conflict, this.options.author, now)
    return this.state.current.has(id) || this.carried.has(id)
      ? { op: 'set', id, props }
      : { op: 'create', id, type: 'conflict', parent: SONG_ID, props: { target, kind, ...props } }
  }

  private finish(tried: DocOp[]): MergeResult {
    const { author, now = Date.now() } = this.options
    const conflicts = Array.from(this.state.drafts.all(), (draft) => conflictOf(draft, author))
    // Records that an earlier run of this merge wrote are unknown to the person's document, which looks
    // like a delete. They are written again instead.
    const written = new Set(conflicts.map(({ id }) => id))
    const accepted = tried.filter((op) => op.op !== 'delete' || !written.has(op.id))
    for (const op of accepted) {
      if (op.op === 'create' && op.type === 'conflict') this.carried.add(op.id)
    }
    return {
      ops: [...accepted, ...conflicts.map((conflict) => this.recordOp(conflict, now))],
      conflicts,
      applied: accepted.length,
    }
  }
}

export const merge3 = (base: Doc, mine: Doc, current: Doc, options: MergeOptions): MergeResult =>
  new Merger(base, mine, current, options).run()

// The person's new nodes, as far as what holds them is in the session or new as well.
function myCreates(merge: MergeState): void {
  const { base, mine, current, handled, creates, updates } = merge
  const made = merge.missing.filter(
    (node) => !base.has(node.id) && !handled.has(node.id) && !merge.skip(node),
  )
  const creating = new Set<string>()
  for (const node of inCreationOrder(mine, made)) {
    const { id, parent } = node
    if (parent === null || !(current.has(parent) || creating.has(parent))) continue
    creating.add(id)
    const create = createOpOf(node)
    for (const key of merge.refKeys.get(id) ?? []) delete create.props[key]
    creates.push(create)
    const refs = splitRefs(create)
    if (refs) updates.push({ op: 'set', id, props: refs })
  }
}
