// Cuts the stream into lines. A snapshot of a large Set is one line of a hundred megabytes, so
// chunks are kept as they came, and whoever takes the line joins them.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { NESTING_STEPS } from '../files/index.ts'

const LINE_FEED = 0x0a
/** A longer line can't be a message from Live, and wouldn't fit in a string. */
const LONGEST_LINE = 256 * 1024 * 1024
/** In a shorter line nothing can be nested so deep that parsing it would exhaust the memory. */
const LONG_LINE = 1024 * 1024
const DEEPEST = 100_000
/** Some 5 ms of work, nearly all of it for fresh memory. */
const JOINED_AT_ONCE = 1024 * 1024

export class LineReader {
  private readonly lines: Buffer[][] = []
  private unfinished: Buffer[] = []
  private unfinishedBytes = 0
  /** How many of the unfinished parts `depth` counts. */
  private scanned = 0
  private depth = 0
  private tooDeep = false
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

  /** The parts of the line. */
  next(): Buffer[] | null {
    return this.lines.shift() ?? null
  }

  private hold(part: Buffer): void {
    if (part.length === 0) return
    this.unfinishedBytes += part.length
    if (this.unfinishedBytes <= this.longest) this.unfinished.push(part)
    // The rest of the line is still searched, to find its end.
    else this.unfinished = []
    while (this.unfinishedBytes > LONG_LINE && this.scanned < this.unfinished.length) {
      this.depth += depthChange(this.unfinished[this.scanned++]!)
      this.tooDeep ||= this.depth > DEEPEST
    }
  }

  private finish(): void {
    const { unfinished, unfinishedBytes, tooDeep } = this
    this.unfinished = []
    this.unfinishedBytes = this.scanned = this.depth = 0
    this.tooDeep = false
    if (unfinishedBytes === 0) return
    if (unfinishedBytes > this.longest || tooDeep) this.onUnreadable()
    else this.lines.push(unfinished)
  }
}

/** Joins the parts of a long line without holding the event loop. */
export async function joinInTurns(parts: readonly Buffer[]): Promise<Buffer> {
  const line = Buffer.allocUnsafe(lengthOf(parts))
  let [end, turnEnd] = [0, JOINED_AT_ONCE]
  for (const part of parts) {
    end += part.copy(line, end)
    if (end < turnEnd) continue
    await nextTurn()
    turnEnd = end + JOINED_AT_ONCE
  }
  return line
}

export const lengthOf = (parts: readonly Buffer[]): number =>
  parts.reduce((sum, { length }) => sum + length, 0)

function depthChange(part: Buffer): number {
  let change = 0
  for (let at = 0; at < part.length; at++) change += NESTING_STEPS[part[at]!]!
  return change
}
