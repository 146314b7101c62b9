// The `live` key of the state and Live's last welcome, written by the watcher outside sessions and by
// the running session inside them.
import { hasFeature } from '../../live/index.ts'
import type { BridgeError, Computer, LiveSet, ModalState, Welcome } from '../../live/index.ts'
import { editionKind, liveSupportRefusal, refusedLive, sessionsOf } from '../../setup/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { LiveView } from '../types/index.ts'

const LATEST_SCRIPT_FEATURE = 'script-files'

export const LIVE_TAKEN = 'Another Vantoro app is connected to Live.'
export const LOOKING: Readonly<LiveView> = {
  status: 'waiting',
  detail: 'Looking for Ableton Live…',
}

type Context = Pick<ServiceContext, 'computer' | 'state' | 'store' | 'events' | 'hooks'>

export class LiveStatus {
  private readonly ctx: Context
  private last: Welcome | null = null

  constructor(ctx: Context) {
    this.ctx = ctx
  }

  /** Null unless Live counts as connected. */
  get welcome(): Welcome | null {
    return this.last
  }

  /** A new connection. */
  connected(welcome: Welcome): void {
    this.update(welcome)
    this.ctx.events.emit('welcome', welcome)
  }

  update(welcome: Welcome): void {
    const outdated = this.scriptOlder(welcome)
    this.show(
      { ...liveConnected(welcome, this.now()), ...(outdated && { scriptOutdated: true }) },
      welcome,
    )
  }

  waiting(detail: string): void {
    this.show({ status: 'waiting', detail })
  }

  closed(): void {
    this.waiting('Live closed or is reloading.')
  }

  taken(detail: string): void {
    this.show({ status: 'taken', detail })
  }

  looking(): void {
    this.show({ ...LOOKING })
  }

  cannotConnect(error: BridgeError): void {
    this.show(liveWaiting(error, this.ctx.computer))
  }

  setOpened(set: LiveSet): void {
    this.edit((live) => (live.set = setOf(set)))
  }

  busySince(since: number | null): void {
    this.edit((live) => (since === null ? delete live.busy : (live.busy = since)))
  }

  dialog(state: ModalState): void {
    this.edit((live) => {
      delete live.modal
      Object.assign(live, modalOf(state, this.now()))
    })
  }

  /** Live runs another copy of the script than this app's. */
  scriptOlder(welcome: Welcome): boolean {
    return (
      !hasFeature(welcome, LATEST_SCRIPT_FEATURE) || this.ctx.hooks.script.differs(welcome.files)
    )
  }

  private show(live: LiveView, welcome: Welcome | null = null): void {
    const { canStart: _, ...shown } = this.ctx.state.live
    this.last = welcome
    // The same failure comes with every attempt to connect.
    if (JSON.stringify(live) === JSON.stringify(shown)) return
    this.ctx.state.live = live
    this.ctx.store.changed()
  }

  private edit(change: (live: LiveView) => unknown): void {
    if (this.ctx.state.live.status !== 'connected') return
    change(this.ctx.state.live)
    this.ctx.store.changed()
  }

  private now(): number {
    return this.ctx.computer.clock.now()
  }
}

function liveConnected(
  { live: { version }, set, native, edition, modal }: Welcome,
  now: number,
): LiveView {
  const unsupported = liveSupportRefusal(version)
  const [kind, sessions] = [editionKind(edition), sessionsOf(edition)]
  return {
    status: 'connected',
    ...(version && { version }),
    ...(unsupported && { unsupported }),
    set: setOf(set),
    ...(typeof native?.state === 'string' && {
      native: {
        state: native.state,
        ...(typeof native.gen === 'number' && { gen: native.gen }),
        ...(native.detail && { detail: native.detail }),
      },
    }),
    ...(edition && {
      edition: {
        product: edition.product,
        source: edition.source,
        ...(kind && sessions && { kind, sessions }),
      },
    }),
    ...modalOf(modal, now),
  }
}

function liveWaiting({ code }: BridgeError, computer: Computer): LiveView {
  if (code === 'busy') return { status: 'taken', detail: LIVE_TAKEN }
  const version = refusedLive(computer.dataDir, computer)?.version
  if (version !== undefined) {
    const unsupported = liveSupportRefusal(version)
    const detail = `Live ${version} is open, and Vantoro needs Live 12: open Live 12 instead.`
    return { status: 'waiting', ...(unsupported && { unsupported }), detail }
  }
  const detail =
    code === 'not_running' ? 'Open Ableton Live 12.' : 'Waiting for Ableton Live to answer…'
  return { status: 'waiting', detail }
}

const setOf = ({ name, path }: LiveSet): NonNullable<LiveView['set']> => ({
  ...(name && { name }),
  ...(path && { path }),
})

const modalOf = (modal: ModalState | undefined, now: number): Pick<LiveView, 'modal'> =>
  modal?.waiting && modal.held
    ? { modal: { what: modal.what ?? 'window', since: modal.since ?? now } }
    : {}
