// Lending and borrowing plug-ins, in development builds: the window's calls, its view and its pictures.
import { textOf } from '@vantoro/core'
import type { BorrowablePlugin, LendAsk, PluginLend } from '../../content/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { LendView, NewNotice } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

const LEND_OFF = "Lending plug-ins isn't available in this version of Vantoro."
const MOST_EVENTS = 256
const LONGEST_OUTPUT = 200
/** Keeps the frame rate and the round trip of an open borrow current. */
const REFRESH_MS = 2000

const questionOf = ({ name, plugin, where }: LendAsk): NewNotice => ({
  level: 'info',
  title: `${name} asks to use your ${plugin}`,
  body: `${where}, from their computer: they get its window and its sound. Your ${plugin} runs out of sight on yours (not in your Live), and it sees only its own files and its library: nothing else of your computer, and no file dialogs. "Lend my plug-ins" lets them, for this session.`,
  action: { label: 'Lend my plug-ins', command: 'lend.set', params: { on: true } },
})

const firstEvents = (events: unknown): unknown[] =>
  Array.isArray(events) ? events.slice(0, MOST_EVENTS) : []

function pluginView({ borrow, ...plugin }: BorrowablePlugin): LendView['plugins'][number] {
  if (!borrow) return plugin
  const { dev: _dev, n: _n, name: _name, ...shown } = borrow
  return { ...plugin, borrow: shown }
}

function updateLend({ session, view }: RunningSession): void {
  const { lend } = session.sync
  const { on, lending, asks, plugins } = lend.view()
  const lendable = lend.words()?.can?.length ?? 0
  if (!on && lendable + lending.length + asks.length + plugins.length === 0) {
    delete view.lend
    return
  }
  view.lend = {
    on,
    lendable,
    lending: lending.map(({ byId: _byId, ...use }) => use),
    asks: asks.map(({ at: _at, ...ask }) => ask),
    plugins: plugins.map(pluginView),
  }
}

export class PluginLending implements Flow {
  readonly calls: CallTable = {
    'lend.set': ({ on }) => this.setOn(on === true),
    'lend.decline': ({ from, deviceId }) => this.lendOf().decline(textOf(from), textOf(deviceId)),
    'lend.stop': ({ deviceId }) => void this.lendOf().lender.stopOne(textOf(deviceId)),
    'lend.open': ({ deviceId, lenderId }) => {
      const why = this.lendOf().open(textOf(deviceId), textOf(lenderId))
      if (why) throw new ServiceError(`The plug-in can't be opened: ${why}.`)
    },
    'lend.close': ({ deviceId }) => this.lendOf().close(textOf(deviceId)),
    'lend.input': ({ deviceId, events }) =>
      this.lendOf().input(textOf(deviceId), firstEvents(events)),
    'lend.notes': ({ deviceId, events }) =>
      this.lendOf().notes(textOf(deviceId), firstEvents(events)),
    'lend.play': ({ deviceId, on, output }) => {
      const named = typeof output === 'string' ? output.slice(0, LONGEST_OUTPUT) : undefined
      this.lendOf().play(textOf(deviceId), on === true, named)
    },
    'lend.picture': ({ deviceId }) => this.lendOf().borrower.picture(textOf(deviceId)),
  }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  sessionOptions(): Partial<SessionOptions> {
    return { lend: { enabled: this.ctx.state.features.lend } }
  }

  wire(run: RunningSession): void {
    const { state, store, events, computer } = this.ctx
    const { sync } = run.session
    if (!state.features.lend) return
    run.on(sync, 'lend', () => updateLend(run))
    run.on(sync, 'lendAsk', (ask) => run.notice(questionOf(ask)))
    // Past the state, which would be published again for every picture.
    run.defer(sync.on('lendView', (event) => events.emit('lend', event)))
    const refresh = (): void => {
      if (!sync.lend.borrower.list().some((borrow) => borrow.state === 'open')) return
      updateLend(run)
      store.changed()
    }
    run.defer(computer.clock.every(REFRESH_MS, refresh, true))
  }

  private setOn(on: boolean): void {
    this.lendOf().setOn(on)
    if (on) this.ctx.store.removeNotices(({ action }) => action?.command === 'lend.set')
  }

  private lendOf(): PluginLend {
    const { state, current } = this.ctx
    if (!state.features.lend) throw new ServiceError(LEND_OFF)
    if (!current) throw new ServiceError('Plug-ins are lent in a session.')
    return current.session.sync.lend
  }
}
