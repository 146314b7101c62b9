// A node as a document keeps it: beside its hash, and with what makes the next hash cheap.
import { addHashes, hashText, subtractHashes } from '../base/index.ts'
import type { Hash64, Point } from '../base/index.ts'
import { hasPoints, hashPoints, nodeText, pointsOf } from './checksum.ts'
import { LongText } from './long-text.ts'
import type { DocNode } from './types.ts'

/** A longer text is kept in pieces from its first change on. */
const LONG = 4096

export class StoredNode implements Hash64 {
  /** The store that may change it in place. */
  readonly owner: object
  readonly node: DocNode
  /** The node's hash, while `isHashed`. */
  hi = 0
  lo = 0
  isHashed = false
  private points: Hash64 | null = null
  private long: LongText | null = null

  constructor(owner: object, node: DocNode) {
    this.owner = owner
    this.node = node
  }

  hash(): this {
    const { node } = this
    let hash = this.hashText()
    if (hasPoints(node.type)) {
      this.points ??= hashPoints(pointsOf(node))
      hash = addHashes(hash, this.points)
    }
    this.hi = hash.hi
    this.lo = hash.lo
    this.isHashed = true
    return this
  }

  private hashText(): Hash64 {
    if (this.long) return this.long.hash(this.node)
    const text = nodeText(this.node)
    if (text.length > LONG) this.long = new LongText()
    return hashText(text)
  }

  /** To be told before a key changes; `value` is undefined when it goes. */
  willSet(key: string, value: unknown): void {
    if (key === 'points') this.points = null
    if (value !== undefined && Object.hasOwn(this.node.props, key)) this.long?.changeValue(key)
    else this.long?.forget()
  }

  willMove(): void {
    this.long?.forget()
  }

  /** Only what goes and comes is hashed: ranks start anew at both ends of a splice. */
  spliced(removed: Point[], inserted: Point[]): void {
    if (!this.points) return
    this.points = addHashes(subtractHashes(this.points, hashPoints(removed)), hashPoints(inserted))
  }

  copyFor(owner: object): StoredNode {
    const props = { ...this.node.props }
    // The only value that changes in place.
    if (Array.isArray(props['points'])) props['points'] = props['points'].slice()
    const copy = new StoredNode(owner, { ...this.node, props })
    copy.hi = this.hi
    copy.lo = this.lo
    copy.isHashed = this.isHashed
    copy.points = this.points
    if (this.long) copy.long = new LongText()
    return copy
  }
}
