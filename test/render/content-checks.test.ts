// One state, checked on its author's computer and on another one.
import assert from 'node:assert/strict'
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { checkContentSummary } from '@vantoro/core'
import {
  RenderProgram,
  compareContent,
  contentOf,
  filesOfShared,
  sharedManifest,
  summaryOf,
} from '../../app/engine/render/index.ts'
import type { ContentResult } from '../../app/engine/render/index.ts'
import { stateOf } from '../../stand-ins/render/index.ts'
import type { PluginSpec } from '../../stand-ins/render/index.ts'
import { simulation } from '../world/index.ts'
import { simulatedStudio } from './studio.testing.ts'

const STATE = stateOf('sample="D:\\Piano\\Samples\\C3.wav" sample="D:\\Piano\\Samples\\C4.wav"')
const SHA = 'a'.repeat(64)
const WHOLE = { 'C3.wav': 'low', 'C4.wav': 'high' }

interface Place {
  files: Record<string, string>
  plugin?: Partial<PluginSpec>
  policy?: string
}

test("another computer's library is the same, missing or different", async (t) => {
  const { clock, addComputer } = await simulation(t, { computers: {} })
  let computers = 0
  const check = async ({ files, plugin, policy }: Place): Promise<ContentResult> => {
    const computer = await addComputer(`pc${++computers}`, { live: false, render: true })
    const { render, homeDir } = computer
    render.settings.paths = { 'D:': join(homeDir, 'D') }
    computer.writeFile('D/Piano/Piano.nicnt', '')
    for (const [name, content] of Object.entries(files))
      computer.writeFile(`D/Piano/Samples/${name}`, content)
    const args = {
      module: render.install({ name: 'Sampler', ...plugin }),
      state: computer.writeFile('state', STATE),
      sandbox: policy && computer.writeFile('policy.txt', `ktsandbox 1\n${policy}\n`),
    }
    const { manifest } = await clock.finish(
      new RenderProgram(computer).runContent(render.exe, args, 60_000),
    )
    return contentOf(manifest!)
  }

  const author = await check({ files: WHOLE })
  const summary = summaryOf(author, SHA, { peer: 'p1', name: 'Ann' }, undefined, undefined, 'ann')
  const lists = filesOfShared(JSON.stringify(sharedManifest(author, SHA, 'ann')))
  assert.equal(checkContentSummary(summary), null)

  const piano = { name: 'Piano', files: 2, bytes: 7 }
  const cases: [Place, object][] = [
    [{ files: WHOLE }, { status: 'same', libs: [{ ...piano, status: 'same' }] }],
    [{ files: WHOLE, policy: 'root D:\\Piano' }, { status: 'same' }],
    [
      { files: {} },
      { status: 'missing', silent: true, libs: [{ ...piano, status: 'missing', have: 0 }] },
    ],
    [
      { files: { 'C3.wav': 'low' } },
      { status: 'missing', libs: [{ ...piano, status: 'missing', have: 1 }] },
    ],
    [
      { files: { ...WHOLE, 'C4.wav': 'HIGH' } },
      { status: 'different', libs: [{ ...piano, status: 'different', differ: 1 }] },
    ],
    [
      { files: WHOLE, policy: 'root D:\\Other' },
      { status: 'missing', refused: [{ folder: 'D:\\Piano', by: 'nicnt', paths: 2 }] },
    ],
    [
      { files: WHOLE, plugin: { version: '2.0' } },
      { status: 'different', version: { here: '2.0', theirs: '1.0.0' } },
    ],
    [
      { files: {}, plugin: { dllsMissing: ['mfc.dll'] } },
      { status: 'cantLoad', dlls: ['mfc.dll'] },
    ],
    [
      { files: WHOLE, plugin: { faults: ['refuseState'] } },
      { status: 'unknown', libs: [] },
    ],
    [
      { files: WHOLE, plugin: { faults: ['neverSettles'] } },
      { status: 'unknown', libs: [{ ...piano, status: 'same' }] },
    ],
  ]
  for (const [place, expected] of cases) {
    assert.partialDeepStrictEqual(
      compareContent(await check(place), undefined, summary, lists, false, 'ben'),
      expected,
    )
  }
})

test('a check that fails says why', async (t) => {
  const { ann, clock, program, exe, install } = await simulatedStudio(t, {}, 'linux')
  const run = (module: string) =>
    clock.finish(program.runContent(exe, { module, settle: 1, notes: false }, 9000))
  assert.partialDeepStrictEqual(await run(install({ name: 'A', faults: ['content:hang'] })), {
    error: 'the check took too long and was stopped',
    timedOut: true,
    ms: 9000,
  })
  assert.partialDeepStrictEqual(await run(install({ name: 'B', faults: ['content:crash'] })), {
    error: 'the render program ended with code 3',
    code: 3,
    stderr: 'crashed: access violation\n',
  })
  assert.partialDeepStrictEqual(await run('gone'), {
    error: 'could not load the module',
    argv: [exe, 'content', 'gone', '-', '-', 'settle', '1', 'notes', '0'],
  })
  ann.render.settings.caps = ['job']
  assert.partialDeepStrictEqual(await run('any'), {
    error: 'this render program has no content mode (an older one)',
  })
  assert.equal(program.toolWith(exe, 'content'), undefined)
  assert.equal(
    program.noToolWhy('sandbox'),
    "this render program can't keep a plug-in to a sandbox on this system yet",
  )
  assert.deepEqual(ann.render.running, [])
})

test('the program is asked once what it can do, whoever asks, until its file changes', async (t) => {
  // On Windows it is known.
  const { ann, clock, exe } = await simulatedStudio(t, {}, 'linux')
  const canServe = (): boolean => new RenderProgram(ann).renderCaps(exe).has('serve')
  ann.render.blocked = true
  assert.equal(canServe(), false)
  ann.render.blocked = false
  // One that hangs would hold the event loop each time.
  assert.equal(canServe(), false)
  await clock.finish(new RenderProgram(ann).learnCaps())
  assert.equal(canServe(), true)
  ann.render.settings.caps = ['job']
  assert.equal(canServe(), true)
  appendFileSync(exe, ' ')
  assert.equal(canServe(), false)

  ann.render.settings.caps = ['serve']
  appendFileSync(exe, ' ')
  await clock.finish(new RenderProgram(ann).learnCaps())
  ann.render.blocked = true
  assert.equal(canServe(), true)
})
