// Writes resume points as gzipped JSON. A point is written every two seconds while anyone works, and
// nearly all of it is as before: so its lists are compressed in pieces, each a gzip member of its own,
// and a piece is used again while it holds the very same objects. Those never change once in a point.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gzip, gzipSync } from 'node:zlib'
import type { ResumePoint } from './resume-point.ts'

/** About 100 KB of JSON, written in under a millisecond. */
const MOST_ENTRIES = 500
/** A shorter piece takes in the next one, so that deletions don't leave ever smaller ones. */
const FEWEST_ENTRIES = 100
/** Even comparing takes its time in a huge Set. */
const PIECES_PER_TURN = 50
const COMMA = gzipSync(',')

interface Piece {
  entries: readonly object[]
  zipped: Buffer
}

const zip = (text: string): Promise<Buffer> => promisify(gzip)(text, { level: 1 })

export class PointEncoder {
  /** Those of the last point, by their first entry. */
  private pieces = new Map<object, Piece>()

  async encode({ doc, live, ids, pending, ...rest }: ResumePoint): Promise<Buffer> {
    const sections = [
      [`${JSON.stringify(rest).slice(0, -1)},"doc":{"schema":${doc.schema},"nodes":[`, doc.nodes],
      [`]},"live":{"orders":${JSON.stringify(live.orders)},"nodes":[`, live.nodes],
      [']},"ids":[', ids],
      ['],"pending":[', pending],
      [']}', []],
    ] as const
    const members: Buffer[] = []
    const pieces = new Map<object, Piece>()
    for (const [text, list] of sections) {
      members.push(await zip(text))
      for (let at = 0; at < list.length;) {
        const piece = this.keptPiece(list, at) ?? (await this.newPiece(list, at))
        pieces.set(list[at]!, piece)
        if (at > 0) members.push(COMMA)
        members.push(piece.zipped)
        at += piece.entries.length
        if (pieces.size % PIECES_PER_TURN === 0) await nextTurn()
      }
    }
    this.pieces = pieces
    return Buffer.concat(members)
  }

  private keptPiece(list: readonly object[], at: number): Piece | undefined {
    const piece = this.pieces.get(list[at]!)
    if (!piece || piece.entries.length < FEWEST_ENTRIES) return undefined
    return piece.entries.every((entry, i) => entry === list[at + i]) ? piece : undefined
  }

  /** It ends where a kept piece begins, so that those behind it still fit. */
  private async newPiece(list: readonly object[], at: number): Promise<Piece> {
    const most = list.slice(at, at + MOST_ENTRIES)
    const end = most.findIndex((entry, i) => i >= FEWEST_ENTRIES && this.pieces.has(entry))
    const entries = end < 0 ? most : most.slice(0, end)
    return { entries, zipped: await zip(JSON.stringify(entries).slice(1, -1)) }
  }
}
