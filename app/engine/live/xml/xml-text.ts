// Attribute values of Live's files, which are XML.

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
}
const REFERENCE = /&(?:(amp|lt|gt|quot|apos)|#(\d+)|#x([0-9a-fA-F]+));/g

/** Throws for a character that doesn't exist. */
export function unescapeXml(text: string): string {
  if (!text.includes('&')) return text
  return text.replace(REFERENCE, (_, name?: string, decimal?: string, hex?: string) => {
    if (name !== undefined) return ENTITIES[name]!
    return String.fromCodePoint(decimal === undefined ? parseInt(hex!, 16) : Number(decimal))
  })
}

export function escapeXml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}

/** One compiled pattern for each attribute name that the code asks for. */
const ATTR_CACHE = new Map<string, RegExp>()

/** The unescaped value of an attribute in a tag's attribute text. */
export function attr(attrs: string, name: string): string | null {
  let pattern = ATTR_CACHE.get(name)
  if (!pattern) {
    pattern = new RegExp(`(?:^|\\s)${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`)
    ATTR_CACHE.set(name, pattern)
  }
  const match = pattern.exec(attrs)
  return match ? unescapeXml(match[1] ?? match[2]!) : null
}

/** Null when the attribute is absent or not a finite number. */
export function attrNumber(attrs: string, name: string): number | null {
  const text = attr(attrs, name)
  if (!text?.trim()) return null
  const value = Number(text)
  return Number.isFinite(value) ? value : null
}

/** A number as attribute text: Live reads no exponents. */
export function fmtNumber(value: number): string {
  if (!Number.isFinite(value)) throw new Error('cannot write a non-finite number')
  if (Number.isInteger(value)) return BigInt(value).toString()
  const shortest = String(value)
  return shortest.includes('e') ? value.toFixed(20).replace(/\.?0+$/, '') : shortest
}
