// Plays a virus scanner on Windows: it opens each new file for a while, and shares it with nobody meanwhile.
// On other systems an open file is in nobody's way.
import { closeSync, constants, openSync, statSync, watch } from 'node:fs'
import { join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'

/** What `CreateFile` calls a share mode of 0, in Node's flags. */
const EXCLUSIVE = 0x10000000
/**
 * The evening's own notes, what is always open, the system's key store, and what Live writes for itself:
 * how it gets over a scanner is its own affair.
 */
const LEFT_ALONE =
  /^[^\\]*$|\.log$|sqlite|\.key-store$|bridge\.json|\\Live\\|\\(?:Music|Documents)\\.*\.als/i

export class VirusScanner {
  held = 0
  private readonly watcher

  constructor(folder: string, longestMs: number, random: SeededRandom) {
    const seen = new Set<string>()
    this.watcher = watch(folder, { recursive: true }, (event, name) => {
      if (event !== 'rename' || !name || LEFT_ALONE.test(name) || seen.has(name)) return
      const path = join(folder, name)
      seen.add(name)
      try {
        if (!statSync(path).isFile()) return
        const file = openSync(path, constants.O_RDONLY | EXCLUSIVE)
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
