// Which nodes were made to name another since the base: by a send, a group, a routing or a groove.
// Every deleted node is asked about, so the document is read once, and not at all for notes and clips.
import type { Doc, DocNode } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { referencesOf } from './references.ts'
import { isUsual } from './versions.ts'
import type { Versions } from './versions.ts'

export interface NewReference {
  holder: string
  keys: string[]
}

/** What a send, a group, a routing or a groove can name. */
const NAMEABLE: ReadonlySet<NodeType> = new Set(['track', 'return', 'groove'])

export class NewReferences {
  private readonly versions: Versions
  private readonly doc: Doc
  private byTarget: Map<string, NewReference[]> | null = null

  constructor(versions: Versions, doc: Doc) {
    this.versions = versions
    this.doc = doc
  }

  /** The references to `root` from outside `inside`. */
  to(root: string, inside?: ReadonlySet<string>): NewReference[] {
    const type = this.doc.get(root)?.type
    if (!type || !NAMEABLE.has(type)) return []
    this.byTarget ??= this.read()
    const references = this.byTarget.get(root) ?? []
    return references.filter(({ holder }) => holder !== root && !inside?.has(holder))
  }

  private read(): Map<string, NewReference[]> {
    const { base, same } = this.versions
    const byTarget = new Map<string, NewReference[]>()
    for (const node of this.doc.all()) {
      const made = referencesOf(node)
      if (made.length === 0 || !this.counts(node)) continue
      const before = base.get(node.id)
      const isMade = (key: string): boolean =>
        !same(node.props[key], before?.props[key], key) && !isUsual(key, before, node)
      for (const { target, keys } of made) {
        if (!keys.some(isMade)) continue
        let references = byTarget.get(target)
        if (!references) byTarget.set(target, (references = []))
        const last = references.at(-1)
        if (last?.holder === node.id) last.keys.push(...keys)
        else references.push({ holder: node.id, keys: [...keys] })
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
