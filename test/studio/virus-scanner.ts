// Plays a virus scanner on Windows: it opens each new file for a while, and shares it with nobody meanwhile.
// On other systems an open file is in nobody's way.
import { closeSync, constants, openSync, watch } from 'node:fs'
import { join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'

/** What `CreateFile` calls a share mode of 0, in Node's flags. */
const EXCLUSIVE = 0x10000000
/** Live's own files, the system's key store, and what is always open. */
const LEFT_ALONE = /\.als\.tmp$|\\Live\\|\.key-store$|\.log$|sqlite/i

export class VirusScanner {
  held = 0
  private readonly watcher

  constructor(folder: string, longestMs: number, random: SeededRandom) {
    const seen = new Set<string>()
    this.watcher = watch(folder, { recursive: true }, (event, name) => {
      if (event !== 'rename' || !name || LEFT_ALONE.test(name) || seen.has(name)) return
      seen.add(name)
      try {
        const file = openSync(join(folder, name), constants.O_RDONLY | EXCLUSIVE)
        this.held++
        setTimeout(() => {
          closeSync(file)
          seen.delete(name)
        }, random.int(longestMs))
      } catch {
        seen.delete(name)
      }
    })
  }

  stop(): void {
    this.watcher.close()
  }
}
