// Deleting a node also deletes its dependents and clears references to it.
import { MASTER_ID, SONG_ID, targetReferences } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import { SCHEMA } from '../schema/index.ts'
import type { NodeStore } from './node-store.ts'
import { GROOVE_REFS, sendKeys, takeClips } from './references.ts'
import { cloneNode, drop, setChange } from './results.ts'
import type { ApplyResult, DeleteOp, DocChange, DocNode } from './types.ts'

export function applyDelete(store: NodeStore, op: DeleteOp): ApplyResult {
  const node = store.get(op.id)
  if (!node) return { status: 'noop', op }
  if (SCHEMA[node.type].singleton !== undefined) {
    return drop(op, ['singleton', `${node.type} cannot be deleted`])
  }
  const changes: DocChange[] = []
  cascadeDelete(store, node, changes)
  return { status: 'applied', op, changes }
}

export interface DeletionEffects {
  deleted: Set<string>
  changed: Set<string>
}

/** What deleting the node would take and change. */
export function deletionEffects(store: NodeStore, id: string): DeletionEffects {
  const deleted = new Set<string>()
  const changed = new Set<string>()
  const visit = (node: DocNode): void => {
    if (deleted.has(node.id)) return
    deleted.add(node.id)
    for (const reference of referencesTo(store, node)) changed.add(reference.id)
    dependents(store, node).forEach(visit)
    store.children(node.id).forEach(visit)
  }
  const root = store.get(id)
  if (root && SCHEMA[root.type].singleton === undefined) visit(root)
  return { deleted, changed: changed.difference(deleted) }
}

function cascadeDelete(store: NodeStore, node: DocNode, changes: DocChange[]): void {
  const deleteAll = (nodes: DocNode[]): void => {
    for (const { id } of nodes) {
      // It may be gone by now: an envelope belongs to its clip and to the device it automates.
      const present = store.get(id)
      if (present) cascadeDelete(store, present, changes)
    }
  }
  // First, so that a reader of the changes knows why the others follow.
  changes.push({ kind: 'delete', node: cloneNode(node) })
  for (const { id, key, cleared } of referencesTo(store, node)) {
    changes.push(setChange(id, key, cleared, store.get(id)!.props[key]))
    store.setProp(id, key, cleared)
  }
  deleteAll(dependents(store, node))
  deleteAll(store.children(node.id))
  store.remove(node.id)
}

interface Reference {
  id: string
  key: string
  /** What the key holds afterwards; undefined when it goes. */
  cleared: Json | undefined
}

/** The keys of other nodes that name the node and are cleared when it goes. */
function referencesTo(store: NodeStore, node: DocNode): Reference[] {
  const { id, type, props } = node
  if (type === 'return') {
    const keys = sendKeys(id)
    return [...store.children(SONG_ID, 'track'), ...store.children(SONG_ID, 'return')]
      .filter((holder) => holder.id !== id)
      .flatMap((holder) =>
        keys
          .filter((key) => Object.hasOwn(holder.props, key))
          .map((key) => ({ id: holder.id, key, cleared: undefined })),
      )
  }
  if (type === 'track' && props['kind'] === 'group') {
    return store
      .children(SONG_ID, 'track')
      .filter((track) => track.props['group'] === id)
      .map((track) => ({ id: track.id, key: 'group', cleared: null }))
  }
  return type === 'groove' ? grooveReferences(store, node) : []
}

function grooveReferences(store: NodeStore, groove: DocNode): Reference[] {
  const { name } = groove.props
  const isAlone =
    typeof name === 'string' &&
    store.children(SONG_ID, 'groove').every((g) => g.id === groove.id || g.props['name'] !== name)
  const references: Reference[] = []
  for (const { id, type, props } of store.all()) {
    const keys = GROOVE_REFS[type]
    if (!keys) continue
    const grooveId = props[keys.id]
    const isUser =
      grooveId === groove.id ||
      (isAlone && typeof grooveId !== 'string' && props[keys.name] === name)
    if (!isUser) continue
    for (const key of [keys.id, keys.name]) {
      if (props[key] != null) references.push({ id, key, cleared: null })
    }
  }
  return references
}

/** Dependents of the node that aren't its children. */
function dependents(store: NodeStore, node: DocNode): DocNode[] {
  const { id, type, parent } = node
  switch (type) {
    case 'scene':
      return store.children(SONG_ID, 'track').flatMap((track) => store.clipAt(track.id, id) ?? [])
    case 'return': {
      const master = store.get(MASTER_ID)
      return [
        ...store.children(SONG_ID, 'track'),
        ...store.children(SONG_ID, 'return'),
        ...(master ? [master] : []),
      ].flatMap((holder) => automationOf(store, id, holder.id))
    }
    case 'device':
      return parent === null ? [] : automationOf(store, id, parent)
    case 'take':
      return takeClips(store, node)
    default:
      return []
  }
}

/** The lanes and envelopes under a track, a return or the master that automate the node. */
function automationOf(store: NodeStore, id: string, holderId: string): DocNode[] {
  const automates = (node: DocNode): boolean => targetReferences(node.props['target'], id)
  return [
    ...store.children(holderId, 'lane').filter(automates),
    ...store
      .children(holderId, 'clip')
      .flatMap((clip) => store.children(clip.id, 'envelope').filter(automates)),
  ]
}
