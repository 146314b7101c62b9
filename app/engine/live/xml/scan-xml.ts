// One forward pass over the tags of an XML text. A Set runs to hundreds of megabytes, so nothing is
// built and nothing is decoded: attributes are handed on as text, character data is skipped.

/** `start` is the position of the tag's "<", `end` the position after its ">". */
export interface XmlHandler {
  open(name: string, attrs: string, start: number, end: number, selfClosing: boolean): void
  /** Follows a self-closing tag at once, with both positions at its end. */
  close(name: string, start: number, end: number): void
}

const TAB = 0x09
const LINE_FEED = 0x0a
const CARRIAGE_RETURN = 0x0d
const BLANK = 0x20
const EXCLAMATION = 0x21
const DOUBLE_QUOTE = 0x22
const SINGLE_QUOTE = 0x27
const SLASH = 0x2f
const GREATER = 0x3e
const QUESTION = 0x3f

/** The position just after the first `token` at or after `from`. */
function skipTo(text: string, token: string, from: number): number {
  const at = text.indexOf(token, from)
  if (at < 0) throw new Error(`unterminated '${token}' section at ${from}`)
  return at + token.length
}

/** Throws for a tag or section without an end. Closing names are not checked against opening ones. */
export function scanXml(text: string, handler: XmlHandler): void {
  scanXmlPart(text, handler, 0, text.length)
}

/** Scans the tags that begin from `position` and before `until`, and returns where to go on. */
export function scanXmlPart(
  text: string,
  handler: XmlHandler,
  position: number,
  until: number,
): number {
  for (let start; (start = text.indexOf('<', position)) >= 0;) {
    if (start >= until) return start
    const next = text.charCodeAt(start + 1)
    if (next === QUESTION) {
      position = skipTo(text, '?>', start)
    } else if (next === EXCLAMATION) {
      position = skipTo(text, declarationEnd(text, start), start)
    } else if (next === SLASH) {
      position = text.indexOf('>', start) + 1
      if (position === 0) throw new Error(`unterminated closing tag at ${start}`)
      handler.close(text.slice(start + 2, position - 1).trim(), start, position)
    } else {
      const nameEnd = endOfName(text, start + 1)
      const last = endOfTag(text, start, nameEnd)
      const selfClosing = text.charCodeAt(last - 1) === SLASH
      const name = text.slice(start + 1, nameEnd)
      const attrs = text.slice(nameEnd, selfClosing ? last - 1 : last)
      position = last + 1
      handler.open(name, attrs, start, position, selfClosing)
      if (selfClosing) handler.close(name, position, position)
    }
  }
  return text.length
}

function declarationEnd(text: string, start: number): string {
  if (text.startsWith('<!--', start)) return '-->'
  return text.startsWith('<![CDATA[', start) ? ']]>' : '>'
}

function endOfName(text: string, from: number): number {
  let at = from
  for (; at < text.length; at++) {
    const char = text.charCodeAt(at)
    if (char > GREATER) continue
    if (char === BLANK || char === GREATER || char === SLASH) break
    if (char === TAB || char === LINE_FEED || char === CARRIAGE_RETURN) break
  }
  return at
}

/** The position of the first ">" outside a quoted value. */
function endOfTag(text: string, start: number, from: number): number {
  let quote = 0
  for (let at = from; at < text.length; at++) {
    const char = text.charCodeAt(at)
    if (char > GREATER) continue
    if (quote !== 0) {
      if (char === quote) quote = 0
    } else if (char === GREATER) return at
    else if (char === DOUBLE_QUOTE || char === SINGLE_QUOTE) quote = char
  }
  throw new Error(`unterminated tag at ${start}`)
}
