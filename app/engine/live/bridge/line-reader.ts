// Cuts the stream into lines. A snapshot of a large Set is one line of a hundred megabytes, so
// chunks are kept as they came and joined once.

const LINE_FEED = 0x0a
/** Beyond this a line is no message of Live's, and no text that could be held. */
const LONGEST_LINE = 256 * 1024 * 1024

export class LineReader {
  private readonly lines: Buffer[] = []
  private unfinished: Buffer[] = []
  private unfinishedBytes = 0
  private readonly longest: number
  private readonly onTooLong: () => void

  constructor(onTooLong: () => void, longest = LONGEST_LINE) {
    this.onTooLong = onTooLong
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
    // The rest of the line is still counted, so that it ends where it ends.
    else this.unfinished = []
  }

  private finish(): void {
    const [first, ...more] = this.unfinished
    if (this.unfinishedBytes > this.longest) this.onTooLong()
    else if (first) this.lines.push(more.length > 0 ? Buffer.concat(this.unfinished) : first)
    this.unfinished = []
    this.unfinishedBytes = 0
  }
}
