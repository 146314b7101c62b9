// The engine's side of the render program's one-shot runs: where the program is, what it can do, and
// jobs, content checks and scans with time limits. No run rejects: every outcome is in its result.
import { existsSync, readFileSync, statSync } from 'node:fs'
import { findBundled } from '../../live/index.ts'
import type { CommandOutcome, Computer } from '../../live/index.ts'
import { CAP_WORDS, WINDOWS_CAPS, parseCaps } from './capabilities.ts'
import type { Capability } from './capabilities.ts'
import { ScanOutput } from './catalog/scan-output.ts'
import type { ScanResult } from './catalog/scan-output.ts'
import { BELOW_NORMAL, NO_PROGRAM, startChild } from './child.ts'
import type { ChildComputer, ChildEnd } from './child.ts'
import { contentArguments, contentOutcome, endedWith } from './content/content-run.ts'
import type { ContentArgs, ContentRunResult } from './content/content-run.ts'
import { JobOutput } from './jobs/job-output.ts'
import { jobClipIds } from './jobs/job-text.ts'
import { WHOLE_JOB } from './jobs/job.ts'
import type { RenderResult } from './jobs/job.ts'

export const SANDBOX_FAILED = "the render program couldn't keep the plug-ins to a sandbox"

const CAPS_MS = 10_000
const SCAN_MS = 20_000
/** A manifest can list hundreds of thousands of files. */
const MOST_MANIFEST = 256 * 2 ** 20
const MOST_STDERR = 64 * 1024
const STDERR_TAIL = 2000

const PROGRAM_FILES: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ['native/render/kestrin-render.exe'],
  darwin: ['native/render/mac/kestrin-render', 'native/render/mac/build/kestrin-render'],
}

/** The program's path. One that the environment names is taken on every system, and unchecked. */
export function renderTool({
  env,
  platform,
}: Pick<Computer, 'env' | 'platform'>): string | undefined {
  const files = env['KESTRIN_RENDER_EXE'] ? ['kestrin-render'] : PROGRAM_FILES[platform]
  for (const file of files ?? []) {
    try {
      return findBundled(file, 'KESTRIN_RENDER_EXE', existsSync, { env })
    } catch {
      // Not in this place.
    }
  }
  return undefined
}

export interface RenderOptions {
  /** A policy file. */
  sandbox?: string | undefined
  priority?: number | undefined
}

export interface RunOptions {
  timeoutMs: number
  priority?: number
  onStdout: (text: string) => void
  /** Without it the error output isn't read. */
  onStderr?: (text: string) => void
}

export interface RunEnd extends ChildEnd {
  timedOut: boolean
  /** Ended by `stop()`. */
  stopped: boolean
}

const failed = (error: string): RenderResult => ({
  clips: new Map([[WHOLE_JOB, { ok: false, error }]]),
  done: false,
  timedOut: false,
})

export type RenderProgramComputer = ChildComputer &
  Pick<Computer, 'env' | 'platform' | 'runSync' | 'capsKept'>

/** Only `learnCaps` asks again: each time, the event loop would stand still for as long as that takes. */
const NO_ANSWER: ReadonlySet<string> = new Set()

/** Another file in the program's place is asked anew. */
function capsKey(exe: string): string {
  const { size, mtimeMs } = statSync(exe)
  return [exe, size, Math.round(mtimeMs)].join('|')
}

export class RenderProgram {
  private readonly computer: RenderProgramComputer
  private readonly running = new Set<() => Promise<RunEnd>>()

  constructor(computer: RenderProgramComputer) {
    this.computer = computer
  }

  renderTool(): string | undefined {
    return renderTool(this.computer)
  }

  /** Holds the event loop if a program file was never asked before. Empty when it didn't answer. */
  renderCaps(exe: string): ReadonlySet<string> {
    if (this.computer.platform === 'win32') return WINDOWS_CAPS
    const { capsKept } = this.computer
    try {
      const key = capsKey(exe)
      if (!capsKept.has(key)) this.keepCaps(key, this.computer.runSync(exe, ['caps'], CAPS_MS))
      return capsKept.get(key) ?? new Set()
    } catch {
      return new Set()
    }
  }

  /** Asks ahead, so that `renderCaps` needn't hold the event loop in the middle of a session. */
  async learnCaps(): Promise<void> {
    const exe = this.renderTool()
    if (exe === undefined || this.computer.platform === 'win32') return
    try {
      const key = capsKey(exe)
      const known = this.computer.capsKept.get(key)
      if (known && known !== NO_ANSWER) return
      let stdout = ''
      const onStdout = (text: string): void => void (stdout += text)
      const { code } = await this.run(exe, ['caps'], { timeoutMs: CAPS_MS, onStdout })
      this.keepCaps(key, { code, stdout })
    } catch {
      // `renderCaps` will ask again.
    }
  }

  toolWith(exe: string | undefined, word: Capability): string | undefined {
    return exe !== undefined && this.renderCaps(exe).has(word) ? exe : undefined
  }

