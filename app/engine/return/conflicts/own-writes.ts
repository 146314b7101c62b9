// Live reports what the app wrote for a preview as though the person had changed it. This distinguishes
// those echoes from real edits, which would decide the conflict.
import type { DocOp, Json, Props } from '@vantoro/core'
import { sameValue } from '../../context/index.ts'
import type { LiveWrite, SyncContext } from '../../context/index.ts'
import { sameByHash } from '../merge-base.ts'

const OWN_WRITE_SETTLE_MS = 8000
const WRITES_PER_KEY = 8

const same = sameByHash(sameValue)

type Context = Pick<SyncContext, 'client' | 'clock' | 'log'>
type ByNodeAndKey<T> = Map<string, Map<string, T>>

function put<T>(table: ByNodeAndKey<T>, id: string, key: string, value: T): void {
  table.set(id, (table.get(id) ?? new Map<string, T>()).set(key, value))
}

function remove(table: ByNodeAndKey<unknown>, id: string, key: string): void {
  const keys = table.get(id)
  keys?.delete(key)
  if (keys?.size === 0) table.delete(id)
}

export class OwnWrites {
  private readonly ctx: Context
  private readonly writeAgain: (docId: string) => void
  /** Values that a change of a preview made the document show, until they are written into Live. */
  private readonly marks: ByNodeAndKey<Json> = new Map()
  private readonly written: ByNodeAndKey<{ value: Json; at: number }[]> = new Map()

  constructor(ctx: Context, writeAgain: (docId: string) => void) {
    this.ctx = ctx
    this.writeAgain = writeAgain
  }

  /** Marks what the work changes on these nodes. */
  owning<T>(ids: Iterable<string>, work: () => T): T {
    const before = new Map(Array.from(new Set(ids), (id) => [id, { ...this.shown(id) }]))
    const result = work()
    for (const [id, was] of before) {
      for (const [key, value] of Object.entries(this.shown(id))) {
        if (!same(was[key], value, key)) put(this.marks, id, key, value)
      }
    }
    return result
  }

  dropStale(): void {
    for (const [id, marks] of this.marks) {
      for (const [key, value] of marks)
        if (!same(this.shown(id)[key], value, key)) remove(this.marks, id, key)
    }
  }

  noteWritten(writes: readonly LiveWrite[]): void {
    const at = this.ctx.clock.monotonic()
    for (const { docId, keys, loads } of writes) {
      const marks = this.marks.get(docId)
      if (!marks) continue
      const props = this.shown(docId)
      const marked = loads ? [...marks.keys()] : keys.filter((key) => marks.has(key))
      const standing = marked.filter((key) => same(marks.get(key), props[key], key))
      for (const key of marked) remove(this.marks, docId, key)
      // After a load Live may report any key of the node.
      for (const key of loads && standing.length > 0 ? Object.keys(props) : standing) {
        const value = props[key]!
        const others =
          this.written
            .get(docId)
            ?.get(key)
            ?.filter((entry) => !same(entry.value, value, key)) ?? []
        put(this.written, docId, key, [...others, { value, at }].slice(-WRITES_PER_KEY))
      }
    }
  }

  /** The operation without Live's echoes; null when it is nothing else. */
  ownPart(op: DocOp): DocOp | null {
    if (op.op !== 'set' || (this.written.size === 0 && this.marks.size === 0)) return op
    this.forgetSettled()
    const { log } = this.ctx
    const { id } = op
    const theirs: [string, Json][] = []
    let isOutdated = false
    for (const [key, value] of Object.entries(op.props)) {
      if (
        !this.written
          .get(id)
          ?.get(key)
          ?.some((entry) => same(entry.value, value, key))
      ) {
        remove(this.written, id, key)
        remove(this.marks, id, key)
        theirs.push([key, value])
      } else if (same(this.shown(id)[key], value, key)) {
        log.debug("what Live told is the app's own writing for a conflict: not shared", {
          node: id,
          key,
        })
      } else {
        log.info(
          'Live told a value the app wrote for a conflict that the document has another of: written again',
          { node: id, key },
        )
        isOutdated = true
      }
    }
    if (isOutdated) this.writeAgain(id)
    if (theirs.length === Object.keys(op.props).length) return op
    return theirs.length > 0 ? { ...op, props: Object.fromEntries(theirs) } : null
  }

  private forgetSettled(): void {
    const oldest = this.ctx.clock.monotonic() - OWN_WRITE_SETTLE_MS
    for (const [id, keys] of this.written) {
      for (const [key, entries] of keys) {
        if (entries.at(-1)!.at < oldest) remove(this.written, id, key)
        else if (entries[0]!.at < oldest)
          keys.set(
            key,
            entries.filter(({ at }) => at >= oldest),
          )
      }
    }
  }

  private shown(id: string): Props {
    return this.ctx.client.doc.get(id)?.props ?? {}
  }
}
