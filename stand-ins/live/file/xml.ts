// Live's files: XML with one element a line, indented by tabs, lines ending in CRLF, packed with gzip.
import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'

type Attributes = Record<string, string | number | boolean>

const escape = (text: string): string =>
  text.replace(/[&<>"]/g, (c) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' })[c]!)

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

const unescape = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (all, hex, decimal, name) => {
        if (name) return ENTITIES[name] ?? all
        return String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal))
      })
    : text

export class XmlWriter {
  private readonly lines: string[] = ['<?xml version="1.0" encoding="UTF-8"?>']
  private depth = 0

  /** An element without anything in it. */
  leaf(tag: string, attributes: Attributes = {}): void {
    this.line(`<${tag}${this.attributes(attributes)} />`)
  }

  value(tag: string, value: string | number | boolean): void {
    this.leaf(tag, { Value: value })
  }

  element(tag: string, attributes: Attributes, inside: () => void): void {
    const before = this.lines.length
    this.line(`<${tag}${this.attributes(attributes)}>`)
    this.depth++
    inside()
    this.depth--
    if (this.lines.length === before + 1) {
      this.lines.pop()
      this.leaf(tag, attributes)
    } else this.line(`</${tag}>`)
  }

  /** Long data, such as a plug-in's state in hexadecimal digits. */
  data(tag: string, text: string): void {
    this.line(`<${tag}>${text}</${tag}>`)
  }

  toString(): string {
    return this.lines.join('\r\n') + '\r\n'
  }

  private line(text: string): void {
    this.lines.push('\t'.repeat(this.depth) + text)
  }

  private attributes(attributes: Attributes): string {
    let text = ''
    for (const name in attributes) text += ` ${name}="${escape(String(attributes[name]))}"`
    return text
  }
}

export class XmlElement {
  readonly tag: string
  readonly kids: XmlElement[] = []
  text = ''
  private readonly raw: string

  constructor(tag: string, raw: string) {
    this.tag = tag
    this.raw = raw
  }

  attribute(name: string): string | null {
    const match = new RegExp(`(?:^|\\s)${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(this.raw)
    return match ? unescape(match[1] ?? match[2]!) : null
  }

  /** The first element at a path of tags below this one. */
  at(path: string): XmlElement | undefined {
    const slash = path.indexOf('/')
    const tag = slash < 0 ? path : path.slice(0, slash)
    const kid = this.kids.find((one) => one.tag === tag)
    return slash < 0 ? kid : kid?.at(path.slice(slash + 1))
  }

  valueAt(path: string): string | null {
    return this.at(path)?.attribute('Value') ?? null
  }

  under(path: string): readonly XmlElement[] {
    return this.at(path)?.kids ?? []
  }
}

const TAG = /<(?:(\/)|([?!]))?([^\s/>]+)((?:[^>"']|"[^"]*"|'[^']*')*?)(\/)?>/g

function parseXml(text: string): XmlElement {
  const top = new XmlElement('', '')
  const open = [top]
  let from = 0
  for (const match of text.matchAll(TAG)) {
    const [all, closing, declaration, tag, attributes, empty] = match
    if (declaration) continue
    if (closing) {
      const element = open.pop()
      if (element && element.kids.length === 0) element.text = text.slice(from, match.index).trim()
      continue
    }
    const element = new XmlElement(tag!, attributes!)
    open.at(-1)?.kids.push(element)
    if (!empty) open.push(element)
    from = match.index + all.length
  }
  const root = top.kids[0]
  if (!root) throw new Error('the file holds no XML')
  return root
}

export function readXmlFile(path: string): XmlElement {
  const bytes = readFileSync(path)
  const packed = bytes[0] === 0x1f && bytes[1] === 0x8b
  return parseXml((packed ? gunzipSync(bytes) : bytes).toString('utf8'))
}
