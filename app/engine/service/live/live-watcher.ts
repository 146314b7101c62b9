// The service's own connection to Live. It is open outside sessions, and only while this copy of the
// app holds the app lock: a session opens its own.
import { messageOf } from '@vantoro/core'
import { LiveBridge, hasFeature } from '../../live/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'

const CONTENTS_TRIES = 3

export class LiveWatcher implements Flow {
  readonly calls: CallTable = {
    'live.reconnect': () => {
      // A session that is starting has closed the watcher to connect by itself.
      if (!this.watcher) return
      this.stopWatcher()
      this.watchLive()
    },
  }
  readonly onStop = { live: () => this.forbid() }

  private readonly ctx: ServiceContext
  private watcher: LiveBridge | undefined
  private allowed = false
  /** Settles when the watcher has connected, or has failed to for the first time. */
  private firstAttempt = Promise.withResolvers<void>()

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  get bridge(): LiveBridge | undefined {
    return this.watcher
  }

  /** This copy of the app may talk to Live. */
  get mayWatch(): boolean {
    return this.allowed
  }

  allow(): void {
    this.allowed = true
    if (this.ctx.state.live.status === 'taken') this.ctx.live.looking()
    this.watchLive()
  }

  forbid(): void {
    this.allowed = false
    this.stopWatcher()
  }

  watchLive(): void {
    const { computer, log, options, live, events, current, stopping } = this.ctx
    if (this.watcher || !this.allowed || current || stopping) return
    const bridge = (this.watcher = new LiveBridge({
      computer,
      logger: log,
      agentName: 'kestrin-desktop',
      // Whoever is connected leaves in the end, if only as Live notices that an app was killed.
      busyRetryMs: Infinity,
      ...(options.bridge && { endpoint: options.bridge }),
    }))
    bridge.on('set', (set) => {
      live.setOpened(set)
      events.emit('liveChanged', 'set')
    })
    bridge.on('edition', () => {
      if (!bridge.welcome) return
      live.update(bridge.welcome)
      events.emit('liveChanged', 'edition')
    })
    bridge.on('disconnected', () => {
      live.closed()
      events.emit('liveChanged', 'closed')
      void this.connectWatcher(bridge)
    })
    this.firstAttempt = Promise.withResolvers()
    void this.connectWatcher(bridge)
  }

  stopWatcher(): void {
    const { watcher } = this
    this.watcher = undefined
    watcher?.removeAllListeners()
    watcher?.close()
    this.firstAttempt.resolve()
  }

  /** True only when Live says that the open Set holds no clip and no device. */
  async openSetEmpty(): Promise<boolean> {
    // Right after a session was left, Live counts as connected before the watcher is.
    if (this.watcher) await this.firstAttempt.promise
    const { watcher } = this
    for (let tries = 0; watcher && tries < CONTENTS_TRIES; tries++) {
      const contents = await watcher.contents()
      if (contents) return contents.clips === 0 && contents.devices === 0
      if (!hasFeature(watcher.welcome, 'set-contents')) break
    }
    return false
  }

  private async connectWatcher(bridge: LiveBridge): Promise<void> {
    const { live, events, log } = this.ctx
    const { resolve: attempted } = this.firstAttempt
    try {
      const welcome = await bridge.connectWithRetry((error) => {
        if (this.watcher !== bridge) return
        const wasConnected = live.welcome !== null
        live.cannotConnect(error)
        if (wasConnected) events.emit('liveChanged', 'closed')
        attempted()
      })
      if (this.watcher !== bridge) return
      live.connected(welcome)
      events.emit('liveChanged', 'connected')
    } catch (error) {
      if (this.watcher === bridge && !this.ctx.stopping)
        log.warn('stopped looking for Live', { error: messageOf(error) })
    } finally {
      attempted()
    }
  }
}
