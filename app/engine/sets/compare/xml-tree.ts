// A Set's XML as a tree. It has millions of nodes, so attributes stay text until they are asked for and
// all leaves share one empty list of children.
import { attr, scanXml, unescapeXml } from '../../live/index.ts'

export interface XmlNode {
  readonly tag: string
  /** As written. */
  readonly attrs: string
  kids: readonly XmlNode[]
  /** Of a node without children, without any white space. */
  text: string | null
}

/** The way from a track to its devices. */
export const DEVICES = ['DeviceChain', 'DeviceChain', 'Devices'] as const

const NO_KIDS: readonly XmlNode[] = []
const ATTRIBUTE = /([A-Za-z_][\w.:-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

export function parseTree(xml: string): XmlNode {
  const document: XmlNode = { tag: '', attrs: '', kids: NO_KIDS, text: null }
  /** The open nodes. The children of each lie in `nodes` from `firstKid` on, until it closes. */
  const open = [{ node: document, firstKid: 0, contentStart: 0 }]
  const nodes: XmlNode[] = []
  const tags = new Map<string, string>()
  const close = (contentEnd: number): void => {
    const top = open.pop()
    if (!top) return
    const { node, firstKid, contentStart } = top
    if (nodes.length > firstKid) node.kids = nodes.splice(firstKid)
    else if (contentEnd > contentStart) {
      node.text = unescapeXml(xml.slice(contentStart, contentEnd).replace(/\s+/g, '')) || null
    }
  }
  scanXml(xml, {
    open(name, attrs, _start, end) {
      if (open.length === 0) return
      let tag = tags.get(name)
      if (tag === undefined) tags.set(name, (tag = name))
      const node: XmlNode = { tag, attrs, kids: NO_KIDS, text: null }
      open.push({ node, firstKid: nodes.push(node), contentStart: end })
    },
    close: (_name, start) => close(start),
  })
  while (open.length > 0) close(0)
  const [root] = document.kids
  if (!root) throw new Error('not XML: no root element')
  return root
}

/** In the order in which they are written. */
export function attributesOf({ attrs }: XmlNode): [name: string, value: string][] {
  const found: [string, string][] = []
  ATTRIBUTE.lastIndex = 0
  for (let match; (match = ATTRIBUTE.exec(attrs));) {
    found.push([match[1]!, unescapeXml(match[2] ?? match[3]!)])
  }
  return found
}

export const attrOf = (node: XmlNode, name: string): string | null => attr(node.attrs, name)

/** Follows the first child with each tag. */
export function kid(node: XmlNode | undefined, ...tags: string[]): XmlNode | undefined {
  for (const tag of tags) node = node?.kids.find((child) => child.tag === tag)
  return node
}

export const childrenAt = (node: XmlNode | undefined, ...tags: string[]): readonly XmlNode[] =>
  kid(node, ...tags)?.kids ?? NO_KIDS

/** The `Value` attribute of the node that the tags lead to. */
export function valueAttr(node: XmlNode | undefined, ...tags: string[]): string | null {
  const found = kid(node, ...tags)
  return found ? attrOf(found, 'Value') : null
}
