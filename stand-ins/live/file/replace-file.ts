// Puts a finished file in another's place.
import { renameSync } from 'node:fs'

const TRIES = 6
const PAUSE_MS = 20

/** Windows replaces no file that somebody looks at. Every program there tries again, but not for long. */
export function replaceFile(finished: string, path: string): void {
  for (let tries = 1; ; tries++) {
    try {
      return renameSync(finished, path)
    } catch (error) {
      if (process.platform !== 'win32' || tries === TRIES) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
  }
}
