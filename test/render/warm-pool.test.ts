import assert from 'node:assert/strict'
import {
  appendFileSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { WarmRenders } from '../../app/engine/render/index.ts'
import type { WarmRendersOptions, WarmRequest } from '../../app/engine/render/index.ts'
import { peakOf, readWav } from '../../stand-ins/render/index.ts'
import type { RenderSettings } from '../../stand-ins/render/index.ts'
import { errorsOf, simulatedStudio } from './studio.testing.ts'

async function setUp(
  t: TestContext,
  options: Partial<WarmRendersOptions> = {},
  settings?: RenderSettings,
) {
  const studio = await simulatedStudio(t, settings)
  const { ann, clock, exe, folder } = studio
  const newPool = () => new WarmRenders({ computer: ann, exe: () => exe, dir: folder, ...options })
  const pool = newPool()
  /** "warm", or why it was cold; either way the render must have worked. */
  const render = async (asked: WarmRequest, by = pool): Promise<string | undefined> => {
    const { warm, failures } = by.stats
    assert.deepEqual(errorsOf(await clock.finish(by.render(asked, () => studio.cold(asked)))), {})
    if (by.stats.warm > warm) return 'warm'
    return by.stats.failures > failures ? by.stats.lastError : by.stats.skipped
  }
  const strikeFile = join(folder, 'render', 'warm.json')
  return { ...studio, pool, newPool, render, strikeFile, nova: studio.install({ name: 'Nova' }) }
}

const COLD_ONLY = 'these plug-ins render in cold jobs only'
const CRASHED = 'crashed in job: access violation'

test('two failures make a plug-in cold, also after a restart, until it is updated', async (t) => {
  const { ann, pool, newPool, render, request, nova, strikeFile } = await setUp(
    t,
    {},
    { faults: ['warm:crash'] },
  )
  const [first, second] = [await render(request(nova)), await render(request(nova))]
  assert.deepEqual([first, second, await render(request(nova))], [CRASHED, CRASHED, COLD_ONLY])
  const coldOnly = [pool.report().jobsOnly[0]]
  assert.equal(readFileSync(strikeFile, 'utf8'), `${JSON.stringify({ marks: 2, coldOnly })}\n`)

  ann.render.settings.faults = []
  assert.equal(await render(request(nova), newPool()), COLD_ONLY)
  writeFileSync(strikeFile, JSON.stringify({ coldOnly: pool.report().jobsOnly }))
  const afterUpgrade = newPool()
  assert.equal(await render(request(nova), afterUpgrade), 'warm')
  assert.equal(await render(request(nova, 'fault="warm:crash"'), afterUpgrade), CRASHED)
  assert.equal(await render(request(nova), afterUpgrade), COLD_ONLY)
  appendFileSync(nova, ' ')
  assert.equal(await render(request(nova), newPool()), 'warm')
})

test("a failure that isn't the plug-in's is no strike; three in a row pause the pool", async (t) => {
  const { ann, clock, pool, render, request, cold, nova } = await setUp(t, {}, { sandbox: 'fails' })
  const fail = (asked: WarmRequest) => clock.finish(pool.render(asked, () => cold(asked)))
  for (let i = 0; i < 2; i++) await fail(request(nova, 'fault="fail"'))
  await fail({ ...request(nova), sandbox: { lines: ['ktsandbox 1'] } })
  assert.equal(pool.stats.lastError, "the warm program couldn't keep its plug-ins to a sandbox")
  assert.equal(await render(request(nova)), 'warm renders failed again and again: paused')
  await clock.runAsync('15 min')
  assert.deepEqual([pool.report().jobsOnly, ann.render.running], [[], []])
  assert.equal(await render(request(nova)), 'warm')
})

test("a strike file that can't be read is left alone", async (t) => {
  const { newPool, render, request, nova, strikeFile } = await setUp(
    t,
    {},
    { faults: ['warm:fail'] },
  )
  mkdirSync(strikeFile, { recursive: true })
  const pool = newPool()
  for (let i = 0; i < 2; i++) await render(request(nova), pool)
  assert.deepEqual([await render(request(nova), pool), readdirSync(strikeFile)], [COLD_ONLY, []])
})

test('each reason not to go warm ends in the cold job', async (t) => {
  const blocked = new Set<string>()
  const { ann, pool, render, request, nova } = await setUp(t, {
    gate: (_, sha) => !blocked.has(sha),
  })
  const foreign = request(nova, 'foreign')
  blocked.add(foreign.states[0]!)
  const steps: [WarmRequest, string][] = [
    [request(nova, 'a', { fresh: true }), 'the job wants its plug-ins opened anew for each clip'],
    [{ ...request(nova), states: [] }, "the request doesn't name each plug-in's device and state"],
    [foreign, "the content check hasn't let the session's state be given here yet"],
    [request(nova), 'warm'],
    [foreign, "the content check hasn't let the session's new state be given here yet"],
    [request(nova, 'fault="warm:refuseState"'), "the plug-in didn't take the state"],
    [request(nova, 'fault="warm:hang"'), 'the warm render took too long and its program was ended'],
  ]
  for (const [asked, expected] of steps) assert.equal(await render(asked), expected)
  ann.render.settings.version = 1
  assert.equal(await render(request(nova)), 'the render program is older than warm renders')
  pool.configure({ enabled: false })
  assert.equal(await render(request(nova)), 'warm renders are off')
  assert.deepEqual(ann.render.running, [])
})

test('instances go by number, by memory, by device and by idleness, the least used first', async (t) => {
  const { ann, clock, pool, render, request, install } = await setUp(t, {
    maxInstances: 3,
    memoryCap: 1000 * 2 ** 20,
  })
  const [a, b, c, d, big, huge] = [50, 50, 50, 50, 900, 2000].map((memoryMb, i) =>
    install({ name: `Synth ${i}`, memoryMb }),
  )
  const after = async (...modules: (string | undefined)[]): Promise<string[]> => {
    for (const module of modules) assert.equal(await render(request(module!)), 'warm')
    await clock.runAsync('1 s')
    return [...pool.devices()]
  }
  assert.deepEqual(await after(a, b, c, a, d), [c, a, d])
  assert.deepEqual(await after(big), [d, big])
  assert.deepEqual(await after(huge), [])
  assert.equal(
    await render(request(huge!)),
    'these plug-ins take more memory than warm instances may',
  )
  pool.configure({ memoryCap: 0 })
  assert.deepEqual(await after(a, huge), [a, huge])
  pool.retain(new Set([a!]))
  assert.deepEqual(await after(), [a])
  await clock.runAsync('11 min')
  assert.deepEqual(pool.report().closes, {
    'the most instances': 2,
    memory: 4,
    'not rendered here': 1,
    unused: 1,
  })
  assert.deepEqual(ann.render.running, [])
})

test("the session's new state is pushed ahead of the render, unless it is another computer's", async (t) => {
  const { ann, clock, pool, render, request, nova } = await setUp(t)
  await render(request(nova))
  const next = request(nova, 'next')
  for (const own of [false, true]) {
    pool.refresh(
      new Map([[nova, { sha: next.states[0]!, file: () => next.job.plugins[0]!.statePath!, own }]]),
    )
    await clock.runAsync('1 s')
    assert.deepEqual([pool.stats.states, pool.stats.preloads], [Number(own), Number(own)])
  }
  assert.deepEqual([await render(next), pool.stats.states], ['warm', 1])
  assert.deepEqual(readdirSync(join(ann.tempDir, 'Kestrin', 'warm')), [])
})

test('a policy that gains lines keeps its program; one that loses a line gets a new one', async (t) => {
  const { ann, clock, pool, render, request, nova } = await setUp(t)
  const kick = ann.writeFile('Kit/kick.wav', 'boom')
  const policies = join(ann.tempDir, 'Kestrin', 'sbx-warm')
  const hears = async (...lines: string[]): Promise<boolean> => {
    const asked = request(nova, `${lines.join().length} sample="${kick}"`)
    assert.equal(
      await render({ ...asked, sandbox: { lines: ['ktsandbox 1', 'temp /x', ...lines] } }),
      'warm',
    )
    assert.equal(readdirSync(policies).length, 1)
    return peakOf(readWav(asked.job.clips[0]!.out).samples) > 0
  }
  const smuggled = `root /a\nfile ${kick}`
  assert.deepEqual(
    [await hears(), await hears(smuggled), await hears(smuggled, `file ${kick}`)],
    [false, false, true],
  )
  assert.equal(pool.stats.starts, 1)
  assert.deepEqual([await hears(smuggled), pool.stats.starts], [false, 2])
  await clock.finish(pool.shutdown())
  assert.deepEqual([readdirSync(policies), ann.render.running], [[], []])
})

test('shutdown ends a hung program, and what was queued starts no other', async (t) => {
  const { ann, clock, pool, request, cold, nova } = await setUp(t, {}, { faults: ['open:hang'] })
  const timers = clock.pending
  const asked = request(nova)
  const work = Promise.all([pool.render(asked, () => cold(asked)), pool.prime(request(nova))])
  await clock.runAsync('1 s')
  await clock.finish(pool.shutdown(), '6 s')
  const [result, primed] = await clock.finish(work)
  assert.deepEqual(
    [result.done, primed, pool.stats.failures, pool.stats.starts],
    [true, false, 0, 1],
  )
  assert.deepEqual([ann.render.running, clock.pending], [[], timers])
})

test('a file that is out of reach with its drive is no strike, though the cold job finds it back', async (t) => {
  for (const isOut of [true, false]) {
    const { clock, pool, request, cold, nova } = await setUp(t, { folderOut: () => isOut })
    for (let i = 0; i < 2; i++) {
      const asked = request(nova)
      const { statePath } = asked.job.plugins[0]!
      renameSync(statePath!, `${statePath}.away`)
      const afterReturn = () => (renameSync(`${statePath}.away`, statePath!), cold(asked))
      assert.deepEqual(errorsOf(await clock.finish(pool.render(asked, afterReturn))), {})
    }
    assert.equal(pool.stats.lastError, 'could not read the state file')
    assert.equal(pool.report().jobsOnly.length, isOut ? 0 : 1)
  }
})

test("a stall that the program's watchdog ends names itself", async (t) => {
  const { render, request, nova } = await setUp(t)
  const asked = request(nova, 'fault="warm:stall"', { watchdog: 5 })
  assert.equal(await render(asked), 'hung in job: no answer')
})
