// How long a newcomer waits: from the demo's start until both apps show their Live.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Musician } from '../stand-ins/demo/musician.ts'

const connected = ({ shell }: Musician): Promise<unknown> =>
  new Promise((resolve) =>
    shell.engine.on('state', ({ live }) => live.status === 'connected' && resolve(live)),
  )

export default async function bench(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
  const began = performance.now()
  spawnSync(process.execPath, ['-e', ''])
  const bare = performance.now() - began
  // Loading the code is part of the wait.
  const { startDemo } = await import('../stand-ins/demo/demo.ts')
  const demo = await startDemo(folder)
  await Promise.all([demo.ann, demo.ben].map(connected))
  const ready = performance.now() - began
  console.log(
    `both apps ready: ${ready.toFixed(0)} ms (a bare Node starts in ${bare.toFixed(0)} ms)`,
  )
  await demo.stop()
  rmSync(folder, { recursive: true })
}
