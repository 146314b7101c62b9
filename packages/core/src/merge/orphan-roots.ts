// What others deleted although the person worked in it or refers to it, and which of it belongs
// together.
import type { DeletionEffects, DocNode } from '../document/index.ts'
import type { NewReference } from './new-references.ts'
import type { MergeState } from './merge-state.ts'
import { causeOf, wentWhole } from './places.ts'
import { referencesOf } from './references.ts'
import { inCreationOrder, nodesOf } from './recreate.ts'

/** The document drops sends and groups that lead nowhere, but takes any routing and any groove. */
const isChecked = (key: string): boolean => key === 'group' || /^(?:send|sendOn|ov:send):/.test(key)

/** A node whose delete by others took the person's work along. */
export interface Root {
  id: string
  /** What its delete would do to the person's version. */
  effects: DeletionEffects
  /** What else of the person's refers to it. */
  refs: NewReference[]
  /** Whether anything of the person's needs it; otherwise it stays deleted. */
  isWanted: boolean
  /** The roots that only make sense together. */
  group: Set<Root>
}

export class OrphanRoots {
  private readonly merge: MergeState
  private readonly roots = new Map<string, Root>()
  /** The roots that took each missing node along. */
  private readonly causes = new Map<string, Root[]>()
  /** References that stay deleted, by node. */
  private readonly cut = new Map<string, Set<string>>()

  constructor(merge: MergeState) {
    this.merge = merge
    for (const id of this.find()) this.roots.set(id, this.read(id))
    for (const root of this.roots.values()) this.claim(root)
    const links = this.linkReferences()
    for (const roots of this.causes.values()) {
      if (roots.every((root) => root.isWanted)) for (const root of roots) join(roots[0]!, root)
    }
    for (const [a, b] of links) if (a.isWanted && b.isWanted) join(a, b)
  }

  /** The wanted roots, each group in the order in which its members were found. */
  groups(): Root[][] {
    const wanted = [...this.roots.values()].filter((root) => root.isWanted)
    return [...Map.groupBy(wanted, (root) => root.group).values()]
  }

  /** Whether nothing outside the group took the node along. */
  isWhole(node: DocNode, group: ReadonlySet<Root>): boolean {
    const { current } = this.merge
    const isOnlyLoss = !current.has(node.id) && current.has(node.parent!)
    // Such a note is no root, but went by itself all the same.
    if (isOnlyLoss && this.isIdleNote(node)) return false
    return (this.causes.get(node.id) ?? []).every((root) => group.has(root))
  }

  /** The node's keys that must not come back with it: what they name stays deleted. */
  cutKeys(id: string): Iterable<string> {
    return this.cut.get(id) ?? []
  }

  private isIdleNote({ id, type }: DocNode): boolean {
    return type === 'note' && !this.merge.changedByMe(id)
  }

  private find(): Set<string> {
    const { base, mine, current, handled, skip } = this.merge
    const missing = this.merge.missing.filter(
      // Most of what others delete are notes that the person left alone: nothing depends on them.
      (node) => !handled.has(node.id) && !this.isIdleNote(node) && !skip(node),
    )
    const causes = inCreationOrder(mine, missing).map((node) => causeOf(this.merge, node))
    return new Set(causes.filter((id) => base.has(id) && mine.has(id) && !current.has(id)))
  }

  private read(id: string): Root {
    const { merge } = this
    const effects = merge.mine.deletionEffects(id)
    const refs = merge.refsInMine.to(id, effects.deleted)
    const isWanted =
      refs.length > 0 ||
      effects.deleted.values().some((inside) => merge.changedByMe(inside, inside === id)) ||
      merge.base
        .deletionEffects(id)
        .deleted.values()
        .some((inside) => !merge.mine.has(inside))
    return { id, effects, refs, isWanted, group: new Set() }
  }

  private claim(root: Root): void {
    root.group.add(root)
    for (const id of root.effects.deleted) {
      if (this.merge.inSession(id)) continue
      this.merge.handled.add(id)
      const causes = this.causes.get(id)
      if (causes) causes.push(root)
      else this.causes.set(id, [root])
    }
  }

  /**
   * References from one root's contents to another root: those that the person made want it back, the
   * others are cut unless it comes back anyway. Returns the roots that routings tie together.
   */
  private linkReferences(): [Root, Root][] {
    const { base, current, mine, same } = this.merge
    const found: { id: string; keys: readonly string[]; to: Root; isMine: boolean }[] = []
    for (const node of nodesOf(mine, this.causes.keys())) {
      const { id, props } = node
      for (const { target, keys } of referencesOf(node)) {
        const to = this.roots.get(target)
        if (!to || this.merge.inSession(target) || this.causes.get(id)!.includes(to)) continue
        const before = base.get(id)?.props
        const isMine = keys.some((key) => !same(props[key], before?.[key], key))
        if (isMine) to.isWanted = true
        found.push({ id, keys, to, isMine })
      }
    }
    // A group track goes with its tracks, and comes back with them.
    for (const { id, keys, to } of found)
      if (keys.includes('group') && wentWhole(base, current, to.id))
        for (const root of this.causes.get(id)!) join(root, to)
    for (const root of this.roots.values())
      root.isWanted ||= root.group.values().some(({ isWanted }) => isWanted)
    const links: [Root, Root][] = []
    for (const { id, keys, to, isMine } of found) {
      if (!isMine && !to.isWanted) {
        const cut = this.cut.get(id) ?? new Set()
        this.cut.set(id, cut.union(new Set(keys)))
      } else if (!keys.every(isChecked)) {
        for (const root of this.causes.get(id)!) links.push([root, to])
      }
    }
    return links
  }
}

function join(a: Root, b: Root): void {
  const [into, from] = a.group.size < b.group.size ? [b.group, a.group] : [a.group, b.group]
  if (into === from) return
  for (const root of from) {
    into.add(root)
    root.group = into
  }
}
