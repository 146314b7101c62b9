// A node as a document keeps it: beside its hash, and with what makes the next hash cheap.
import { addHashes, canonicalJson, hashText, subtractHashes } from '../base/index.ts'
import type { Hash64, Point } from '../base/index.ts'
import { hasPoints, hashPoints, placeText, pointsOf, textProps } from './checksum.ts'
import { LongText } from './long-text.ts'
import type { DocNode } from './types.ts'

/** Props with a longer text are kept in pieces from their first change on. */
const LONG = 512

export class StoredNode implements Hash64 {
  /** The store that may change it in place. */
  readonly owner: object
  readonly node: DocNode
  /** The node's hash, while `isHashed`. */
  hi = 0
  lo = 0
  isHashed = false
  /** The hash of `placeText`, until the node moves. */
  private place: Hash64 | null = null
  private props: LongText | null = null
  private points: Hash64 | null = null

  constructor(owner: object, node: DocNode) {
    this.owner = owner
    this.node = node
  }

  hash(): this {
    if (this.isHashed) return this
    let hash = this.hashText()
    if (hasPoints(this.node.type)) {
      this.points ??= hashPoints(pointsOf(this.node))
      hash = addHashes(hash, this.points)
    }
    this.hi = hash.hi
    this.lo = hash.lo
    this.isHashed = true
    return this
  }

  /** Call before a key changes; `value` is undefined when the key goes. */
  willSet(key: string, value: unknown): void {
    if (key === 'points') this.points = null
    if (value !== undefined && Object.hasOwn(this.node.props, key)) this.props?.changeValue(key)
    else this.props?.changeKeys()
  }

  willMove(): void {
    this.place = null
  }

  /** Only what goes and comes is hashed: ranks start again at both ends of a splice. */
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
    copy.place = this.place
    copy.points = this.points
    if (this.props) copy.props = new LongText()
    return copy
  }

  private hashText(): Hash64 {
    this.place ??= hashText(placeText(this.node))
    const props = textProps(this.node)
    if (this.props) return hashText(']', this.props.hash(props, this.place))
    const text = canonicalJson(props)
    if (text.length > LONG) this.props = new LongText()
    return hashText(text + ']', this.place)
  }
}
