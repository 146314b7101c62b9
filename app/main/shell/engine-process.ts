// The engine as the main process sees it: started, started again when it ends, asked, and stopped.
import { Emitter, isPlainObject } from '@vantoro/core'
import type { Cancel, Clock, LogFields } from '@vantoro/core'
import type {
  AppState,
  LendViewEvent,
  MessageToEngine,
  UpdateState,
} from '../../engine/service/index.ts'
import type { CallAnswer } from '../bridge/index.ts'
import type { UtilityProcess } from './desktop.ts'
import type { Secrets } from './secrets.ts'

const FIRST_RESTART_MS = 1000
const LONGEST_RESTART_MS = 30_000
const STOP_TIMEOUT_MS = 8000
const STOP_POLL_MS = 50

const STARTING = "Vantoro's engine is starting. Try again in a moment."
const STOPPED = "Vantoro's engine stopped. It starts again by itself."

export type CallCore = (name: string, params?: unknown) => Promise<CallAnswer>

interface EngineEvents {
  state: [state: AppState, previous: AppState | null]
  /** True after the current engine's first state, false at its exit. */
  ready: [ready: boolean]
  lend: [event: LendViewEvent]
  front: [pid: number]
  /** By itself: it is started again. */
  exited: [fields: LogFields]
}

export interface EngineOptions {
  fork: () => UtilityProcess
  clock: Clock
  secrets: Pick<Secrets, 'handleSecret'>
  update: () => UpdateState
  quitting: () => boolean
}

export class EngineProcess extends Emitter<EngineEvents> {
  /** The last published state. It outlives the engine that published it. */
  state: AppState | null = null
  ready = false
  private readonly options: EngineOptions
  private readonly calls = new Map<number, (answer: CallAnswer) => void>()
  private core: UtilityProcess | null = null
  private coreStopped = false
  private stopping: Promise<void> | null = null
  private cancelRestart: Cancel | undefined
  private restarts = 0
  private nextId = 0
  /** Why the engine that exits next died in native code. */
  private fatal: string | undefined

  constructor(options: EngineOptions) {
    super()
    this.options = options
  }

  get running(): boolean {
    return this.core !== null && !this.coreStopped
  }

  startCore(): void {
    // An engine that was killed may not have reported its exit yet.
    if (this.core) this.forget()
    this.coreStopped = false
    this.stopping = null
    const core = this.options.fork()
    this.core = core
    this.post({ t: 'update', update: this.options.update() })
    core.onMessage((message) => this.route(core, message))
    core.onFatalError((what) => (this.fatal = what))
    core.onExit((code) => core === this.core && this.exited(code))
  }

  /** False when no engine runs. */
  post(message: MessageToEngine): boolean {
    if (this.running) this.core?.postMessage(message)
    return this.running
  }

  /** Never fails, and has no time limit: a call waits for its result or for the engine's exit. */
  readonly callCore: CallCore = (name, params) =>
    new Promise((resolve) => {
      if (!this.core) return resolve({ ok: false, message: STARTING })
      const id = ++this.nextId
      this.calls.set(id, resolve)
      this.core.postMessage({ t: 'call', id, name, params } satisfies MessageToEngine)
    })

  stopCore(): Promise<void> {
    this.cancelRestart?.()
    return (this.stopping ??= this.running ? this.askToStop() : Promise.resolve())
  }

  private askToStop(): Promise<void> {
    const { clock } = this.options
    const asked = clock.monotonic()
    this.post({ t: 'stop' })
    return new Promise((resolve) => {
      const cancel = clock.every(STOP_POLL_MS, () => {
        if (this.running && clock.monotonic() - asked <= STOP_TIMEOUT_MS) return
        cancel()
        this.coreStopped = true
        this.core?.kill()
        resolve()
      })
    })
  }

  private route(from: UtilityProcess, message: unknown): void {
    if (!isPlainObject(message)) return
    const { id } = message
    switch (message.t) {
      case 'state':
        if (message.state) this.published(from, message.state as AppState)
        break
      case 'result':
        if (typeof id !== 'number') break
        this.calls.get(id)?.(answerOf(message))
        this.calls.delete(id)
        break
      case 'lend':
        if (message.e) this.emit('lend', message.e as LendViewEvent)
        break
      case 'live.front':
        if (typeof message.pid === 'number') this.emit('front', message.pid)
        break
      case 'secret': {
        if (typeof id !== 'number') break
        const answer = this.options.secrets.handleSecret(message)
        // Every engine counts its requests from 1: a successor would take this for its own answer.
        if (from === this.core) this.post({ t: 'secret-result', id, ...answer })
        break
      }
      case 'stopped':
        if (from === this.core) this.coreStopped = true
    }
  }

  private published(from: UtilityProcess, state: AppState): void {
    const previous = this.state
    this.state = state
    this.emit('state', state, previous)
    if (this.ready || from !== this.core) return
    this.ready = true
    this.emit('ready', true)
  }

  private forget(): void {
    this.core = null
    this.ready = false
    this.emit('ready', false)
    for (const settle of this.calls.values()) settle({ ok: false, message: STOPPED })
    this.calls.clear()
  }

  private exited(code: number): void {
    const { clock, quitting } = this.options
    this.forget()
    if (quitting()) return
    const delay = Math.min(LONGEST_RESTART_MS, FIRST_RESTART_MS * 2 ** this.restarts++)
    this.emit('exited', { code, ...(this.fatal && { fatal: this.fatal }), restartInMs: delay })
    this.fatal = undefined
    this.cancelRestart = clock.after(delay, () => quitting() || this.startCore())
  }
}

function answerOf({ ok, result, message, code }: Record<string, unknown>): CallAnswer {
  if (ok === true) return { ok, result }
  return {
    ok: false,
    ...(typeof message === 'string' && { message }),
    ...(typeof code === 'string' && { code }),
  }
}
