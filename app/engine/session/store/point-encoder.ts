// Writes resume points as gzipped JSON. A point is written every two seconds while anyone works, and
// nearly all of it is as before: so the pieces of its lists are compressed apart, each as a gzip member of
// its own, and only those that changed.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gzip, gzipSync } from 'node:zlib'
import { inPieces } from '@vantoro/core'
import type { TakenPoint } from './resume-point.ts'

const COMMA = gzipSync(',')
/** Copying all of a large Set's into one buffer would hold the event loop. */
const MEMBERS_TOGETHER = 64

/** Zipping a text as short as this takes less time than handing it to another thread. */
const SHORT = 32 * 1024

const zip = async (text: string): Promise<Buffer> =>
  text.length < SHORT ? gzipSync(text, { level: 1 }) : promisify(gzip)(text, { level: 1 })

export class PointEncoder {
  private readonly zipped = new WeakMap<readonly unknown[], Buffer>()

  async *encode({ doc, live, ids, pending, ...rest }: TakenPoint): AsyncGenerator<Buffer> {
    const sections = [
      [`${JSON.stringify(rest).slice(0, -1)},"doc":{"schema":${doc.schema},"nodes":[`, doc.nodes],
      [`]},"live":{"orders":${JSON.stringify(live.orders)},"nodes":[`, live.nodes],
      [']},"ids":[', ids],
      ['],"pending":[', inPieces(pending)],
      [']}', []],
    ] as const
    const members: Buffer[] = []
    for (const [text, pieces] of sections) {
      members.push(await zip(text))
      for (const [place, piece] of pieces.entries()) {
        if (place > 0) members.push(COMMA)
        members.push(this.zipped.get(piece) ?? (await this.zip(piece)))
        if (members.length >= MEMBERS_TOGETHER) yield Buffer.concat(members.splice(0))
      }
    }
    yield Buffer.concat(members)
  }

  private async zip(piece: readonly unknown[]): Promise<Buffer> {
    // At first every piece is new, and other work must not wait for them all.
    await nextTurn()
    const zipped = await zip(JSON.stringify(piece).slice(1, -1))
    this.zipped.set(piece, zipped)
    return zipped
  }
}
