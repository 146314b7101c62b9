// Cuts the stream into lines. A snapshot of a large Set is one line of a hundred megabytes, so
// chunks are kept as they came and joined once.

const LINE_FEED = 0x0a
/** A longer line can't be a message from Live, and wouldn't fit in a string. */
const LONGEST_LINE = 256 * 1024 * 1024
/** In a shorter line nothing can be nested so deep that parsing it would exhaust the memory. */
const LONG_LINE = 1024 * 1024
const DEEPEST = 100_000

/** What each byte does to the depth of nesting. */
const STEPS = new Int8Array(256)
for (const open of '[{') STEPS[open.charCodeAt(0)] = 1
for (const close of ']}') STEPS[close.charCodeAt(0)] = -1

export class LineReader {
  private readonly lines: Buffer[] = []
  private unfinished: Buffer[] = []
  private unfinishedBytes = 0
  private readonly longest: number
  private readonly onUnreadable: () => void

  constructor(onUnreadable: () => void, longest = LONGEST_LINE) {
    this.onUnreadable = onUnreadable
    this.longest = longest
  }

  push(chunk: Buffer): void {
    let from = 0
    for (let at = chunk.indexOf(LINE_FEED); at >= 0; at = chunk.indexOf(LINE_FEED, from)) {
      this.hold(chunk.subarray(from, at))
      this.finish()
      from = at + 1
    }
    this.hold(chunk.subarray(from))
  }

  get hasLine(): boolean {
    return this.lines.length > 0
  }

  next(): string | null {
    return this.lines.shift()?.toString('utf8') ?? null
  }

  private hold(part: Buffer): void {
    if (part.length === 0) return
    this.unfinishedBytes += part.length
    if (this.unfinishedBytes <= this.longest) this.unfinished.push(part)
    // The rest of the line is still scanned, to find its end.
    else this.unfinished = []
  }

  private finish(): void {
    const { unfinished, unfinishedBytes } = this
    this.unfinished = []
    this.unfinishedBytes = 0
    if (unfinishedBytes === 0) return
    if (unfinishedBytes > this.longest || (unfinishedBytes > LONG_LINE && isTooDeep(unfinished))) {
      this.onUnreadable()
    } else this.lines.push(unfinished.length > 1 ? Buffer.concat(unfinished) : unfinished[0]!)
  }
}

function isTooDeep(parts: readonly Buffer[]): boolean {
  let depth = 0
  for (const part of parts) {
    for (let at = 0; at < part.length; at++) depth += STEPS[part[at]!]!
    if (depth > DEEPEST) return true
  }
  return false
}
