// Whether a text is XML as Live writes it. What comes from another computer is read only if it is: so nothing
// hides from those who search it behind comments, entities, other encodings or odd quotes, and no search for the
// end of a tag or an element is in vain.

const HEADER = '<?xml version="1.0" encoding="UTF-8"?>'
/** Nested racks make the deepest texts: five of them about 40 levels. */
const MOST_NESTED = 256

const BLANK = 0x20
const DOUBLE_QUOTE = 0x22
const SINGLE_QUOTE = 0x27
const SLASH = 0x2f
const LESS = 0x3c
const EQUALS = 0x3d
const GREATER = 0x3e
const IN_NAME = Uint8Array.from({ length: 256 }, (_, code) =>
  Number(/[\w.]/.test(String.fromCharCode(code))),
)

/** Its tags are `<Name>`, `<Name Key="value" />` and `</Name>`; text stands only in elements without others. */
export function assertLiveXml(bytes: Buffer, mostTags = Infinity): void {
  /** Where the names of the open elements begin. */
  const open = new Int32Array(MOST_NESTED)
  let depth = 0
  let hasJustOpened = false
  let tags = 0
  let at = bytes.toString('latin1', 0, HEADER.length) === HEADER ? HEADER.length : 0
  for (;;) {
    while (bytes[at]! <= BLANK) at++
    if (at >= bytes.length) break
    if (bytes[at] !== LESS) {
      at = bytes.indexOf(LESS, at)
      if (!hasJustOpened || bytes[at + 1] !== SLASH) refuse(at)
    }
    if (++tags > mostTags) throw new Error(`it has more than ${mostTags} tags`)
    const start = at + 1
    if (bytes[start] === SLASH) {
      if (depth === 0) refuse(at)
      at = afterClosingTag(bytes, start + 1, open[--depth]!)
      hasJustOpened = false
      continue
    }
    at = afterName(bytes, start)
    while (bytes[at] === BLANK && bytes[at + 1] !== SLASH) at = afterAttribute(bytes, at + 1)
    hasJustOpened = bytes[at] === GREATER
    if (hasJustOpened) {
      if (depth === MOST_NESTED) refuse(at)
      open[depth++] = start
      at++
    } else if (bytes[at] === BLANK && bytes[at + 2] === GREATER) at += 3
    else refuse(at)
  }
  if (depth > 0) refuse(at)
}

function refuse(at: number): never {
  throw new Error(`it isn't written as Live writes it, from character ${at} on`)
}

function afterName(bytes: Buffer, from: number): number {
  let at = from
  while (IN_NAME[bytes[at]!]) at++
  return at > from ? at : refuse(at)
}

function afterAttribute(bytes: Buffer, from: number): number {
  let at = afterName(bytes, from)
  const quote = bytes[at + 1]
  if (bytes[at] !== EQUALS || (quote !== DOUBLE_QUOTE && quote !== SINGLE_QUOTE)) refuse(at)
  const value = at + 2
  for (at = value; bytes[at] !== quote; at++)
    if (bytes[at] === LESS || bytes[at] === GREATER || at >= bytes.length) refuse(at)
  // Live takes single quotes only around a value that holds double ones.
  if (quote === SINGLE_QUOTE && !bytes.subarray(value, at).includes(DOUBLE_QUOTE)) refuse(at)
  return at + 1
}

/** `opened`: where the name of the element that it must close begins. */
function afterClosingTag(bytes: Buffer, from: number, opened: number): number {
  let at = from
  for (let same = opened; IN_NAME[bytes[same]!]; same++, at++)
    if (bytes[at] !== bytes[same]) refuse(at)
  return bytes[at] === GREATER ? at + 1 : refuse(at)
}
