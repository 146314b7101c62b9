import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { startLive, type Live, type LiveOptions } from '../index.ts'

/** A Live that answers at once, and a folder for its files. Both go with the test. */
export async function liveInFolder(
  t: TestContext,
  options: LiveOptions = {},
): Promise<{ live: Live; folder: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
  const live = await startLive({
    tickMs: 1,
    habits: { firstRead: 0, names: 0 },
    plugins: ['Glass'],
    ...options,
  })
  t.after(async () => {
    await live.stop()
    rmSync(folder, { recursive: true })
  })
  return { live, folder }
}
