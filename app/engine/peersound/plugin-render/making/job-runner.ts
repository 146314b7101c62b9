// Runs the render program over a job file. Another computer's plug-in state is untrusted input to
// native code, so it runs in a sandbox.
import { staysHeld } from '../../../live/index.ts'
import { RenderProgram } from '../../../render/index.ts'
import type { ChainPlugin, JobPlugin, RenderResult } from '../../../render/index.ts'
import type { EffectDeps, RenderSandbox, SandboxPolicy } from '../../base/ports.ts'
import type { PluginRenderOptions } from '../options.ts'
import type { RenderScope } from '../scope.ts'

export class JobRunner {
  private readonly scope: RenderScope
  private readonly options: PluginRenderOptions
  private readonly program: RenderProgram
  private stopped = false

  constructor(scope: RenderScope, options: PluginRenderOptions) {
    this.scope = scope
    this.options = options
    this.program = new RenderProgram(scope.ctx.computer)
  }

  /** The render program, when it can keep plug-ins loaded. */
  servingTool(): string | undefined {
    const exe = this.scope.tool()
    return this.options.tool ? exe : this.program.toolWith(exe, 'serve')
  }

  /** Its state may be loaded outside a sandbox. */
  isTrusted({ deviceId, state }: ChainPlugin): boolean {
    return this.sandbox?.authored(deviceId, state.sha256) ?? true
  }

  /** Those that a sandbox keeps from the files of their state, if a check is yet to find that it has any. */
  unreadBy(used: readonly ChainPlugin[]): ChainPlugin[] {
    const { sandbox } = this
    const own = used.filter((plugin) => this.isTrusted(plugin))
    if (!sandbox || own.length === used.length) return []
    return own.filter(({ deviceId, state }) => !sandbox.ownLines(deviceId, state.sha256))
  }

  /** None when all states are trusted; rejects when no sandbox can be made here. */
  async policyFor(
    used: readonly ChainPlugin[],
    plugins: readonly JobPlugin[],
  ): Promise<SandboxPolicy | undefined> {
    const { sandbox } = this
    const own = used.filter((plugin) => this.isTrusted(plugin))
    if (!sandbox || own.length === used.length) return undefined
    const lines = [
      ...own.flatMap(({ deviceId, state }) => sandbox.ownLines(deviceId, state.sha256) ?? []),
      ...used.flatMap(({ deviceId, state }) => sandbox.moreLines(deviceId, state.sha256)),
    ]
    const named = plugins.map(({ format, module, classId }, i) => ({
      format,
      module,
      classId,
      name: used[i]?.name || 'a plug-in',
    }))
    try {
      return await sandbox.sandbox.policy(named, lines)
    } catch (error) {
      await this.scope.renderer.check()
      throw error
    }
  }

  async runCold(jobPath: string, timeoutMs: number, policy?: SandboxPolicy): Promise<RenderResult> {
    const exe = this.scope.tool()
    if (exe === undefined) throw new Error("the render program isn't here")
    // The program opens them only once.
    for (const file of [jobPath, policy?.file]) if (file) await staysHeld(file, this.scope.ctx)
    // A warm render that the stop cut short falls back to this.
    if (this.stopped) return { clips: new Map(), done: false, timedOut: false }
    const run = this.options.run ?? this.program.runRender.bind(this.program)
    const result = await run(exe, jobPath, timeoutMs, { sandbox: policy?.file })
    if (!result.done && !result.timedOut && result.code === undefined)
      await this.scope.renderer.check()
    return result
  }

  readonly runJob: EffectDeps['runJob'] = async (used, plugins, jobPath, timeoutMs) => {
    const policy = await this.policyFor(used, plugins)
    try {
      return await this.runCold(jobPath, timeoutMs, policy)
    } finally {
      await policy?.done()
    }
  }

  stop(): Promise<void> {
    this.stopped = true
    return this.program.stop()
  }

  private get sandbox(): RenderSandbox | undefined {
    const { run, sandbox: on = !run } = this.options
    return on ? this.scope.neighbours.sandbox : undefined
  }
}
