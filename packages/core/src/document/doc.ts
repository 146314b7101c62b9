// The session document: a tree of nodes under the song, held alike by every peer and every relay.
// What it returns is its own, for reading only; it changes through operations.
import { MASTER_ID, SONG_ID } from '../base/index.ts'
import type { Pieces } from '../base/index.ts'
import { specFor } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { applyCreate } from './create.ts'
import { applyDelete, deletionEffects } from './delete.ts'
import type { DeletionEffects } from './delete.ts'
import { applyMove } from './move.ts'
import { NodeStore } from './node-store.ts'
import type { Unlike } from './node-table.ts'
import { cloneNode, drop } from './results.ts'
import { applySet } from './set.ts'
import { SCHEMA_VERSION, storeFromNodes, storeFromSnapshot } from './snapshots.ts'
import { applySplice } from './splice.ts'
import type { ApplyResult, DocNode, DocOp, DocSnapshot } from './types.ts'

export class Doc {
  private readonly store: NodeStore

  private constructor(store: NodeStore) {
    this.store = store
  }

  /** A document with only the song and the master. */
  static empty(): Doc {
    const store = new NodeStore()
    store.insert({ id: SONG_ID, type: 'song', parent: null, order: null, props: {} })
    store.insert({ id: MASTER_ID, type: 'master', parent: SONG_ID, order: null, props: {} })
    return new Doc(store)
  }

  /** Throws when the snapshot is invalid. */
  static fromSnapshot(snapshot: DocSnapshot): Doc {
    return new Doc(storeFromSnapshot(snapshot))
  }

  /** Takes the nodes over, without copying them. Throws when they aren't a valid document. */
  static fromNodes(parts: Iterable<DocNode[]>, schema: number = SCHEMA_VERSION): Doc {
    return new Doc(storeFromNodes(parts, schema))
  }

  toSnapshot(): DocSnapshot {
    return { schema: SCHEMA_VERSION, nodes: this.all().map(cloneNode) }
  }

  /**
   * The document's own nodes as they are now, for reading only. They stay so while the document
   * changes, so that a large one can be serialised incrementally.
   */
  snapshotView(): DocSnapshot {
    return { schema: SCHEMA_VERSION, nodes: this.store.freeze() }
  }

  /** The same for one who takes it often: a piece is the same array for as long as nothing in it changes. */
  snapshotInPieces(): { schema: number; nodes: Pieces<DocNode> } {
    return { schema: SCHEMA_VERSION, nodes: this.store.freezeInPieces() }
  }

  clone(): Doc {
    return new Doc(this.store.clone())
  }

  get size(): number {
    return this.store.size
  }

  get(id: string): DocNode | undefined {
    return this.store.get(id)
  }

  has(id: string): boolean {
    return this.store.has(id)
  }

  /** Every node in the order in which they came. */
  all(): DocNode[] {
    return this.store.all()
  }

  /** What differs may be in the nodes that this gives: few, where one document was cloned from the other. */
  unlike(other: Doc): Unlike[] {
    return this.store.unlike(other.store)
  }

  /** Sorted as siblings. */
  children(parentId: string, type?: NodeType): DocNode[] {
    return this.store.children(parentId, type)
  }

  /** Whether any child is like that: found without sorting them. */
  hasChild(parentId: string, isWanted: (child: DocNode) => boolean): boolean {
    return this.store.hasChild(parentId, isWanted)
  }

  childCount(parentId: string): number {
    return this.store.childCount(parentId)
  }

  sessionClipAt(trackId: string, sceneId: string): DocNode | undefined {
    return this.store.clipAt(trackId, sceneId)
  }

  noteCount(clipId: string): number {
    return this.store.noteCount(clipId)
  }

  /** Equal on two documents when they hold equal nodes. */
  checksum(): string {
    return this.store.checksum()
  }

  /** Equal while the node and all below it are: for keeping what was computed from them. */
  subtreeChecksum(id: string): string {
    return this.store.subtreeChecksum(id)
  }

  /** What deleting the node would delete and change. */
  deletionEffects(id: string): DeletionEffects {
    return deletionEffects(this.store, id)
  }

  /** Carries out an operation that `parseOp` let through; never throws. */
  apply(op: DocOp): ApplyResult {
    switch (op.op) {
      case 'create':
        return applyCreate(this.store, op)
      case 'delete':
        return applyDelete(this.store, op)
      case 'set':
        return applySet(this.store, op)
      case 'move':
        return applyMove(this.store, op)
      case 'splice':
        return applySplice(this.store, op)
      default: {
        const { op: kind } = op as { op: unknown }
        return drop(op, ['unsupported', `unsupported operation '${String(kind)}'`])
      }
    }
  }

  /** Takes keys off a node outside of operations: for documents that nobody shares. */
  unset(id: string, keys: Iterable<string>): void {
    for (const key of keys) {
      const node = this.store.get(id)
      if (!node || !Object.hasOwn(node.props, key) || specFor(node.type, key)?.immutable) continue
      this.store.setProp(id, key, undefined)
    }
  }
}
