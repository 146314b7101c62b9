// Live's files as trees. On disk: one element a line, indented by tabs, packed with gzip.
import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'

export type Scalar = string | number | boolean

const STEP = /^(.+)\[(\d+)\]$/
const NO_TAGS: readonly string[] = []

/** A path names elements below one: "Loop/LoopEnd", or "SampleParts/MultiSamplePart[1]" in a list. */
export class XmlElement {
  tag: string
  readonly attributes: Record<string, string> = {}
  kids: XmlElement[] = []
  /** Long data, such as a plug-in's state, in hexadecimal digits. */
  text = ''

  constructor(tag: string, attributes: Record<string, Scalar> = {}) {
    this.tag = tag
    for (const name in attributes) this.attributes[name] = String(attributes[name])
  }

  /** The first element at the path. */
  at(path: string): XmlElement | undefined {
    return path.split('/').reduce<XmlElement | undefined>((at, step) => at && kidOf(at, step), this)
  }

  valueAt(path: string): string | undefined {
    return this.at(path)?.attributes.Value
  }

  numberAt(path: string, absent = 0): number {
    return Number(this.valueAt(path) ?? absent)
  }

  under(path: string): readonly XmlElement[] {
    return this.at(path)?.kids ?? []
  }

  bytesAt(path: string): Buffer {
    return Buffer.from(this.at(path)?.text ?? '', 'hex')
  }

  /** The element at the path, made if it isn't there. */
  make(path: string): XmlElement {
    return path.split('/').reduce<XmlElement>((at, step) => {
      const found = kidOf(at, step)
      if (found) return found
      const listed = STEP.exec(step)
      return listed ? at.append(listed[1]!, { Id: listed[2]! }) : at.append(step)
    }, this)
  }

  /** Sets the `Value` of the element at each path. */
  put(values: Record<string, Scalar>): this {
    for (const path in values) this.make(path).attributes.Value = String(values[path])
    return this
  }

  putBytes(path: string, bytes: Uint8Array): void {
    this.make(path).text = Buffer.from(bytes).toString('hex').toUpperCase()
  }

  append(tag: string, attributes?: Record<string, Scalar>): XmlElement {
    const kid = new XmlElement(tag, attributes)
    this.kids.push(kid)
    return kid
  }

  /** Adds to a list. An `Id` tells an element from the others of its list, and from no others. */
  list(kid: XmlElement): XmlElement {
    kid.attributes.Id = String(this.kids.length)
    this.kids.push(kid)
    return kid
  }

  remove(tag: string): void {
    this.kids = this.kids.filter((kid) => kid.tag !== tag)
  }

  /** Elements with one of the `emptied` tags come without what is in them. */
  clone(emptied = NO_TAGS): XmlElement {
    const copy = new XmlElement(this.tag, this.attributes)
    copy.text = this.text
    if (!emptied.includes(this.tag)) copy.kids = this.kids.map((kid) => kid.clone(emptied))
    return copy
  }

  /** Visits this element and all below it, but not those below one for which `visit` says false. */
  walk(visit: (element: XmlElement) => boolean | void): void {
    if (visit(this) !== false) for (const kid of this.kids) kid.walk(visit)
  }
}

function kidOf({ kids }: XmlElement, step: string): XmlElement | undefined {
  const listed = step.endsWith(']') ? STEP.exec(step) : null
  if (!listed) return kids.find(({ tag }) => tag === step)
  return kids.filter(({ tag }) => tag === listed[1])[Number(listed[2])]
}

const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  '\n': '&#x0A;',
  '\r': '&#x0D;',
  '\t': '&#x09;',
}
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const SPECIAL = /[&<>"\n\r\t]/
const DIGITS_A_LINE = 80

/** A value with double quotes in it, as every JSON text has them, stands in single ones. */
function quoted(value: string): string {
  if (!SPECIAL.test(value)) return `"${value}"`
  const single = value.includes('"') && !value.includes("'")
  const escaped = value.replace(single ? /[&<>\n\r\t]/g : /[&<>"\n\r\t]/g, (c) => ESCAPES[c]!)
  return single ? `'${escaped}'` : `"${escaped}"`
}

export function printXml(root: XmlElement, lineEnd: string): string {
  let file = `<?xml version="1.0" encoding="UTF-8"?>${lineEnd}`
  const print = ({ tag, attributes, kids, text }: XmlElement, indent: string): void => {
    file += `${indent}<${tag}`
    if (attributes.Id !== undefined) file += ` Id="${attributes.Id}"`
    for (const name in attributes)
      if (name !== 'Id') file += ` ${name}=${quoted(attributes[name]!)}`
    if (kids.length === 0 && text === '') {
      file += ` />${lineEnd}`
      return
    }
    file += `>${lineEnd}`
    const inside = `${indent}\t`
    for (const kid of kids) print(kid, inside)
    for (let at = 0; at < text.length; at += DIGITS_A_LINE) {
      file += `${inside}${text.slice(at, at + DIGITS_A_LINE)}${lineEnd}`
    }
    file += `${indent}</${tag}>${lineEnd}`
  }
  print(root, '')
  return file
}

const unescape = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (all, hex, decimal, name) => {
        if (name) return ENTITIES[name] ?? all
        return String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal))
      })
    : text

const TAG = /<(?:(\/)|([?!]))?([^\s/>]+)((?:[^>"']|"[^"]*"|'[^']*')*?)(\/)?>/g
const ATTRIBUTE = /([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

function parseXml(text: string): XmlElement {
  const top = new XmlElement('')
  const open = [top]
  let from = 0
  for (const match of text.matchAll(TAG)) {
    const [all, closing, declaration, tag, attributes, empty] = match
    if (declaration) continue
    if (closing) {
      const element = open.pop()
      if (element?.kids.length === 0)
        element.text = text.slice(from, match.index).replace(/\s+/g, '')
      continue
    }
    const element = new XmlElement(tag!)
    for (const [, name, double, single] of attributes!.matchAll(ATTRIBUTE)) {
      element.attributes[name!] = unescape(double ?? single!)
    }
    open.at(-1)?.kids.push(element)
    if (!empty) open.push(element)
    from = match.index + all.length
  }
  const root = top.kids[0]
  if (!root || open.length !== 1) throw new Error('the file holds no whole XML document')
  return root
}

export function readXmlFile(path: string): XmlElement {
  const bytes = readFileSync(path)
  const packed = bytes[0] === 0x1f && bytes[1] === 0x8b
  return parseXml((packed ? gunzipSync(bytes) : bytes).toString('utf8'))
}
