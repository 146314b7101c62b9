// Clears working folders of what earlier runs left there. Nothing here fails.
import { rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { namesIn } from '../../live/index.ts'

const OUTPUT_KEEP_MS = 7 * 24 * 3_600_000
const PART_KEEP_MS = 600_000

export function removeOlder(dir: string, now: number, keptMs: (name: string) => number): void {
  for (const name of namesIn(dir)) {
    const path = join(dir, name)
    try {
      if (now - statSync(path).mtimeMs > keptMs(name)) rmSync(path)
    } catch {
      // A folder stays. A file is in use or gone: the next run looks again.
    }
  }
}

/** For a folder of made sounds. Those in `needed` stay: the session may not have them yet. */
export function tidyOutputs(dir: string, now: number, needed?: ReadonlySet<string>): void {
  removeOlder(dir, now, (name) => {
    if (needed?.has(name)) return Infinity
    return name.endsWith('.part') ? PART_KEEP_MS : OUTPUT_KEEP_MS
  })
}
