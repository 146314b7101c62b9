// Keeps what was computed from a node for as long as the node, all below it and whatever else went into
// the result stay the same. It goes by content, so it outlives the document object: a client replaces
// its document whenever it rebases.
import type { Doc } from '@vantoro/core'

export class NodeCache<T> {
  private readonly entries = new Map<string, { sum: string; context: string; value: T }>()
  private pruneAt = 0

  /** `context` must change whenever anything outside the node's subtree that `make` reads does. */
  get(doc: Doc, id: string, context: string, make: () => T, isUsable?: (kept: T) => boolean): T {
    const sum = doc.subtreeChecksum(id)
    const kept = this.entries.get(id)
    if (kept?.sum === sum && kept.context === context && isUsable?.(kept.value) !== false)
      return kept.value
    const value = make()
    if (!kept) this.prune(doc)
    this.entries.set(id, { sum, context, value })
    return value
  }

  /** Only each time the cache has doubled, so that filling it stays linear. */
  private prune(doc: Doc): void {
    if (this.entries.size < this.pruneAt) return
    for (const id of this.entries.keys()) if (!doc.has(id)) this.entries.delete(id)
    this.pruneAt = 2 * this.entries.size + 16
  }
}
