// A folder for one test's files, gone when it ends.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'

export function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
  t.after(() => {
    try {
      rmSync(folder, { recursive: true, force: true })
    } catch (error) {
      // On Windows a folder can't go before everything in it was closed, which a later cleanup may do.
      if (process.platform !== 'win32') throw error
    }
  })
  return folder
}
