// A lent plug-in's state, both ways: what its driver changes is read and shared as a file, and each new
// state of the session is given to the instance. Neither happens while a mouse button is held.
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { KeyedTimers } from '../../../context/index.ts'
import { StateWatch, componentOf } from '../../../return/index.ts'
import { asContainerFile, keepState, stateSig } from '../../states/index.ts'
import type { LendState } from '../lend-sandbox.ts'
import type { LenderBody } from '../messages.ts'
import type { OpenInstance } from './lent-instance.ts'
import { baseline, calmReads } from './state-reads.ts'
import { shortSha } from './types.ts'
import type { LendDriver, LendScope } from './types.ts'

const MOST_CAUSES = 8
const QUIET_SLACK_MS = 50
/** After a state that couldn't be read or shared. */
const AGAIN_MS = 30_000
/** After the upload: this computer's own Live loads the file too. */
const SHARED_KEEP_MS = 600_000
/** A plug-in that hasn't run yet may not take a state. */
const WAKE_FRAMES = 64

export class StateExchange {
  /** The SHA-256 of the last state that was shared. */
  made: string | undefined

  private readonly scope: LendScope
  private readonly timers: KeyedTimers<'take' | 'quiet'>
  private watch = new StateWatch()
  /** Of the state that the instance holds, as far as known. */
  private stateSha: string | undefined
  /** The states that were shared and that the document hasn't shown yet, oldest first. */
  private underWay: string[] = []
  /** The message of the last shared state, until the document shows that state or somebody else's. */
  private undelivered: LenderBody | undefined
  /** The session's state, until the instance was given it or another replaces it. */
  private pending: LendState | undefined
  private readonly causes = new Set<string>()
  /** The plug-in itself said that its state changed. */
  private signaled = false
  /** A change was seen without such a word, and waits for the driver to be quiet. */
  private unsaid = false

  constructor(scope: LendScope) {
    this.scope = scope
    this.timers = new KeyedTimers(scope.deps.clock)
  }

  /** The instance has just loaded this state. */
  async loaded(open: OpenInstance, state: LendState | undefined): Promise<void> {
    this.forgetHeld()
    this.stateSha = state?.sha
    this.watch = await baseline(open, this.scope.deps.clock)
  }

  exited(): void {
    this.stateSha = undefined
  }

  stop(): void {
    this.timers.clear()
    this.unsaid = false
  }

  private forgetHeld(): void {
    this.stateSha = this.undelivered = undefined
    this.underWay = []
  }

  // ---- from the instance to the session ----

  /** The message may have been lost with a connection: this driver would see a sound that the session lacks. */
  resend(driver: LendDriver): void {
    if (this.undelivered) this.scope.tell(driver, this.undelivered)
  }

  signal(cause: string): void {
    this.signaled = true
    this.soonTake(cause)
  }

  soonTake(cause: string, ms = this.scope.deps.settleMs): void {
    if (this.causes.size < MOST_CAUSES) this.causes.add(cause)
    this.timers.set('take', ms, () => {
      const { driver } = this.scope
      if (driver?.buttons) this.soonTake('a button held')
      else if (driver) this.queueTake(driver, false)
    })
  }

  /** The driver goes; its last change still reaches it. */
  released(driver: LendDriver): void {
    if (!this.timers.has('take') && !this.unsaid) return
    this.timers.clear()
    this.queueTake(driver, true)
  }

  private queueTake(driver: LendDriver, force: boolean): void {
    void this.scope.instance.enqueue((open) => this.take(open, driver, force))
  }

  private async take(open: OpenInstance, driver: LendDriver, force: boolean): Promise<void> {
    const { scope, watch } = this
    const reads = await calmReads(open, scope.deps.clock).catch((error: unknown) =>
      scope.log('warn', "a lent plug-in's state couldn't be read", { error: messageOf(error) }),
    )
    if (!reads) return this.takeAgain()
    const [before, state] = [componentOf(reads[0]), componentOf(reads[1])]
    const after = [...this.causes]
    // A driver that was released during the read won't be quiet any later.
    const signaled = this.signaled || force || !scope.driver
    this.causes.clear()
    this.signaled = false

    if (!watch.basis) watch.reset(state)
    watch.learnPair(before, state)
    if (watch.same(state)) {
      watch.accept(state)
      this.unsaid = false
      return scope.log('debug', "a lent plug-in's state: no change", { after })
    }
    // The change is still in the instance: it reaches the session through the new driver.
    if (scope.driver && scope.driver !== driver) return this.signal('another driver')

    const sites = watch.changes(state)
    if (!signaled) {
      const message =
        "a lent plug-in's state changed without a word from it: shared once its driver is quiet"
      if (!this.unsaid) scope.log('info', message, { after, places: sites.length })
      this.unsaid = true
      return this.armQuiet(driver)
    }
    this.unsaid = false
    this.timers.cancel('quiet')
    scope.log('info', "a lent plug-in's state changed", {
      after,
      bytes: state.length,
      places: sites.length,
      changed: sites.reduce((sum, [, , start, end]) => sum + Math.max(1, end - start), 0),
      at: sites.slice(0, 4).map(([, , start, end]) => `${start}+${end - start}`),
      learned: watch.refused
        ? 'too much changes by itself: every difference is a change'
        : watch.regions.length,
    })

    const ref = await this.share(reads[1])
    if (!ref) return this.takeAgain()
    watch.accept(state)
    this.stateSha = this.made = ref.sha256
    this.underWay.push(ref.sha256)
    const id = scope.plugin.pluginId
    this.undelivered = { k: 'state', ref, id, sig: stateSig(id, reads[1]) }
    const sent = scope.tell(driver, this.undelivered)
    const fields = { state: shortSha(ref.sha256), to: driver.peer, sent }
    scope.log('info', "a lent plug-in's state shared with its driver", fields)
  }

