// The engine against the render program as a real process: real pipes, signals and exit codes.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { suite, test } from 'node:test'
import { RenderProgram, SANDBOX_FAILED, WarmRenders } from '../../app/engine/render/index.ts'
import type { WarmRequest } from '../../app/engine/render/index.ts'
import { readWav } from '../../stand-ins/render/index.ts'
import type { RenderSettings } from '../../stand-ins/render/index.ts'
import { CLIP, LONG_MS, NEEDS_SHELL, errorsOf, realStudio } from './studio.testing.ts'

const soundOf = ({ job }: WarmRequest): Buffer => readFileSync(job.clips[0]!.out)
const sandbox = { lines: ['ktsandbox 1'] }

suite('a job', { ...NEEDS_SHELL, concurrency: 3 }, () => {
  const cases: [string, string, RenderSettings, Partial<WarmRequest>, Record<string, string>][] = [
    ['crashes', 'crash', {}, {}, { '-': 'the render program ended with code 3' }],
    ['leaves half a file', 'halfFile', {}, {}, { '-': 'the render program ended with code 3' }],
    ['hangs', 'hang', {}, { timeoutMs: 800 }, { '-': 'the render took too long and was stopped' }],
    ['fails its clip', 'fail', {}, {}, { [CLIP]: 'the plug-in reported an error' }],
    ['refuses its state', 'refuseState', {}, {}, { '-': 'Nova refused its state' }],
    ['glues its result to other output', 'glue', {}, {}, {}],
    ['prints more than a string can hold', 'flood', { floodMb: 600 }, {}, {}],
    ['is kept to a sandbox', '', {}, { sandbox }, {}],
    [
      'renders without "sandbox on"',
      '',
      { sandbox: 'silent' },
      { sandbox },
      { '-': SANDBOX_FAILED },
    ],
    [
      'has no sandbox',
      '',
      { sandbox: 'fails' },
      { sandbox },
      { '-': `${SANDBOX_FAILED} (the sandbox could not be set up)` },
    ],
  ]
  for (const [name, fault, settings, more, errors] of cases) {
    test(`that ${name}`, async (t) => {
      const { install, request, cold } = realStudio(t, settings)
      const asked = { ...request(install({ name: 'Nova' }), `fault="${fault}"`), ...more }
      const result = await cold(asked)
      assert.deepEqual(errorsOf(result), errors)
      assert.equal(result.timedOut, fault === 'hang')
      assert.ok(result.tail!.length <= 500)
      if (Object.keys(errors).length > 0) return
      const clip = result.clips.get(CLIP)
      assert.ok(result.done && clip?.ok)
      assert.equal(readWav(asked.job.clips[0]!.out).samples.length, clip.frames)
    })
  }
})

test(
  "a program that isn't there, or can't be started, is a result like any other",
  NEEDS_SHELL,
  async (t) => {
    const { program, exe, file, install } = realStudio(t)
    const notRunnable = file('')
    assert.deepEqual(errorsOf(await program.runRender(`${exe}-gone`, 'job', 1000)), {
      '-': "the render program isn't there",
    })
    assert.match(errorsOf(await program.runRender(notRunnable, 'job', LONG_MS))['-']!, /EACCES/)
    assert.equal((await program.scanPlugin(notRunnable, 'a.vst3')).inconclusive, true)
    assert.match((await program.runContent(exe, { module: 'a\0b' }, LONG_MS)).error!, /null bytes/)
    assert.deepEqual(
      [program.toolWith(exe, 'serve'), program.toolWith(notRunnable, 'serve')],
      [exe, undefined],
    )

    // The name reaches the program as one argument, which no shell reads.
    const name = 'x" sandbox; $(false) \'y'
    assert.equal(
      (await program.runContent(exe, { module: install({ name }) }, LONG_MS)).manifest?.plugin.name,
      name,
    )
    const { ran, error } = await program.scanPlugin(exe, 'nothing.vst3')
    assert.deepEqual([ran, error], [true, 'could not load the module'])
  },
)

test("a run ends although a plug-in's helper keeps its pipes open", NEEDS_SHELL, async (t) => {
  let printed = ''
  const onStdout = (text: string): string => (printed += text)
  const run = new RenderProgram(realStudio(t).computer).run(
    '/bin/sh',
    ['-c', 'sleep 100 & echo $!'],
    { timeoutMs: LONG_MS, onStdout },
  )
  assert.equal((await run).code, 0)
  assert.ok(process.kill(Number(printed), 'SIGKILL'))
})

test(
  'a warm instance gives the cold sound, and a killed one the cold result',
  NEEDS_SHELL,
  async (t) => {
    const { computer, exe, pids, install, request, cold } = realStudio(t)
    const pool = new WarmRenders({ computer, exe: () => exe })
    const module = install({ name: 'Nova', faults: ['warm:glue', 'warm:flood'] })
    const [first, second, killed, reference] = [
      request(module, 'one'),
      request(module),
      request(module),
      request(module),
    ]
    for (const asked of [first, second]) await pool.render(asked, () => cold(asked))
    assert.deepEqual([pool.stats.warm, pool.stats.opened, pids.length], [2, 1, 1])

    process.kill(pids[0]!, 'SIGKILL')
    const result = await pool.render(killed, () => cold(killed))
    assert.equal(pool.stats.lastError, 'the render program ended (code null)')
    assert.deepEqual(result, await cold(reference))
    assert.ok(
      soundOf(second).equals(soundOf(reference)) && soundOf(killed).equals(soundOf(reference)),
    )
    assert.ok(!soundOf(first).equals(soundOf(reference)))

    assert.ok(await pool.prime(first))
    await pool.shutdown()
  },
)
