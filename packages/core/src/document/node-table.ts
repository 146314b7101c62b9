// The nodes of a document by id, in the order in which their ids came. A copy shares all that neither side has
// changed since: it costs next to nothing, and comparing the two looks only at what isn't shared.
import type { Pieces } from '../base/index.ts'
import type { StoredNode } from './stored-node.ts'
import type { DocNode } from './types.ts'

const PAGE_BITS = 8
const PAGE = 1 << PAGE_BITS
/** So many places may be empty in a small document. */
const SPARE = 4 * PAGE

interface Page {
  /** The store that may change it in place. */
  readonly owner: object
  /** With a gap for each id that isn't in this document. */
  readonly nodes: (StoredNode | undefined)[]
  /** Without the gaps; made once the page changes no more. */
  list: readonly DocNode[] | null
}

/** A node here and there; undefined where there is none. */
export type Unlike = [here: DocNode | undefined, there: DocNode | undefined]

/** Nodes that are asked for again and again. In a large document it takes long to find one by its id. */
export interface Listed {
  readonly numbering: object
  readonly places: readonly number[]
}

const NOBODYS: Page = { owner: {}, nodes: [], list: [] }

export class NodeTable {
  size = 0
  private pages: Page[] = []
  /** The place of each id, alike in all copies: an id keeps it when its node goes. */
  private places = new Map<string, number>()
  /** Another object once the ids have got other places. */
  private numbering = {}

  get(id: string): StoredNode | undefined {
    const place = this.places.get(id)
    return place === undefined
      ? undefined
      : this.pages[place >>> PAGE_BITS]?.nodes[place & (PAGE - 1)]
  }

  set(id: string, stored: StoredNode): void {
    let place = this.places.get(id)
    if (place === undefined) {
      if (this.places.size > 2 * this.size + SPARE) this.closeGaps(stored.owner)
      place = this.places.size
      this.places.set(id, place)
    }
    const { nodes } = this.pageFor(place, stored.owner)
    if (!nodes[place & (PAGE - 1)]) this.size++
    nodes[place & (PAGE - 1)] = stored
  }

  delete(id: string, owner: object): void {
    if (!this.get(id)) return
    const place = this.places.get(id)!
    this.pageFor(place, owner).nodes[place & (PAGE - 1)] = undefined
    this.size--
  }

  copy(): NodeTable {
    const copy = new NodeTable()
    copy.size = this.size
    copy.pages = this.pages.slice()
    copy.places = this.places
    copy.numbering = this.numbering
    return copy
  }

  list(nodes: readonly DocNode[]): Listed {
    return { numbering: this.numbering, places: nodes.map(({ id }) => this.places.get(id)!) }
  }

  /** The nodes as they are now, none of which may have gone; undefined when they must be listed again. */
  listed({ numbering, places }: Listed): DocNode[] | undefined {
    if (numbering !== this.numbering) return undefined
    return places.map((place) => this.pages[place >>> PAGE_BITS]!.nodes[place & (PAGE - 1)]!.node)
  }

  values(): StoredNode[] {
    return this.pages.flatMap(({ nodes }) => nodes.filter((stored) => stored !== undefined))
  }

  all(): DocNode[] {
    // A list of its final size takes half the time of one that grows, or of `map`.
    // oxlint-disable-next-line unicorn/no-new-array
    const all = new Array<DocNode>(this.size)
    let at = 0
    for (const { nodes } of this.pages)
      for (const stored of nodes) if (stored) all[at++] = stored.node
    return all
  }

  /** What is under the same id in each of the two, where it isn't the very same node. */
  unlike(other: NodeTable): Unlike[] {
    const unlike: Unlike[] = []
    if (this.places !== other.places) {
      for (const node of this.all()) {
        const theirs = other.get(node.id)?.node
        if (node !== theirs) unlike.push([node, theirs])
      }
      for (const node of other.all()) if (!this.get(node.id)) unlike.push([undefined, node])
      return unlike
    }
    const pages = Math.max(this.pages.length, other.pages.length)
    for (let number = 0; number < pages; number++) {
      const { nodes } = this.pages[number] ?? NOBODYS
      const { nodes: theirs } = other.pages[number] ?? NOBODYS
      const places = nodes === theirs ? 0 : Math.max(nodes.length, theirs.length)
      for (let at = 0; at < places; at++)
        if (nodes[at] !== theirs[at]) unlike.push([nodes[at]?.node, theirs[at]?.node])
    }
    return unlike
  }

  /** The nodes page by page: call it only after the last change by the present owner. */
  pieces(): Pieces<DocNode> {
    const lists = this.pages.map((page) => {
      page.list ??= page.nodes.flatMap((stored) => stored?.node ?? [])
      return page.list
    })
    return lists.filter(({ length }) => length > 0)
  }

  /** The page of the place, about to be changed. */
  private pageFor(place: number, owner: object): Page {
    const number = place >>> PAGE_BITS
    const page = this.pages[number]
    if (page?.owner === owner) return page
    // Between them are ids that only other copies have.
    while (this.pages.length < number) this.pages.push(NOBODYS)
    const own = { owner, nodes: page ? page.nodes.slice() : [], list: null }
    this.pages[number] = own
    return own
  }

  private closeGaps(owner: object): void {
    const all = this.values()
    this.pages = []
    for (let from = 0; from < all.length; from += PAGE)
      this.pages.push({ owner, nodes: all.slice(from, from + PAGE), list: null })
    this.numbering = {}
    this.places = new Map(all.map(({ node }, place) => [node.id, place]))
  }
}
