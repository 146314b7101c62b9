// Which tracks and returns were made to name a node since the base: by a send, a group or a routing.
// Every deleted node is asked about, so the document is read once.
import type { Doc, DocNode } from '../document/index.ts'
import { refTarget } from './references.ts'
import type { Versions } from './versions.ts'

export interface Reference {
  holder: string
  keys: string[]
}

export class MadeReferences {
  private readonly versions: Versions
  private readonly doc: Doc
  private byTarget: Map<string, Reference[]> | null = null

  constructor(versions: Versions, doc: Doc) {
    this.versions = versions
    this.doc = doc
  }

  /** The references to `root` from outside `inside`. */
  to(root: string, inside?: ReadonlySet<string>): Reference[] {
    this.byTarget ??= this.read()
    const references = this.byTarget.get(root) ?? []
    return references.filter(({ holder }) => holder !== root && !inside?.has(holder))
  }

  private read(): Map<string, Reference[]> {
    const byTarget = new Map<string, Reference[]>()
    for (const node of this.doc.all()) {
      if ((node.type !== 'track' && node.type !== 'return') || !this.counts(node)) continue
      const before = this.versions.base.get(node.id)?.props
      for (const [key, value] of Object.entries(node.props)) {
        const target = refTarget(key, value)
        if (target === null || this.versions.same(value, before?.[key])) continue
        let references = byTarget.get(target)
        if (!references) byTarget.set(target, (references = []))
        const last = references.at(-1)
        if (last?.holder === node.id) last.keys.push(key)
        else references.push({ holder: node.id, keys: [key] })
      }
    }
    return byTarget
  }

  private counts(node: DocNode): boolean {
    const { base, mine, current, skip } = this.versions
    const isDeletedByMe = this.doc === current && base.has(node.id) && !mine.has(node.id)
    return !skip(node) && !isDeletedByMe
  }
}
