// Computers for engines that run as real processes.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { defaultDiscoveryFile } from '../../app/engine/live/index.ts'
import { startLive } from '../../stand-ins/live/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { ForkedEngine } from './forked-engine.ts'
import type { ForkOptions } from './forked-engine.ts'

/** A home folder, whose engines and Lives are stopped before it goes. */
export function newHome(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'vantoro-'))
  const running: { stop(): Promise<unknown> }[] = []
  t.after(async () => {
    for (const one of running.toReversed()) await one.stop()
    rmSync(home, { recursive: true, force: true })
  })
  const keep = <One extends (typeof running)[number]>(one: One): One => (running.push(one), one)
  return {
    dataFile: (name: string) => join(home, '.kestrin', name),
    engine: (options?: Partial<ForkOptions>) => keep(new ForkedEngine({ home, ...options })),
    live: async (options?: LiveOptions) =>
      keep(
        await startLive({
          discoveryFile: defaultDiscoveryFile(home),
          installDir: join(home, 'Live'),
          startable: true,
          ...options,
        }),
      ),
  }
}

export const connected = (engine: ForkedEngine) =>
  engine.until(({ live }) => live.status === 'connected')
