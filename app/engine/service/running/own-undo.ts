// Undo and redo of the person's own changes, from the window and from Live's own keys, which are armed
// while a session runs.
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { hasFeature } from '../../live/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { UndoView } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'
import { runningSession } from './session-controls.ts'

/** Live tells of its undo history soon after the app has asked for that, if at all. */
const HISTORY_TOLD_MS = 3000

type Which = 'undo' | 'redo'
type Keys = NonNullable<UndoView['keys']>

const unavailable = (note: string): Keys => ({ state: 'unavailable', note })
const OUTDATED = unavailable('restart Live to finish updating Vantoro.')
const UNSUPPORTED = unavailable("Vantoro can't do this on this system yet.")
const NOT_FULLY = unavailable("Vantoro doesn't run fully in Live.")

/** By the state that Live answers when it is asked to arm its keys. */
const ARMING = new Map<string, [keys: Keys, retryMs?: number]>([
  ['ready', [{ state: 'on' }]],
  ['starting', [{ state: 'starting' }, 1000]],
  ['outdated', [OUTDATED]],
  ['unsupported', [UNSUPPORTED]],
  ['lost', [NOT_FULLY, 3000]],
])

export class OwnUndo implements Flow {
  readonly calls: CallTable = {
    'session.undo': () => this.undoStep(runningSession(this.ctx), 'undo'),
    'session.redo': () => this.undoStep(runningSession(this.ctx), 'redo'),
  }

  private readonly ctx: ServiceContext
  private armed = false
  private isOutdated = false
  /** Counts the requests to Live: only the newest one's answer counts. */
  private armings = 0
  private cancelRetry: Cancel | undefined

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('sessionStarted', (run) => run.view.access === 'viewer' && this.armUndoKeys(run))
    ctx.events.on('settingsChanged', ({ undoMine, undoKeys }) => {
      const run = ctx.current
      if (!run || (undoMine ?? undoKeys) === undefined) return
      run.session.undo.setEnabled(ctx.state.settings.undoMine)
      this.armUndoKeys(run)
    })
  }

  beforePublish(): void {
    const { current } = this.ctx
    if (!current || !this.isOutdated) return
    this.isOutdated = false
    const { view, session } = current
    const { last, keys } = view.undo
    view.undo = session.undo.enabled
      ? { ...session.undo.state(), ...(last && { last }), ...(keys && { keys }) }
      : { enabled: false, canUndo: false, canRedo: false }
  }

  sessionOptions(): Partial<SessionOptions> {
    return this.ctx.state.settings.undoMine ? {} : { undo: false }
  }

  wire(run: RunningSession): void {
    const { session } = run
    let presses = Promise.resolve()
    run.on(session.undo, 'state', () => (this.isOutdated = true))
    run.on(session.bridge, 'undoKey', ({ which, count }) => {
      presses = presses.then(() => this.undoKey(run, which, count))
    })
    run.on(session.undo, 'pressed', (which) => {
      presses = presses.then(() => this.undoKey(run, which, 1))
    })
    run.on(session, 'liveConnected', () => {
      this.armed = false
      this.armUndoKeys(run)
    })
    // A stopped session has nothing to undo: the keys are Live's again.
    run.on(session, 'refused', () => this.armUndoKeys(run))
    run.on(session, 'relayError', ({ fatal }) => fatal && run.isCurrent && this.armUndoKeys(run))
    run.defer(() => {
      this.armed = false
      this.armings++
      this.cancelRetry?.()
    })
  }

  private async undoStep(run: RunningSession, which: Which): Promise<string> {
    const { undo, sync } = run.session
    if (run.view.access === 'viewer') {
      throw new ServiceError("You're viewing this session, so there is nothing of yours to undo.")
    }
    if (!sync.isReady) throw new ServiceError("Vantoro isn't connected to Live yet: wait a moment.")
    const { message } = await (which === 'undo' ? undo.undoStep() : undo.redoStep())
    run.view.undo.last = { text: message, at: this.ctx.computer.clock.now() }
    this.ctx.store.changed()
    return message
  }

  private async undoKey(run: RunningSession, which: Which, count: number): Promise<void> {
    let message = ''
    try {
      for (
        let press = 0;
        press < count && run.isCurrent && !message.startsWith('There is nothing');
        press++
      ) {
        message = await this.undoStep(run, which)
      }
    } catch (error) {
      message = messageOf(error)
    }
    if (message) run.session.bridge.notify(`Vantoro: ${message}`)
  }

  private armUndoKeys(run: RunningSession): void {
    const { undoMine, undoKeys } = this.ctx.state.settings
    const { bridge } = run.session
    this.armings++
    this.cancelRetry?.()
    if (!undoMine || !undoKeys || run.view.access === 'viewer' || run.phase.stopped) {
      if (this.armed) void bridge.undoKeys(false)
      this.armed = false
      this.showKeys(run, undefined)
    } else if (!bridge.connected)
      this.showKeys(run, unavailable("Vantoro isn't connected to Live."))
    else if (!hasFeature(bridge.welcome, 'undo-keys')) this.showKeys(run, OUTDATED)
    else void this.askToArm(run)
  }

  private async askToArm(run: RunningSession): Promise<void> {
    const arming = this.armings
    this.armed = true
    const answer = await run.session.bridge.undoKeys(true)
    if (arming !== this.armings) return
    const [keys, retryMs] = ARMING.get(answer?.state ?? 'starting') ?? [NOT_FULLY]
    // Live connects anew with every Set that it opens.
    if (keys === UNSUPPORTED && run.view.undo.keys !== keys)
      run.defer(this.ctx.computer.clock.after(HISTORY_TOLD_MS, () => this.warnOfLivesUndo(run)))
    this.showKeys(run, keys)
    if (retryMs)
      this.cancelRetry = this.ctx.computer.clock.after(retryMs, () => this.armUndoKeys(run), true)
  }

  private warnOfLivesUndo(run: RunningSession): void {
    // Where Live tells of its steps, others' work is given back.
    if (run.session.undo.state().liveSteps) return
    const key = this.ctx.computer.platform === 'darwin' ? 'Cmd+Z' : 'Ctrl+Z'
    run.notice({
      level: 'warning',
      title: "Live's own Undo takes back others' work too",
      body: `${key} in Live takes back what was changed last, whoever did it, and for everyone. Undo in Vantoro's window takes back only what you did, and brings back what ${key} has taken from the others.`,
    })
  }

  private showKeys({ view, session }: RunningSession, keys: Keys | undefined): void {
    session.undo.guardsOthers = keys === UNSUPPORTED
    if (keys) view.undo.keys = keys
    else delete view.undo.keys
    this.ctx.store.changed()
  }
}
