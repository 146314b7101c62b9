import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { findPython, thisComputer } from '../live/index.ts'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { virtualLiveArguments } from './virtual-live-arguments.ts'
import { startVirtualLive } from './virtual-live.ts'

test('each option becomes its switch', () => {
  const words = virtualLiveArguments({
    stoppedTimeLag: 5,
    returns: 0,
    maxTracks: 0,
    keepView: false,
    demo: true,
    quiet: false,
    plugins: ['A', 'B'],
    deadPlugins: [],
    packs: { p1: ['/folder', 'Pack'] },
  })
  assert.equal(
    words.join(' '),
    '--demo --returns 0 --no-keep-view --plugins A,B --packs {"p1":["/folder","Pack"]} ' +
      '--stopped-time-lag 5',
  )
})

test('the newest Python of those there is taken, or all are named', async () => {
  const place = (versions: Record<string, string>) => ({
    env: {},
    platform: 'win32' as const,
    run: (cmd: string, args: readonly string[]) => {
      const version = versions[[cmd, ...args.slice(0, -2)].join(' ')]
      return Promise.resolve({ code: version ? 0 : null, stdout: `${version}\n` })
    },
  })
  const found = await findPython(undefined, place({ python: '3.10', 'py -3': '3.12' }))
  assert.deepEqual(found, { cmd: 'py', args: ['-3'], version: [3, 12] })
  await assert.rejects(findPython(undefined, place({ python: '3.10' })), {
    message:
      'Python 3.11+ is needed for the virtual Live; tried python (Python 3.10), py -3 (not found). ' +
      'Install it or set KESTRIN_PYTHON.',
  })
})

test('the virtual Live is ready when it says so, and exits when its stdin closes', async (t) => {
  if (!(await findPython().catch(() => null))) return t.skip('no Python here')
  const script = join(temporaryFolder(t), 'headless.py')
  const computer = { ...thisComputer(), env: { KESTRIN_HEADLESS: script } }
  const said = [
    'hello',
    '{"event":"ready","port":0,"token":"x"}',
    '{"event":"ready","port":7,"token":"x"}',
  ]
  await writeFile(
    script,
    `import sys\nprint(${JSON.stringify(said.join('\n'))}, flush=True)\n` +
      `print(' '.join(sys.argv[1:]), file=sys.stderr, flush=True)\nsys.stdin.read()`,
  )
  const logged: string[] = []
  const live = await startVirtualLive({ quiet: true, onLog: (line) => logged.push(line) }, computer)
  assert.deepEqual(live.endpoint, { port: 7, token: 'x' })
  await Promise.all([live.stop(), live.stop()])
  await live.stop()
  assert.equal(live.process.exitCode, 0)
  assert.deepEqual(logged, ['--port 0 --tick-ms 40 --quiet'])

  await writeFile(script, 'import sys\nsys.exit(3)')
  await assert.rejects(startVirtualLive({}, computer), {
    message: 'virtual Live exited early (code 3)',
  })
})
