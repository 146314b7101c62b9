// A copy that Live wrote, as a tree. Live's format carries every value in attributes.
import { scanXmlPart, unescapeXml } from '../../live/index.ts'
import type { XmlHandler } from '../../live/index.ts'
import { detached } from './members.ts'
import type { Steps } from './members.ts'

const SLICE_CHARACTERS = 200_000
const ATTRIBUTE = /([A-Za-z_][\w.:-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

function attrsOf(text: string): Map<string, string> {
  const attrs = new Map<string, string>()
  ATTRIBUTE.lastIndex = 0
  for (let found; (found = ATTRIBUTE.exec(text));) {
    attrs.set(found[1]!, unescapeXml(found[2] ?? found[3]!))
  }
  return attrs
}

export class WatchElement {
  readonly tag: string
  readonly kids: WatchElement[] = []
  /** Read when first asked for: most of a device is knobs, whose attributes nobody needs. */
  private attributes: string | Map<string, string>

  constructor(tag: string, attributes = '') {
    this.tag = tag
    this.attributes = attributes
  }

  get attrs(): Map<string, string> {
    if (typeof this.attributes === 'string') this.attributes = attrsOf(this.attributes)
    return this.attributes
  }

  child(...tags: string[]): WatchElement | undefined {
    return this.kids.find(({ tag }) => tags.includes(tag))
  }

  /** The `Value` of the first child of that name. */
  value(tag: string): string | undefined {
    return this.child(tag)?.attrs.get('Value')
  }
}

export function* parseXmlTree(xml: string): Steps<WatchElement> {
  const document = new WatchElement('#document')
  const stack = [document]
  const tags = new Map<string, string>()
  const handler: XmlHandler = {
    open(name, attrs) {
      let tag = tags.get(name)
      if (tag === undefined) tags.set((tag = detached(name)), tag)
      const element = new WatchElement(tag, attrs)
      stack.at(-1)!.kids.push(element)
      stack.push(element)
    },
    close(name) {
      if (stack.length > 1 && stack.at(-1)!.tag === name) stack.pop()
    },
  }
  for (let at = 0; at < xml.length;) {
    at = scanXmlPart(xml, handler, at, at + SLICE_CHARACTERS)
    yield
  }
  return document
}
