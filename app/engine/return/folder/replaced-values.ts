// What collaborators have replaced while the storage folder was out. Live can't take theirs without it, so
// a change that the person makes meanwhile still builds on the former values.
import { valuesEqual } from '@vantoro/core'
import type { Json, SyncChange } from '@vantoro/core'
import type { FolderEntry } from '../../context/index.ts'
import { isFileKey, watches } from './slot-names.ts'

interface Replaced {
  prev: Json
  by?: string
}

export class ReplacedValues {
  private readonly byNode = new Map<string, Map<string, Replaced>>()

  get size(): number {
    return this.byNode.size
  }

  note(event: SyncChange): void {
    const by = event.origin === 'remote' ? event.batch.actor.name : ''
    for (const change of event.changes) {
      if (change.kind !== 'set' || !isFileKey(change.key)) continue
      const { id, key, prev = null } = change
      const values = this.byNode.get(id) ?? new Map<string, Replaced>()
      this.byNode.set(id, values)
      if (!values.has(key)) values.set(key, { prev, ...(by && { by }) })
    }
  }

  /** Makes them the basis of a change that was made since, which is then to be merged with theirs. */
  putUnder(entry: FolderEntry): void {
    const isOf = (key: string): boolean =>
      watches(entry, key) || (entry.kind === 'preset' && key === 'presetFiles')
    const replaced = [...(this.byNode.get(entry.docId) ?? [])].filter(
      ([key, { prev }]) => isOf(key) && !valuesEqual(entry.basis?.[key] ?? null, prev),
    )
    if (replaced.length === 0) return
    const { by } = replaced[0]![1]
    entry.theirs = true
    if (by !== undefined) entry.by = by
    const values = replaced.map(([key, { prev }]) => [key, prev] as const)
    entry.basis = { ...entry.basis, ...Object.fromEntries(values) }
  }

  /** The person has written the key themselves, or the node is gone. */
  forget(docId: string, key?: string): void {
    if (key === undefined) this.byNode.delete(docId)
    else this.byNode.get(docId)?.delete(key)
  }

  clear(): void {
    this.byNode.clear()
  }
}
