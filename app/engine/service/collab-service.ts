// The engine's top object: it publishes the state, answers the window's calls, and starts and stops the
// flows that do the work.
import { join } from 'node:path'
import { Emitter, isPlainObject, noopLogger } from '@vantoro/core'
import type { LogFields, Logger } from '@vantoro/core'
import { AccountError } from '../access/index.ts'
import { lendSwitchOn } from '../content/index.ts'
import type { LendViewEvent } from '../content/index.ts'
import { APP_VERSION, releaseBuild, thisComputer } from '../live/index.ts'
import type { Computer, LiveBridge } from '../live/index.ts'
import type { Session } from '../session/index.ts'
import { ConfigStore, START_STAGES, STOP_STAGES, ServiceError, StateStore } from './base/index.ts'
import type {
  FlowEvents,
  Params,
  ProblemReport,
  ServiceContext,
  ServiceHooks,
  ServiceOptions,
  StartStage,
} from './base/index.ts'
import { buildFlows } from './flows.ts'
import { LOOKING, LiveStatus } from './live/live-status.ts'
import { SessionRecords } from './records/records.ts'
import { NO_UPDATES } from './settings/app-updates.ts'
import { defaultSettings } from './settings/settings-rules.ts'
import { DEFAULT_COLOR, defaultName } from './settings/user-profile.ts'
import type { AppState, CallArguments, CallName, CallResult, UpdateState } from './types/index.ts'

export interface ServiceEvents {
  state: [state: AppState]
  lend: [event: LendViewEvent]
}

export class CollabService extends Emitter<ServiceEvents> {
  private readonly ctx: ServiceContext
  private readonly flows: ReturnType<typeof buildFlows>
  private readonly handlers = new Map<string, (params: Params) => unknown>()
  /** A call that ran before app.json was read would write the defaults over the person's settings. */
  private readonly settingsLoaded = Promise.withResolvers<void>()
  private stageUnderWay: Promise<unknown> = Promise.resolve()
  private stopped: Promise<void> | undefined

  constructor(options: ServiceOptions = {}) {
    super()
    const { computer = thisComputer(), logger = noopLogger, publishEveryMs } = options
    const events = new Emitter<FlowEvents>()
    const state = initialState(computer, options)
    const store = new StateStore(state, {
      clock: computer.clock,
      publishEveryMs,
      beforePublish: () => this.flows.all.forEach((flow) => flow.beforePublish?.()),
      publish: (published) => this.emit('state', published),
    })
    const shared = { computer, state, store, events, hooks: {} as ServiceHooks }
    this.ctx = {
      ...shared,
      options,
      log: reportingErrors(logger, (report) => this.report(report)),
      cacheDir: options.cacheDir ?? join(computer.dataDir, 'cache'),
      config: new ConfigStore(computer),
      records: new SessionRecords(computer),
      live: new LiveStatus(shared),
      current: null,
      stopping: false,
    }
    events.on('lend', (event) => this.emit('lend', event))
    this.flows = buildFlows(this.ctx)
    for (const [name, handler] of this.flows.all.flatMap(({ calls = {} }) =>
      Object.entries(calls),
    )) {
      if (this.handlers.has(name)) throw new Error(`two flows serve the call ${name}`)
      this.handlers.set(name, handler)
    }
  }

  get activeSession(): Session | undefined {
    return this.ctx.current?.session
  }

  get liveWatcher(): LiveBridge | undefined {
    return this.flows.watcher.bridge
  }

  /** The last one published. */
  getState(): AppState {
    return this.ctx.store.published
  }

  async start(): Promise<void> {
    const { config, store } = this.ctx
    try {
      await config.load()
      await this.runStage('settings')
    } finally {
      if (!this.ctx.stopping) store.open()
      this.settingsLoaded.resolve()
    }
    for (const stage of START_STAGES.slice(1)) {
      if (stage === 'live' && !this.ctx.stopping) store.publishNow()
      await this.runStage(stage)
    }
  }

  /** Every stage runs, whatever failed before; the first failure is the result. */
  stop(): Promise<void> {
    return (this.stopped ??= this.shutDown())
  }

  call<Name extends CallName>(
    name: Name,
    ...params: CallArguments<Name>
  ): Promise<CallResult<Name>> {
    return this.serve(name, params[0]) as Promise<CallResult<Name>>
  }

  /** A call as it arrives from outside. */
  async serve(name: string, params: unknown): Promise<unknown> {
    const handler = this.handlers.get(name)
    if (!handler) throw new ServiceError(`Unknown command: ${name}`)
    await this.settingsLoaded.promise
    try {
      return await handler(isPlainObject(params) ? params : {})
    } catch (error) {
      throw error instanceof AccountError ? new ServiceError(error.message, error.code) : error
    }
  }

  setUpdate(update: UpdateState): void {
    this.flows.updates.setUpdate(update)
  }

  /** For the problem reports, when the person has agreed to them. */
  report(report: ProblemReport): void {
    this.ctx.events.emit('report', report)
  }

  /** The process is about to end without a stop. */
  crashed(detail: string): void {
    this.report({ kind: 'error', where: 'engine', code: 'crashed', detail })
    this.ctx.events.emit('crash')
  }

  private async runStage(stage: StartStage): Promise<void> {
    if (this.ctx.stopping) return
    const steps = this.flows.all.map(async ({ onStart }) => onStart?.[stage]?.())
    this.stageUnderWay = Promise.allSettled(steps)
    await Promise.all(steps)
  }

  private async shutDown(): Promise<void> {
    const { store, config } = this.ctx
    this.ctx.stopping = true
    store.close()
    // What a stage starts after the stop has passed would never be stopped.
    await this.stageUnderWay
    const outcomes: PromiseSettledResult<unknown>[] = []
    for (const stage of STOP_STAGES) {
      outcomes.push(
        ...(await Promise.allSettled(
          this.flows.all.map(async ({ onStop }) => onStop?.[stage]?.()),
        )),
      )
    }
    await config.written()
    const failed = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failed) throw failed.reason
  }
}

function initialState(computer: Computer, options: ServiceOptions): AppState {
  const { platform, env } = computer
  return {
    rev: 0,
    version: APP_VERSION,
    platform: platform === 'darwin' || platform === 'win32' ? platform : 'linux',
    features: { lend: !releaseBuild() && (options.lend ?? lendSwitchOn(env)) },
    profile: { name: defaultName(computer), color: DEFAULT_COLOR, ...options.profile },
    settings: defaultSettings(),
    setup: { done: false, installs: [], player: 'unavailable' },
    live: { ...LOOKING },
    session: null,
    pending: null,
    opened: null,
    offer: null,
    recent: [],
    notices: [],
    invites: { incoming: [] },
    update: { ...NO_UPDATES },
    pictures: 0,
  }
}

/** A logger whose error lines also become problem reports. */
function reportingErrors(base: Logger, report: (report: ProblemReport) => void): Logger {
  return {
    debug: (message, fields) => base.debug(message, fields),
    info: (message, fields) => base.info(message, fields),
    warn: (message, fields) => base.warn(message, fields),
    error: (message, fields) => {
      base.error(message, fields)
      report({ kind: 'error', where: 'engine', code: message, detail: errorDetailOf(fields) })
    },
  }
}

export function errorDetailOf(fields: LogFields = {}): string {
  const cause = fields.error ?? fields.message ?? fields.reason
  if (typeof cause === 'string') return cause
  return cause instanceof Error ? cause.message : ''
}
