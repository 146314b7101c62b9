// Before the session's state replaces a plug-in's own, the Remote Script saves that one here.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DAY_MS } from '@vantoro/core'
import { datedEntries, removeNow } from '../disk.ts'
import { shortFileName } from '../manager-parts.ts'
import type { ManagerContext } from '../manager-parts.ts'

export const KEEP_MS = 7 * DAY_MS
const BACKUPS_PER_DEVICE = 12
const STAMP = /-\d{10,}-[0-9a-f]{6}\.bin$/

export class StateBackups {
  private readonly ctx: ManagerContext
  private readonly folder: string

  constructor(ctx: ManagerContext, folder: string) {
    this.ctx = ctx
    this.folder = folder
  }

  /** The `first` backup holds the person's own sound: it is counted apart, so later ones never push it out. */
  nextPath(deviceName: string, first: boolean): string {
    const { clock, computer } = this.ctx
    this.makeFolder()
    const time = `${Math.round(clock.now())}`.padStart(10, '0')
    const stamp = `-${time}-${computer.randomBytes(3).toString('hex')}.bin`
    return join(this.folder, `${shortFileName(deviceName)}${first ? '-first' : ''}${stamp}`)
  }

  tidy(): void {
    if (!this.makeFolder()) return
    const oldest = this.ctx.clock.now() - KEEP_MS
    const counts = new Map<string, number>()
    const newestFirst = datedEntries(this.folder).sort((a, b) => b.mtimeMs - a.mtimeMs)
    for (const { name, path, mtimeMs } of newestFirst) {
      const group = name.replace(STAMP, '')
      const count = (counts.get(group) ?? 0) + 1
      counts.set(group, count)
      if ((mtimeMs < oldest || count > BACKUPS_PER_DEVICE) && !removeNow(path)) {
        const failed =
          "an old backup of a plug-in's sound couldn't be removed; the next tidy tries again"
        this.ctx.log.debug(failed, { name })
      }
    }
  }

  /** When it fails, the Remote Script says that it wrote no backup. */
  private makeFolder(): boolean {
    try {
      this.ctx.computer.folders.assertFolderKnownIn(this.folder)
      mkdirSync(this.folder, { recursive: true })
      return true
    } catch {
      return false
    }
  }
}
