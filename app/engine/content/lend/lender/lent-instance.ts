// The render program behind one lent plug-in, the instance in it, and the queue of requests to it.
import { Queue, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { WarmHost } from '../../../render/index.ts'
import { asContainerFile } from '../../states/index.ts'
import type { LendState } from '../lend-sandbox.ts'
import { shortSha } from './types.ts'
import type { LendScope } from './types.ts'

const RATE = 44100
const BLOCK = 512
const CLOSE_MS = 5000
const NOT_LENT = "the plug-in isn't lent any more"

export const NO_SANDBOX =
  "this render program can't keep a lent plug-in to its own files: update Vantoro"

export interface OpenInstance {
  readonly inst: number
  /** Throws once the instance is gone: a request would start a program that has quit. */
  host(): WarmHost
}

export interface InstanceHooks {
  subscribe(host: WarmHost): Cancel[]
  /** Runs before anybody else may use the instance. */
  opened(open: OpenInstance, state: LendState | undefined): Promise<void>
}

export class LentInstance {
  private readonly scope: LendScope
  private readonly hooks: InstanceHooks
  private readonly queue = new Queue()
  private host: WarmHost | undefined
  private hostMaking: Promise<WarmHost> | undefined
  private subscriptions: Cancel[] = []
  private current: OpenInstance | undefined
  private opening: Promise<boolean> | undefined
  /** The end of an earlier host of the device, which takes the device's policy with it. */
  private readonly earlier: Promise<void> | undefined
  private ended = false

  constructor(scope: LendScope, hooks: InstanceHooks, earlier: Promise<void> | undefined) {
    this.scope = scope
    this.hooks = hooks
    this.earlier = earlier
  }

  get isOpen(): boolean {
    return this.current !== undefined && !this.opening
  }

  /** Whether an event of the host is about the instance. */
  is(inst: unknown): boolean {
    return this.current !== undefined && this.current.inst === inst
  }

  /** Whether it is open afterwards. One opening serves all who wait. */
  async ensure(): Promise<boolean> {
    if (this.isOpen) return true
    return (this.opening ??= this.open().finally(() => (this.opening = undefined)))
  }

  /** A request whose turn comes while there is no instance is skipped. Never fails. */
  enqueue(request: (open: OpenInstance) => Promise<unknown>): Promise<void> {
    return this.queue.run(async () => {
      try {
        if (this.current && this.isOpen) await request(this.current)
      } catch (error) {
        this.scope.log('debug', "a lent plug-in's request failed", { error: messageOf(error) })
      }
    })
  }

  /** Resolves when the requests queued so far have ended. */
  idle(): Promise<void> {
    return this.queue.idle()
  }

  /** Widens the sandbox. A state whose needs can't be known is loaded all the same. */
  async allow(state: LendState, host: WarmHost): Promise<void> {
    const { scope } = this
    await scope.deps.allow?.(scope.dev, scope.plugin, state, host).catch((error: unknown) => {
      const fields = { error: messageOf(error) }
      scope.log('warn', "what a lent plug-in's new state needs couldn't be known", fields)
    })
  }

  exited(): void {
    this.current = undefined
  }

  /** Resolves when the program is gone; never fails. */
  async end(): Promise<void> {
    const { deps, dev } = this.scope
    const { current } = this
    this.ended = true
    this.current = undefined
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
    const host = this.host ?? (await this.hostMaking?.catch(() => undefined))
    this.host = undefined
    if (host && current) {
      const { promise: closed, resolve } = Promise.withResolvers<unknown>()
      const cancel = deps.clock.after(CLOSE_MS, () => resolve(undefined))
      host.close(current.inst).then(resolve, resolve)
      await closed
      cancel()
    }
    await host?.quit().catch(() => {})
    await this.earlier
    await deps.forget?.(dev)
  }

  private async open(): Promise<boolean> {
    const { scope } = this
    const { deps, plugin } = scope
    const { format, classId, module, state } = plugin
    const began = deps.clock.monotonic()
    try {
      const reused = this.host
      const host = reused ?? (await this.makeHost())
      if (reused) await this.checkRestarted(reused, state)
      const statePath = state && (await asContainerFile(state.path, format, deps.dir))
      if (this.ended) throw new Error(NOT_LENT)
      const plugins = [{ format, classId, module, statePath, role: 'instrument' as const }]
      const { inst } = await host.open({ plugins, rate: RATE, block: BLOCK })
      if (this.ended) throw new Error(NOT_LENT)
      const open: OpenInstance = {
        inst,
        host: () => {
          if (this.current !== open) throw new Error('its instance is gone')
          return host
        },
      }
      this.current = open
      await this.hooks.opened(open, state)
      scope.log('info', 'a lent plug-in opened', {
        state: shortSha(state?.sha),
        ms: Math.round(deps.clock.monotonic() - began),
        sandbox: open.host().sandbox,
      })
      return true
    } catch (error) {
      scope.log('warn', "a lent plug-in couldn't be opened", { error: messageOf(error) })
      return false
    }
  }

  /** A program that started again must be in its sandbox again, and the state may be a newer one. */
  private async checkRestarted(host: WarmHost, state: LendState | undefined): Promise<void> {
    if ((await host.start()).sandbox !== 'on') throw new Error(NO_SANDBOX)
    if (state && !this.ended) await this.allow(state, host)
  }

  private async makeHost(): Promise<WarmHost> {
    const { scope } = this
    await this.earlier
    if (this.ended) throw new Error(NOT_LENT)
    const host = await (this.hostMaking = scope.deps.host(scope.dev, scope.plugin))
    // `end` waits for this host too, and quits it.
    if (this.ended) throw new Error(NOT_LENT)
    this.host = host
    this.subscriptions = this.hooks.subscribe(host)
    return host
  }
}
