// Somebody edits a chain of a rack, and a collaborator's new contents, in which that chain has another
// number, cross the edit: it is repeated where the chain is now.
import { chainPlaceOf, followChain } from '@vantoro/core'
import type { Clock, DocChange, DocOp, Json, Props, SyncChange } from '@vantoro/core'
import { chainsMovedBy, sameValue } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'

/** For so long an edit may be unknown to whoever shares the rack's contents. */
const CROSSING_MS = 5000

interface Edit {
  value: Json
  before: Json | undefined
  at: number
}

export class ChainEdits {
  private readonly client: SyncContext['client']
  private readonly ids: SyncContext['ids']
  private readonly clock: Clock
  private readonly submit: (ops: DocOp[]) => void
  /** By rack and key. */
  private readonly lately = new Map<string, Map<string, Edit>>()

  constructor(
    { client, ids }: Pick<SyncContext, 'client' | 'ids'>,
    clock: Clock,
    submit: (ops: DocOp[]) => void,
  ) {
    this.client = client
    this.ids = ids
    this.clock = clock
    this.submit = submit
    ids.chains.formerNames = (id) => this.formerNames(id)
  }

  onDocChange(event: SyncChange): void {
    const { origin, changes } = event
    // Whoever renames a chain shares that before new contents: one that comes with them is another chain.
    const moved = chainsMovedBy(event, { client: this.client, ids: this.ids }, true)
    if (origin === 'local') return this.note(changes.filter((change) => change.kind === 'set'))
    for (const [id, moves] of moved) {
      const edits = this.lately.get(id)
      if (!edits) continue
      this.lately.delete(id)
      const props: Props = {}
      for (const [key, { value, at }] of edits) {
        if (!this.isCrossing(at) || !this.stood(id, key, value, changes)) continue
        const now = followChain(key, moves)
        if (now !== undefined) props[now] = value
        // The edit is still on its way to another chain.
        const theirs = this.client.confirmedDoc.get(id)?.props[key]
        if (theirs !== undefined && this.client.hasPendingWrite(id, key)) props[key] ??= theirs
      }
      this.repeat(id, props)
    }
  }

  private note(changes: readonly Extract<DocChange, { kind: 'set' }>[]): void {
    const shared = new Set(changes.flatMap(({ id, key }) => (key === 'preset' ? id : [])))
    for (const { id, key, value, prev } of changes) {
      if (value === undefined || shared.has(id) || chainPlaceOf(key) === undefined) continue
      if (!this.lately.has(id)) this.lately.set(id, new Map())
      this.lately.get(id)!.set(key, { value, before: prev, at: this.clock.monotonic() })
    }
  }

  private isCrossing(at: number): boolean {
    return this.clock.monotonic() - at <= CROSSING_MS
  }

  private formerNames(id: string): Props {
    const names: Props = {}
    for (const [key, { before, at }] of this.lately.get(id) ?? [])
      if (key.endsWith(':name') && before !== undefined && this.isCrossing(at)) names[key] = before
    return names
  }

  /** Nobody had changed it again. */
  private stood(id: string, key: string, value: Json, changes: readonly DocChange[]): boolean {
    const change = changes.find((one) => one.kind === 'set' && one.id === id && one.key === key)
    const before = change?.kind === 'set' ? change.prev : this.client.doc.get(id)?.props[key]
    return sameValue(before, value, key)
  }

  /** After everybody has heard of the contents. */
  private repeat(id: string, edits: Props): void {
    this.clock.after(0, () => {
      const now = this.client.doc.get(id)?.props
      const lost = Object.entries(edits).filter(
        ([key, value]) => !sameValue(now?.[key], value, key),
      )
      if (now && lost.length > 0) this.submit([{ op: 'set', id, props: Object.fromEntries(lost) }])
    })
  }
}
