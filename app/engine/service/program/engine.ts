// The engine as a program: it builds the service, serves the main process's messages and stops in order.
import { errorCode, isPlainObject, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { Computer, LogFile } from '../../live/index.ts'
import { LiveProgramUnknownError } from '../../sets/index.ts'
import { standardLives, startLive } from '../../setup/index.ts'
import type { VirtualLive } from '../../setup/index.ts'
import type { Params, ServiceOptions } from '../base/index.ts'
import { CollabService, errorDetailOf } from '../collab-service.ts'
import type { AppState, UpdateState } from '../types/index.ts'
import type { ParentPort } from './parent-port.ts'
import { ParentSecrets } from './parent-secrets.ts'

/** The engine of another flavour of the app: it takes some calls, and lays its view over the state. */
export interface Flavour {
  handles(name: string): boolean
  call(name: string, params: unknown, base: AppState): Promise<unknown>
  view(state: AppState): AppState
  on(event: 'changed', listener: () => void): Cancel
  start(): Promise<void>
  stop(): Promise<void>
}

export interface EngineOptions {
  computer: Computer
  port: ParentPort
  logFile: LogFile
  virtual?: Pick<VirtualLive, 'endpoint' | 'stop'> | undefined
  flavour?: Flavour | undefined
  /** Laid over those that the environment gives. */
  service?: ServiceOptions
  exit(code: number): void
}

export const stackOf = (error: unknown): string =>
  (error instanceof Error && error.stack) || messageOf(error)

/** Only the virtual Live runs on Linux: its program hands the Set to the one that runs, or starts. */
const startWithSet: NonNullable<ServiceOptions['openInLive']> = async (
  path,
  { program },
  computer,
) => {
  if (!program) throw new LiveProgramUnknownError()
  await startLive(program, path, computer)
}

export class Engine {
  readonly service: CollabService
  private readonly options: EngineOptions
  private readonly secrets: ParentSecrets
  /** As the service made it, without the flavour's view. */
  private lastState: AppState | undefined
  private stopping = false

  constructor(options: EngineOptions) {
    const { computer, port, logFile, virtual } = options
    this.options = options
    this.secrets = new ParentSecrets(port)
    this.service = new CollabService({
      computer,
      logger: logFile.logger,
      logFile: () => logFile.path,
      secrets: this.secrets,
      ...(virtual ? { bridge: virtual.endpoint } : { findLives: () => standardLives(computer) }),
      keepScriptUpdated: computer.env.KESTRIN_KEEP_SCRIPT_UPDATED === '1',
      showSetup: computer.env.KESTRIN_ONBOARDING === '1',
      foregroundLive: (pid) => pid !== undefined && port.post({ t: 'live.front', pid }),
      ...(computer.platform === 'linux' && { openInLive: startWithSet }),
      ...options.service,
    })
  }

  /** Never fails: after a failed start the engine stays up, and serves what it can. */
  async run(): Promise<void> {
    const { service } = this
    const {
      computer,
      port,
      flavour,
      logFile: { logger: log },
    } = this.options
    service.on('state', (state) => this.publish(state))
    service.on('lend', (e) => port.post({ t: 'lend', e }))
    flavour?.on('changed', () => this.lastState && this.publish(this.lastState))
    port.listen(
      (message) => isPlainObject(message) && this.receive(message),
      () => void this.stop(),
    )
    log.info('engine starting', { pid: computer.pid })
    try {
      await service.start()
      if (this.stopping) return
      await flavour?.start()
      this.publish(service.getState())
    } catch (error) {
      log.error('the engine could not start', { error: stackOf(error) })
      port.post({ t: 'fatal', message: messageOf(error) })
    }
  }

  private publish(state: AppState): void {
    const { port, flavour } = this.options
    this.lastState = state
    if (!this.stopping) port.post({ t: 'state', state: flavour?.view(state) ?? state })
  }

  private receive(message: Params): void {
    const { t, id, name, params, update } = message
    if (t === 'call' && typeof id === 'number' && typeof name === 'string')
      void this.answer(id, name, params)
    else if (t === 'update' && isUpdateState(update)) this.service.setUpdate(update)
    else if (t === 'log') this.logForParent(message)
    else if (t === 'secret-result') this.secrets.settle(message)
    else if (t === 'stop') void this.stop()
  }

  private async answer(id: number, name: string, params: unknown): Promise<void> {
    const { port, flavour } = this.options
    try {
      const result = await (flavour?.handles(name)
        ? flavour.call(name, params, this.lastState ?? this.service.getState())
        : this.service.serve(name, params))
      port.post({ t: 'result', id, ok: true, ...(result !== undefined && { result }) })
    } catch (error) {
      const code = errorCode(error)
      port.post({ t: 'result', id, ok: false, message: messageOf(error), ...(code && { code }) })
    }
  }

  private logForParent({ level = 'info', msg, fields = {} }: Params): void {
    if (typeof msg !== 'string' || typeof level !== 'string' || !isPlainObject(fields)) return
    this.options.logFile.write(level, `main: ${msg}`, fields)
    if (level !== 'error') return
    this.service.report({
      kind: 'error',
      where: 'desktop',
      code: msg,
      detail: errorDetailOf(fields),
    })
  }

  private async stop(): Promise<void> {
    if (this.stopping) return
    this.stopping = true
    const { port, logFile, flavour, virtual } = this.options
    try {
      await flavour?.stop().catch(() => {})
      await this.service.stop().catch((error: unknown) => {
        logFile.logger.error('stopping the engine failed', { error: messageOf(error) })
      })
      await virtual?.stop()
    } finally {
      await port.postLast({ t: 'stopped' })
      logFile.close()
      this.options.exit(0)
    }
  }
}

const isUpdateState = (value: unknown): value is UpdateState =>
  isPlainObject(value) && typeof value.status === 'string'
