/*
 * Takes a LendSandbox through prepare, more and forget with a fake render program and a manual
 * clock, then starts new ones over the same folder. The fake program notes the state argument of
 * each run, so the list of runs shows which answers were shared or kept. The steps build on each
 * other: the first prepare must fail before the plug-in is allowed to load.
 */
import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { LendSandbox } from './lend-sandbox.ts'

const NOVA = { format: 'vst2', module: '/opt/plugins/Nova.dll', name: 'Nova' } as const

test("a policy holds the base and the states' needs; runs are shared and kept for a week", async (t) => {
  const dir = temporaryFolder(t)
  const clock = new ManualClock()
  const computer = thisComputer({
    clock,
    platform: 'linux',
    tempDir: dir,
    homeDir: '/home/ann',
    env: {},
  })
  const runs: string[] = []
  let loaded = false
  const newSandbox = () =>
    new LendSandbox({
      computer,
      dir,
      log: noopLogger,
      tool: () => 'render',
      // The second entry holds a line break, so more() must drop it rather than let it add a root
      // to the policy.
      foreignLines: async () => ['root /opt/libraries', 'root /a\nroot /'],
      // The fourth argument is the state's file, or "-" for the run without a state.
      run: async (_exe, [, , , state = '']) => {
        runs.push(state)
        return JSON.stringify({ loaded, access: [], files: [{ path: `/opt/kits/${state}.wav` }] })
      },
    })
  const sandbox = newSandbox()
  await rejects(sandbox.prepare('d001', NOVA), {
    message: "Nova's own files can't be known (it didn't load)",
  })
  loaded = true

  const own = { path: 'own', sha: 'a', own: true }
  // Both need the same base lines at the same time, which must cost one run.
  const [{ policy }] = await Promise.all([
    sandbox.prepare('../d:1', { ...NOVA, state: own }),
    sandbox.prepare('d002', NOVA),
  ])
  match(policy, /Kestrin.lend.___d_1-[0-9a-f]{8}.policy\.txt$/)
  // Nothing is new here: prepare() already allowed this state's lines, and its result is kept.
  deepEqual(await sandbox.more('../d:1', NOVA, own), [])
  await sandbox.more('../d:1', NOVA, { path: 'theirs', sha: 'b', own: false })
  const lines = [`file ${NOVA.module}`, 'file /opt/kits/own.wav', 'root /opt/libraries']
  ok(readFileSync(policy, 'utf8').endsWith(`${lines.join('\n')}\n`))
  await sandbox.forget('../d:1')
  deepEqual([existsSync(policy), sandbox.linesOf('../d:1')], [false, lines])
  // One base run failed and one was shared by two devices. The foreign state was never run. The
  // splice empties the list for the counts below.
  deepEqual(runs.splice(0).sort(), ['-', '-', 'own'])

  equal(JSON.parse(readFileSync(join(dir, 'sandbox-checks.json'), 'utf8')).v, 2)
  // A new sandbox knows only the file: the first finds a young result and runs nothing, the second
  // comes a week later and runs once.
  for (const count of [0, 1]) {
    await newSandbox().prepare('d001', NOVA)
    equal(runs.length, count)
    clock.run(7 * 24 * 3_600_000)
  }
})
