// Parses JSON of many megabytes, such as a large Set's nodes, without holding the event loop. Nearly all
// of such a text stands in a few long lists, which are parsed a slice in each turn.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'

const SLICE_BYTES = 256 * 1024
/** Zipped JSON is seldom smaller than a sixteenth of its text. */
const RATIO = 16
/** Of somebody else's text, an item of a list. The points of an automation lane take up to 12 MiB. */
const LONGEST_ITEM = 13 * 2 ** 20
const [QUOTE, BACKSLASH, COMMA, LIST] = Buffer.from('"\\,[')

/** What each byte does to the depth of nesting. */
export const NESTING_STEPS = new Int8Array(256)
for (const open of Buffer.from('[{')) NESTING_STEPS[open] = 1
for (const close of Buffer.from(']}')) NESTING_STEPS[close] = -1

interface LargeJsonOptions {
  sliceBytes?: number
  /** Items of the outermost lists that the caller doesn't need: a large text's are left out. */
  skips?: (item: unknown) => boolean
  /** For a text of somebody else's: "{}," is three bytes long, and takes some sixty of memory. */
  mostValues?: number
}

/** Gives what `JSON.parse` gives, and rejects where that throws. */
export async function parseLargeJson(
  bytes: Buffer,
  { sliceBytes = SLICE_BYTES, skips, mostValues }: LargeJsonOptions = {},
): Promise<unknown> {
  const text = (from: number, to?: number): string => bytes.toString('utf8', from, to)
  if (mostValues !== undefined) await assertFewValues(bytes, mostValues)
  if (bytes.length <= sliceBytes) return JSON.parse(text(0))

  const lists: unknown[][] = []
  // The text without the items of its outermost lists: each holds its own number instead.
  let outline = ''
  let from = 0
  // What is parsed at once: millions of names would hold the event loop for half a minute.
  const assertShort = (length: number, most: number): void => {
    if (mostValues !== undefined && length > most) throw new RangeError('too much of it is no list')
  }
  for (let at = nextList(bytes, 0); at >= 0; at = nextList(bytes, from)) {
    assertShort(outline.length + at - from, sliceBytes)
    outline += `${text(from, at)}[${lists.length}`
    const list: unknown[] = []
    lists.push(list)
    do {
      from = sliceEnd(bytes, at + 1, sliceBytes)
      assertShort(from - at, LONGEST_ITEM)
      const items = JSON.parse(`[${text(at + 1, from)}]`) as unknown[]
      if (items.length === 0 && (bytes[at] === COMMA || bytes[from] === COMMA))
        throw new SyntaxError('a list lacks an item beside a comma')
      for (const item of items) if (!skips?.(item)) list.push(item)
      at = from
      if (bytes[at] === COMMA) await nextTurn()
    } while (bytes[at] === COMMA)
  }
  assertShort(outline.length + bytes.length - from, sliceBytes)
  return JSON.parse(outline + text(from), (_key, value: unknown) =>
    Array.isArray(value) ? lists[value[0] as number] : value,
  )
}

async function assertFewValues(bytes: Buffer, most: number): Promise<void> {
  let values = 0
  for (let at = 0, turn = SLICE_BYTES; at < bytes.length; at++) {
    const byte = bytes[at]!
    if (byte === QUOTE) at = closingQuote(bytes, at)
    else if ((byte === COMMA || NESTING_STEPS[byte]! > 0) && ++values > most)
      throw new RangeError(`it has more than ${most} values`)
    if (at < turn) continue
    turn = at + SLICE_BYTES
    await nextTurn()
  }
}

/** The same for gzipped text of at most `limit` bytes. */
export async function parseZippedJson(
  zipped: Buffer,
  { limit, ...options }: LargeJsonOptions & { limit?: number } = {},
): Promise<unknown> {
  // In one buffer or a few: joining thousands would hold the event loop. The size that stands at the end of the
  // file is that of its last member alone, and a resume point has one for each piece.
  const bytes = await promisify(gunzip)(zipped, {
    chunkSize: Math.max(RATIO * zipped.length, 64),
    ...(limit && { maxOutputLength: limit }),
  })
  return parseLargeJson(bytes, options)
}

function nextList(bytes: Buffer, from: number): number {
  for (let at = from; at < bytes.length; at++) {
    if (bytes[at] === LIST) return at
    if (bytes[at] === QUOTE) at = closingQuote(bytes, at)
  }
  return -1
}

/** The end of the list, or the first comma between its items that is far enough on. */
function sliceEnd(bytes: Buffer, from: number, sliceBytes: number): number {
  for (let at = from, depth = 0; at < bytes.length; at++) {
    const byte = bytes[at]!
    if (byte === QUOTE) at = closingQuote(bytes, at)
    else if ((depth += NESTING_STEPS[byte]!) < 0) return at
    else if (byte === COMMA && depth === 0 && at - from >= sliceBytes) return at
  }
  return bytes.length
}

function closingQuote(bytes: Buffer, opening: number): number {
  let at = opening + 1
  while (at < bytes.length && bytes[at] !== QUOTE) at += bytes[at] === BACKSLASH ? 2 : 1
  return at
}
