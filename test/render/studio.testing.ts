// One computer with the render program, and the jobs of its tests.
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { thisComputer } from '../../app/engine/live/index.ts'
import type { Computer } from '../../app/engine/live/index.ts'
import { RenderProgram, jobText } from '../../app/engine/render/index.ts'
import type { RenderJob, RenderResult, WarmRequest } from '../../app/engine/render/index.ts'
import { RENDER_STAND_IN, installPlugin, stateOf } from '../../stand-ins/render/index.ts'
import type { PluginSpec, RenderSettings } from '../../stand-ins/render/index.ts'
import { simulation } from '../world/index.ts'

export const CLIP = 'clip1'
/** For a run that ends by itself, also on a busy computer. */
export const LONG_MS = 240_000
/** The stand-in's launcher is a shell script. */
export const NEEDS_SHELL = { skip: process.platform === 'win32' }

export const errorsOf = ({ clips }: RenderResult): Record<string, string> =>
  Object.fromEntries([...clips].flatMap(([id, clip]) => (clip.ok ? [] : [[id, clip.error]])))

function studio(computer: Computer, folder: string) {
  const program = new RenderProgram(computer)
  const exe = program.renderTool()!
  let made = 0
  const file = (content: string | Uint8Array): string => {
    const path = join(folder, `file-${++made}`)
    writeFileSync(path, content)
    return path
  }
  const install = (plugin: PluginSpec): string => installPlugin(join(folder, 'Plug-Ins'), plugin)

  /** One note through one instrument with this state. */
  const request = (
    module: string,
    state = 'a patch',
    more: Partial<RenderJob> = {},
  ): WarmRequest => {
    const notes = [{ pitch: 69, start: 0, duration: 0.25, velocity: 100 }]
    const out = join(folder, `out-${++made}.wav`)
    const job: RenderJob = {
      tempo: 120,
      sigNum: 4,
      sigDen: 4,
      plugins: [{ format: 'vst3', module, statePath: file(stateOf(state)) }],
      clips: [{ id: CLIP, startBeat: 0, out, playback: { mode: 'once', length: 0.5, notes } }],
      ...more,
    }
    const states = [createHash('sha256').update(state).digest('hex')]
    return { job, text: jobText(job), devices: [module], states, timeoutMs: LONG_MS }
  }
  const cold = ({ text, timeoutMs, sandbox }: WarmRequest): Promise<RenderResult> =>
    program.runRender(exe, file(text), timeoutMs, {
      sandbox: sandbox && file(sandbox.lines.join('\n')),
    })

  return { program, exe, folder, file, install, request, cold }
}

export async function simulatedStudio(
  t: TestContext,
  render: RenderSettings = {},
  platform = process.platform,
) {
  const { ann, clock, logged } = await simulation(t, {
    computers: { ann: { live: false, render, platform } },
  })
  return { ann, clock, logged, ...studio(ann, ann.homeDir) }
}

/** With real processes, none of which may be left when the test ends. */
export function realStudio(t: TestContext, settings: RenderSettings = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-render-'))
  const real = thisComputer({ env: { KESTRIN_RENDER_EXE: RENDER_STAND_IN }, tempDir: folder })
  const env = {
    KESTRIN_NODE: process.execPath,
    PATH: process.env.PATH,
    KESTRIN_RENDER_STAND_IN: JSON.stringify(settings),
  }
  const pids: number[] = []
  const spawn = (exe: string, args: string[], options: object) => {
    const child = real.spawn(exe, args, { ...options, env })
    if (child.pid) pids.push(child.pid)
    return child
  }
  t.after(() => {
    const left = pids.filter(real.processExists)
    for (const pid of left) process.kill(pid, 'SIGKILL')
    rmSync(folder, { recursive: true })
    assert.deepEqual(left, [], 'processes were left running')
  })
  const computer = { ...real, spawn: spawn as Computer['spawn'] }
  return { computer, pids, ...studio(computer, folder) }
}
