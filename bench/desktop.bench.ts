// How long a newcomer waits: from the demo's start until both apps show their Live.
import { spawnSync } from 'node:child_process'
import type { Musician } from '../stand-ins/demo/musician.ts'
import { amount, inFolder, report, timed } from './tools/index.ts'

const connected = ({ shell }: Musician): Promise<unknown> =>
  new Promise((resolve) =>
    shell.engine.on('state', ({ live }) => live.status === 'connected' && resolve(live)),
  )

await inFolder(async (folder) => {
  // Loading the code is part of the wait, and so is the start of this process.
  const { startDemo } = await import('../stand-ins/demo/demo.ts')
  const demo = await startDemo(folder)
  await Promise.all([demo.ann, demo.ben].map(connected))
  const ready = performance.now()
  await demo.stop()
  const bare = timed(() => spawnSync(process.execPath, ['-e', '']))
  report('both apps ready, without npm and the browser', ready, 'ms', {
    atMost: 3000,
    beside: `a bare Node starts in ${amount(bare)}`,
  })
})