  noToolWhy(word: Capability): string {
    if (this.renderTool() === undefined) return NO_PROGRAM
    const where = this.computer.platform === 'darwin' ? 'a Mac' : 'this system'
    return `this render program can't ${CAP_WORDS[word]} on ${where} yet`
  }

  async runRender(
    exe: string,
    jobFile: string,
    timeoutMs: number,
    { sandbox, priority = BELOW_NORMAL }: RenderOptions = {},
  ): Promise<RenderResult> {
    if (!existsSync(exe)) return failed(NO_PROGRAM)
    const output = new JobOutput(jobClipIds(readOrEmpty(jobFile)))
    const collect = (text: string): void => output.push(text)
    const { code, failure, timedOut } = await this.run(
      exe,
      sandbox === undefined ? [jobFile] : ['job', jobFile, 'sandbox', sandbox],
      { timeoutMs, priority, onStdout: collect, onStderr: collect },
    )
    if (failure !== undefined) return failed(failure)
    output.end()

    const { clips, done, firstJobError, tail } = output
    const ending = { ...(code !== null && { code }), timedOut, tail }
    if (sandbox !== undefined && !output.sandboxOn) {
      const why = firstJobError === undefined ? '' : ` (${firstJobError})`
      return { ...failed(SANDBOX_FAILED + why), ...ending }
    }
    if (code !== 0 && !done && !clips.has(WHOLE_JOB)) {
      const error = timedOut ? 'the render took too long and was stopped' : endedWith(code)
      clips.set(WHOLE_JOB, { ok: false, error })
    }
    return { clips, done, ...ending }
  }

  async runContent(exe: string, args: ContentArgs, timeoutMs: number): Promise<ContentRunResult> {
    if (!existsSync(exe)) return { error: NO_PROGRAM, noProgram: true }
    const { clock } = this.computer
    const began = clock.monotonic()
    const argv = contentArguments(args)
    let stdout = ''
    let stderr = ''
    const { code, failure, timedOut } = await this.run(exe, argv, {
      timeoutMs,
      priority: BELOW_NORMAL,
      onStdout: (text) => {
        if (stdout.length < MOST_MANIFEST) stdout += text
      },
      onStderr: (text) => {
        stderr += text
        if (stderr.length > MOST_STDERR) stderr = stderr.slice(-MOST_STDERR / 2)
      },
    })
    const record = {
      argv: [exe, ...argv],
      ...(code !== null && { code }),
      stderr: stderr.slice(-STDERR_TAIL),
      ms: Math.round(clock.monotonic() - began),
    }
    if (failure !== undefined) return { error: failure, noProgram: true, ...record }
    if (timedOut) return { error: 'the check took too long and was stopped', timedOut, ...record }
    return { ...contentOutcome(stdout, stderr, code), ...record }
  }

  async scanPlugin(exe: string, module: string, timeoutMs = SCAN_MS): Promise<ScanResult> {
    const output = new ScanOutput()
    const { failure, stopped } = await this.run(exe, ['scan', module], {
      timeoutMs,
      onStdout: (text) => output.push(text),
    })
    if (failure !== undefined) {
      return { ok: false, plugins: [], ran: false, error: failure, inconclusive: true }
    }
    return { ...output.result(), ...(stopped && { inconclusive: true }) }
  }

  /** Any one-shot run, with its output as it arrives. */
  run(exe: string, args: readonly string[], options: RunOptions): Promise<RunEnd> {
    const { timeoutMs, priority, onStdout, onStderr } = options
    const { promise, resolve } = Promise.withResolvers<RunEnd>()
    const why = { timedOut: false, stopped: false }
    const child = startChild(
      this.computer,
      exe,
      args,
      { stdio: ['ignore', 'pipe', onStderr ? 'pipe' : 'ignore'], priority },
      (end) => {
        cancelTimer()
        this.running.delete(stop)
        resolve({ ...end, ...why })
      },
    )
    const cancelTimer = this.computer.clock.after(timeoutMs, () => {
      why.timedOut = true
      child.kill()
    })
    const stop = (): Promise<RunEnd> => {
      why.stopped = true
      child.kill()
      return promise
    }
    this.running.add(stop)
    child.process?.stdout?.setEncoding('utf8').on('data', onStdout)
    if (onStderr) child.process?.stderr?.setEncoding('utf8').on('data', onStderr)
    return promise
  }

  /** Ends the runs that are under way; each completes as after a crash. */
  async stop(): Promise<void> {
    await Promise.all(Array.from(this.running, (stop) => stop()))
  }

  private keepCaps(key: string, { code, stdout }: CommandOutcome): void {
    this.computer.capsKept.set(key, code === 0 ? parseCaps(stdout) : NO_ANSWER)
  }
}

/** A job that can't be read only loses the glued lines that are known by their clip's id. */
function readOrEmpty(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
