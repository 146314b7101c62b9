// The render program, while it can be started: a virus scanner may take it away or hold it for a time, which
// says nothing about the plug-ins that were to be rendered.
import { existsSync } from 'node:fs'
import type { Cancel } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { RenderProgram } from '../../render/index.ts'

const LOOK_MS = 60_000
const ANSWER_MS = 10_000

export class RenderTool {
  private readonly computer: Computer
  private readonly find: () => string | undefined
  private readonly program: RenderProgram
  /** While it can't be started. */
  private cancelLook: Cancel | undefined
  private stopped = false

  constructor(computer: Computer, find: () => string | undefined) {
    this.computer = computer
    this.find = find
    this.program = new RenderProgram(computer)
  }

  readonly path = (): string | undefined => (this.cancelLook ? undefined : this.find())

  /** After a failure that may be its own. */
  async check(): Promise<void> {
    const exe = this.find()
    if (exe === undefined || this.stopped) return
    const asked = { timeoutMs: ANSWER_MS, onStdout: () => {} }
    const isStarted =
      existsSync(exe) && (await this.program.run(exe, ['caps'], asked)).failure === undefined
    if (isStarted) await this.program.learnCaps()
    this.cancelLook?.()
    this.cancelLook =
      isStarted || this.stopped
        ? undefined
        : this.computer.clock.after(LOOK_MS, () => void this.check(), true)
  }

  async stop(): Promise<void> {
    this.stopped = true
    this.cancelLook?.()
    await this.program.stop()
  }
}
