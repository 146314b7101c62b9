// The score files in the Player's folder, each named by the link of the Player that reads it.
import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { namesIn, renameWithRetry } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { removeOlder } from '../base/old-files.ts'

export const MAX_LINK = 1_048_575
const DRAWS = 1000
/** A Player sees a new score by its modification time. */
const TIME_STEP_MS = 2
const PART_KEPT_MS = 60_000
const SCORE_KEPT_MS = 30 * 24 * 3_600_000

type Place = Pick<Computer, 'clock' | 'pid' | 'randomBytes'>

function keptMs(name: string): number {
  if (/^\d+\.txt$/.test(name)) return SCORE_KEPT_MS
  return /^\d+\.txt\.\d+\.part$/.test(name) ? PART_KEPT_MS : Infinity
}

export class PlayerScores {
  private readonly folder: () => string | undefined
  private readonly computer: Place
  private readonly texts = new Map<number, string>()
  private readonly times = new Map<number, number>()
  private tidied = false

  /** `folder` gives the Player's folder, as Live's welcome names it. */
  constructor(folder: () => string | undefined, computer: Place) {
    this.folder = folder
    this.computer = computer
  }

  get dir(): string | undefined {
    const folder = this.folder()
    return folder ? join(folder, 'scores') : undefined
  }

  /** True when the file holds the text afterwards. One call at a time. */
  async write(link: number, text: string): Promise<boolean> {
    const { dir } = this
    if (dir === undefined || !Number.isInteger(link) || link < 1 || link > MAX_LINK) return false
    if (this.texts.get(link) === text) return true
    const now = this.computer.clock.now()
    const time = Math.max(now, (this.times.get(link) ?? -Infinity) + TIME_STEP_MS)
    const path = join(dir, `${link}.txt`)
    const part = `${path}.${this.computer.pid}.part`
    try {
      mkdirSync(dir, { recursive: true })
      if (!this.tidied) removeOlder(dir, now, keptMs)
      this.tidied = true
      writeFileSync(part, text)
      utimesSync(part, new Date(time), new Date(time))
      // On Windows a score can't be replaced while its Player reads it.
      await renameWithRetry(part, path, this.computer)
    } catch {
      this.texts.delete(link)
      return false
    }
    this.texts.set(link, text)
    this.times.set(link, time)
    return true
  }

  has(link: number): boolean {
    const { dir } = this
    return dir !== undefined && existsSync(join(dir, `${link}.txt`))
  }

  /** A link that isn't used, and whose score no other Set's Player may still read. */
  newLink(used: ReadonlySet<number>): number {
    const { dir } = this
    const names = new Set(dir === undefined ? [] : namesIn(dir))
    for (let draws = 0; ; draws++) {
      const link = (this.computer.randomBytes(4).readUInt32LE() % MAX_LINK) + 1
      const taken = used.has(link) || this.times.has(link) || names.has(`${link}.txt`)
      if (!taken || draws === DRAWS) return link
    }
  }
}
