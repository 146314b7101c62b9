// Keeps the latest point on disk. A large Set's has megabytes and changes every two seconds, so it is written
// whole only when what changed since, which is kept in lines beside it, has grown as long.
import { open, rm, stat } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { dateByClock, readWhileHeld, replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { changeLines } from './point-changes.ts'
import type { PointEncoder } from './point-encoder.ts'
import type { TakenPoint } from './resume-point.ts'

/** Reading them back must take no longer than reading a large point. */
const MOST_CHANGES = 2 * 2 ** 20
/** Each has up to 500 changed values. */
const LINES_IN_TURN = 4

interface Written {
  point: TakenPoint
  /** The id of the whole point on disk, its size, and that of the changes beside it. */
  base: string
  wholeBytes: number
  changedBytes: number
}

export class LatestPoint {
  private readonly computer: Computer
  private readonly encoder: PointEncoder
  private written: Written | undefined

  constructor(computer: Computer, encoder: PointEncoder) {
    this.computer = computer
    this.encoder = encoder
  }

  /** Once it was written from here. */
  get point(): TakenPoint | undefined {
    return this.written?.point
  }

  forget(): void {
    this.written = undefined
  }

  /** One call at a time. The last point of a run is whole. */
  async write(point: TakenPoint, paths: { whole: string; changes: string }): Promise<void> {
    const { written } = this
    // After a write that failed, nobody knows what is on disk.
    this.written = undefined
    this.written =
      (written &&
        (!point.closing || written.point.closing) &&
        (await this.append(written, point, paths.changes))) ||
      (await this.replace(point, paths))
  }

  private async replace(
    point: TakenPoint,
    { whole, changes }: { whole: string; changes: string },
  ): Promise<Written | undefined> {
    await replaceFile(whole, this.encoder.encode(point), undefined, this.computer)
    await rm(changes, { force: true })
    if (!point.id) return undefined
    return { point, base: point.id, wholeBytes: (await stat(whole)).size, changedBytes: 0 }
  }

  /** Undefined when the whole point is due. */
  private async append(
    { point: before, base, wholeBytes, changedBytes }: Written,
    point: TakenPoint,
    path: string,
  ): Promise<Written | undefined> {
    const lines: Buffer[] = []
    let size = changedBytes
    for await (const line of changeLines(base, before, point)) {
      lines.push(Buffer.from(line))
      size += lines.at(-1)!.length
      if (size > Math.max(wholeBytes, MOST_CHANGES)) return undefined
      if (lines.length % LINES_IN_TURN === 0) await nextTurn()
    }
    await using file = await readWhileHeld(() => open(path, 'a'), this.computer)
    await file.writeFile(Buffer.concat(lines))
    await file.datasync()
    dateByClock(path, this.computer.clock)
    return { point, base, wholeBytes, changedBytes: size }
  }
}