  /** The change is nowhere but in the instance, and the driver may never touch it again. */
  private takeAgain(): void {
    this.signaled = true
    if (!this.timers.has('take')) this.soonTake('a failure', AGAIN_MS)
  }

  private armQuiet(driver: LendDriver): void {
    const { clock, quietTakeMs } = this.scope.deps
    const left = (): number => driver.lastInput + quietTakeMs - clock.monotonic()
    this.timers.set('quiet', Math.max(QUIET_SLACK_MS, left()), () => {
      if (this.scope.driver !== driver || !this.unsaid) return
      if (left() > QUIET_SLACK_MS || driver.buttons) this.armQuiet(driver)
      else this.queueTake(driver, true)
    })
  }

  private async share(bytes: Buffer): Promise<FileRef | undefined> {
    const { scope } = this
    const { deps } = scope
    const folder = join(deps.dir, `${scope.dev}-${Math.floor(deps.clock.now())}`)
    const stem = scope.plugin.name.replace(/[^\w .-]/g, '_').slice(0, 60) || 'plug-in'
    const file = join(folder, `${stem} sound.bin`)
    const remove = (): Promise<void> => rm(folder, { recursive: true, force: true }).catch(() => {})
    try {
      await mkdir(folder, { recursive: true })
      await writeFile(file, bytes)
      const { announced, done } = deps.share(scope.dev, file)
      const ref = await announced
      // Until the upload has succeeded, nobody else has what the session names.
      done.then(
        () => deps.clock.after(SHARED_KEEP_MS, remove, true),
        () => {},
      )
      return ref
    } catch (error) {
      scope.log('warn', "a lent plug-in's state couldn't be shared", { error: messageOf(error) })
      await remove()
      return undefined
    }
  }

  // ---- from the session to the instance ----

  /** Whether the document's new state is one that was shared from here and that the instance has or had. */
  cameBack(sha: string): boolean {
    const at = this.underWay.indexOf(sha)
    this.underWay.splice(0, at + 1)
    if (at < 0 || this.underWay.length === 0) this.undelivered = undefined
    // It replaced whatever the session had before.
    if (at >= 0) this.pending = undefined
    return at >= 0
  }

  async sessionState(state: LendState): Promise<void> {
    const { scope } = this
    this.pending = undefined
    if (state.sha === this.stateSha) return
    const pending = (this.pending = { ...state })
    const kept = await keepState(state.path, state.sha, scope.deps.dir, scope.deps)
    if (kept) pending.path = kept
    else {
      const fields = { state: shortSha(state.sha), file: state.path }
      scope.log('warn', "a lent plug-in's new session state couldn't be read", fields)
    }
    this.givePending()
  }

  givePending(): void {
    const { scope, pending } = this
    if (!pending || !scope.instance.isOpen || scope.driver?.buttons) return
    void scope.instance.enqueue((open) => this.give(open, pending))
  }

  private async give(open: OpenInstance, state: LendState): Promise<void> {
    const { scope } = this
    const { clock, dir } = scope.deps
    if (this.pending !== state) return
    const began = clock.monotonic()
    let file = state.path
    try {
      if (state.sha === this.stateSha) return
      file = await asContainerFile(file, scope.plugin.format, dir)
      await scope.instance.allow(state, open.host())
      if (!scope.streaming) await open.host().render(open.inst, WAKE_FRAMES)
      // Widening the sandbox may have taken minutes.
      if (this.pending !== state) return
      this.forgetHeld()
      const taken = await open.host().setState(open.inst, 0, { file })
      await this.loaded(open, state)
      scope.log('info', "a lent plug-in was given the session's state", {
        state: shortSha(state.sha),
        taken,
        own: state.own,
        ms: Math.round(clock.monotonic() - began),
      })
    } catch (error) {
      scope.log('warn', "a lent plug-in didn't take the session's state", {
        state: shortSha(state.sha),
        file,
        there: existsSync(file),
        error: messageOf(error),
      })
    } finally {
      if (this.pending === state) this.pending = undefined
    }
  }
}
