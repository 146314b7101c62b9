// Keeps this copy up to date: asks the feed, downloads what a verified manifest names, checks the file
// and restarts to install. It knows nothing of the engine, the window or the app's files.
import { isDeepStrictEqual } from 'node:util'
import { clamp, isPlainObject } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { UpdateState } from '../../engine/service/index.ts'
import type { DownloadProgress } from '../shell/index.ts'
import { describe, noRoom } from './failures.ts'
import { plainText } from './manifest.ts'
import type { UpdateFile } from './manifest.ts'
import { hashFile, verifyManifest } from './signatures.ts'
import type { UpdatePolicy } from './signatures.ts'
import { TIMING } from './updater-options.ts'
import type { UpdatePreferences, UpdaterOptions } from './updater-options.ts'
import { isNewer } from './versions.ts'

const PROGRESS_EVERY_MS = 250
/** An installer that never matches its manifest costs everybody its whole size each time. */
const AFTER_MISMATCHES_MS = 24 * 3_600_000

interface OfferedUpdate {
  version: string
  files: UpdateFile[]
  notes?: string
  required: boolean
}

/**
 * Empty notes and a false required are left out rather than set, so consumers see those members
 * only when they mean something.
 */
function offer(update: OfferedUpdate, status: UpdateState['status']): UpdateState {
  const { version, notes, required } = update
  return { status, version, ...(notes && { notes }), ...(required && { required }) }
}

/**
 * A check asks the driver and hands a manifest to take, which verifies it and fills found.
 * download fetches that offer, verifyFile compares the file with it, and then it becomes ready;
 * restart installs it. Work that awaits something remembers the generation it began in and asks
 * wanted afterwards, so a dropped offer or a stop makes it end without touching newer state. State
 * changes go through set, which publishes them.
 */
export class Updater {
  private readonly options: UpdaterOptions
  private readonly timing: typeof TIMING
  private preferences: UpdatePreferences
  private policy: UpdatePolicy
  private state: UpdateState
  /**
   * The state that onState last received; publish compares with it to leave out repeats.
   */
  private published: UpdateState | undefined
  /**
   * The offer from a verified manifest. When ready is set it is the same offer, with its file
   * checked as well.
   */
  private found: OfferedUpdate | undefined
  private ready: OfferedUpdate | undefined
  private failedInstall: string | undefined
  private stopped = true
  private checking = false
  private downloading = false
  private restarting = false
  /** Rises when the offered update is dropped: what began before then is discarded. */
  private generation = 0
  /** Of checks in a row. */
  private failures = 0
  /** A version's downloads that failed, and when the next may begin by itself. */
  private failed = { version: '', downloads: 0, mismatches: 0, until: 0, error: '' }
  /**
   * Wall time of the last check that got a usable answer, unlike lastCheckAt, which is set as a
   * check begins.
   */
  private checkedAt: number | undefined
  private startedAt = 0
  /** Wall time, which goes on while the computer sleeps. */
  private lastCheckAt = -Infinity
  /**
   * Minus infinity lets a download's first report through whatever the clock says.
   */
  private lastProgressAt = -Infinity
  private cancelCheck: Cancel | undefined
  private cancelIdle: Cancel | undefined

  constructor(options: UpdaterOptions) {
    this.options = options
    this.timing = { ...TIMING, ...options.timing }
    this.preferences = options.preferences
    this.policy = options.knownPolicy ?? { requirePlayer: false }
    this.failedInstall = options.failedInstall
    this.state = this.make({ status: 'idle' })
  }

  get current(): UpdateState {
    return this.state
  }

  get readyVersion(): string | null {
    return this.ready?.version ?? null
  }

  /**
   * Calling it while running does nothing. The driver must know its feed before the first check,
   * so configure comes first. restart calls this again when the installer didn't start, which also
   * begins the minimum uptime anew.
   */
  start(): void {
    if (!this.stopped) return
    const { clock } = this.options
    this.stopped = false
    this.startedAt = clock.monotonic()
    this.configure()
    this.publish()
    this.schedule(this.timing.firstCheckMs)
    this.cancelIdle = clock.every(this.timing.idleCheckMs, () => this.maybeRestartQuietly())
  }

  /**
   * A check or download under way isn't cancelled; wanted is false from now on, so its result is
   * ignored.
   */
  stop(): void {
    this.stopped = true
    this.cancelCheck?.()
    this.cancelIdle?.()
  }

  wake(): void {
    const since = this.options.clock.now() - this.lastCheckAt
    if (since >= this.timing.wakeCheckAfterMs) void this.check()
  }

  /**
   * Dropping the offer comes before configuring the new channel, so nothing from the old one stays
   * on show or gets installed on quit. If a check is still running, the call to check here returns
   * at once, and the running one asks again when it ends.
   */
  setPreferences(next: UpdatePreferences): void {
    const before = this.preferences
    this.preferences = next
    if (next.channel !== before.channel) {
      this.drop()
      this.configure()
      this.set({ status: 'idle' })
      void this.check()
    } else if (next.automatic && !before.automatic) void this.download()
  }

  async check(manual = false): Promise<void> {
    if (this.stopped || this.busy) return
    const { driver, clock, random, currentVersion } = this.options
    const { generation } = this
    this.checking = true
    this.cancelCheck?.()
    this.lastCheckAt = clock.now()
    // An automatic check leaves an offer on show instead of replacing it with the checking status;
    // a manual one shows that it is working.
    const offerShown = this.state.status === 'available' || this.state.status === 'ready'
    if (manual || !offerShown) this.set({ status: 'checking' })
    // allSettled turns a rejection into a value, so the checking flag is cleared in one place for
    // both outcomes. It must be cleared before check calls itself below, or that call would return
    // as busy.
    const [outcome] = await Promise.allSettled([driver.check()])
    this.checking = false
    // The channel changed meanwhile, and the new one hasn't been asked yet.
    if (!this.wanted(generation)) return this.check()
    // The next regular check is set 3.6 to 4.4 hours ahead, four hours give or take a tenth. If
    // take throws because the manifest doesn't verify, the catch replaces that timer with a
    // shorter retry.
    try {
      if (outcome.status === 'rejected') throw outcome.reason
      if (!outcome.value) throw new Error("updates can't be checked here")
      const { available, manifest } = outcome.value
      // An old release stays validly signed for good, so this isn't left to the client alone.
      const isOld = isPlainObject(manifest) && isNewer(currentVersion, manifest.version)
      // Before a download begins, which may ask for an earlier check.
      this.schedule(Math.round(this.timing.checkEveryMs * (0.9 + 0.2 * random())))
      if (available && !isOld) this.take(manifest, manual)
      else this.nothingOffered(manifest)
    } catch (failure) {
      this.checkFailed(describe(failure), manual)
    }
  }

  /**
   * Returns without doing anything when there is no offer, when one is already being fetched, or
   * when this version is ready. The flag downloading is set before the first await, so two calls
   * can't both get through.
   */
  async download(): Promise<void> {
    const { found, generation } = this
    if (!found || this.stopped || this.downloading || this.restarting) return
    if (found.version === this.readyVersion) return
    const { driver, log } = this.options
    const { version } = found
    const { size } = found.files[0]!
    this.downloading = true
    try {
      // Asks for twice the size of the first file. Without a room option the space is taken to be
      // enough.
      const fits = (await this.options.room?.(2 * size)) ?? true
      if (!this.wanted(generation)) return
      if (!fits) {
        log.warn('the update waits for disk space', { version, size })
        this.set({ ...offer(found, 'available'), error: noRoom(size) })
        // This replaces the regular timer with one of 5 minutes; the finally block clears
        // downloading, so that check isn't held up as busy.
        return this.schedule(this.timing.retryMs[0]!)
      }
      this.lastProgressAt = -Infinity
      const progress = { percent: 0, transferred: 0, total: size, bytesPerSecond: 0 }
      this.set({ ...offer(found, 'downloading'), progress })
      const [file] = await driver.download((report) => this.progress(generation, found, report))
      if (!this.wanted(generation)) return
      const refused = file ? await this.verifyFile(file, found) : 'nothing was downloaded'
      if (!this.wanted(generation)) return
      if (refused) throw new Error(refused)
      // Only now: a quit before this line must not run a file that nobody has checked.
      driver.setInstallOnQuit(true)
      this.ready = found
      log.info('the update is downloaded and verified', { version })
      this.set(offer(found, 'ready'))
      // Tries at once instead of waiting for the idle timer's next turn, up to 5 minutes away.
      this.maybeRestartQuietly()
    } catch (failure) {
      // A cancelled download may reject after a newer offer has taken its place; its failure must
      // not be counted or shown.
      if (!this.wanted(generation)) return
      driver.setInstallOnQuit(false)
      const error = describe(failure)
      const failed = this.failuresOf(version)
      const failures = ++failed.downloads
      const delay = this.retryDelay(failures)
      // With four retry delays, the first four mismatches wait 5, 15, 30 and 60 minutes, and from
      // the fifth the wait is 24 hours. Other failures stay at 60 minutes.
      const wait = failed.mismatches > this.timing.retryMs.length ? AFTER_MISMATCHES_MS : delay
      Object.assign(failed, { until: this.options.clock.now() + wait, error })
      log.warn('downloading the update failed', { version, error, failures })
      this.set({ ...offer(found, 'available'), error })
      // Even during a wait of 24 hours the feed is asked after four, so a newer version is
      // noticed; until keeps this one from being downloaded again by itself.
      this.schedule(Math.min(wait, this.timing.checkEveryMs))
    } finally {
      // After a drop the flag may already belong to a newer download, which this one must not mark
      // as finished.
      if (generation === this.generation) this.downloading = false
    }
  }

  /** Null when the file is one that the signed manifest names; else why it is refused. */
  async verifyFile(file: string, found = this.found): Promise<string | null> {
    if (!found) return 'no verified update to compare it with'
    const { hash = hashFile, log } = this.options
    try {
      const { sha512, size } = await hash(file)
      // Digest and size must both match the same entry; the file may be any of those the manifest
      // names.
      if (found.files.some((named) => named.sha512 === sha512 && named.size === size)) return null
      const { version } = found
      // Only a wrong file counts as a mismatch. One that can't be read adds to the failed
      // downloads alone and so never causes the long wait.
      this.failuresOf(version).mismatches++
      log.error("a downloaded update doesn't match its signed manifest", { version, size })
      return "The downloaded update doesn't match what Vantoro published."
    } catch (failure) {
      return `The downloaded update couldn't be read (${describe(failure)}).`
    }
  }

  /**
   * The updater stops itself first, so no check or idle timer interferes while beforeRestart runs.
   * If that step rejects, the install goes ahead all the same. After a successful install call
   * restarting stays true, which blocks a second one.
   */
  async restart(quietly: boolean): Promise<void> {
    const { ready, options } = this
    if (!ready || this.restarting || this.stopped) return
    const { version, notes } = ready
    this.restarting = true
    this.stop()
    options.log.info('restarting to install the update', { version, quietly })
    await options.beforeRestart({ quietly, version, ...(notes && { notes }) }).catch(() => {})
    try {
      await options.driver.install(true)
    } catch (failure) {
      const error = describe(failure)
      options.log.error("the update's installer didn't start", { version, error })
      this.restarting = false
      // From now on this version isn't installed quietly again, but restart(false) still works.
      // restarting had to be cleared before start, since checks do nothing while it is set.
      this.failedInstall = version
      this.set({ ...offer(ready, 'ready'), error })
      options.restartFailed?.()
      this.start()
    }
  }

  private get busy(): boolean {
    return this.checking || this.downloading || this.restarting
  }

  private wanted(generation: number): boolean {
    return generation === this.generation && !this.stopped
  }

  private configure(): void {
    const { driver, feedUrl } = this.options
    driver.configure({ url: feedUrl, channel: this.preferences.channel })
  }

  /**
   * Throws when the manifest doesn't verify, before anything of the current offer is touched, so
   * an update that is already found or ready survives a bad answer.
   */
  private take(manifest: unknown, manual: boolean): void {
    const { os, keys, log, currentVersion: current } = this.options
    const { version: claimed, releaseNotes } = isPlainObject(manifest) ? manifest : {}
    const verified = verifyManifest(manifest, os, keys)
    if (!verified.ok) {
      log.error("the update's manifest isn't Kestrin's: not downloading it", {
        problem: verified.problem,
        detail: verified.detail,
        ...(typeof claimed === 'string' && { version: claimed }),
      })
      throw new Error("The update couldn't be verified, so it wasn't downloaded.")
    }
    this.checkSucceeded()
    this.setPolicy(verified.policy)
    const { version, files, minimumVersion } = verified
    const notes = typeof releaseNotes === 'string' ? plainText(releaseNotes) : ''
    const required = isNewer(minimumVersion, current)
    // The file is already here and checked, so it is kept; only the notes and whether the update
    // is required are refreshed.
    if (this.ready?.version === version) {
      this.found = this.ready = { ...this.ready, required, ...(notes && { notes }) }
      return this.set(offer(this.ready, 'ready'))
    }
    // A different offer replaces the old one, including its running download and its install on
    // quit. The failure record survives, because failuresOf goes by version.
    this.drop()
    this.found = { version, files, required, ...(notes && { notes }) }
    if (required) log.warn('this version must be updated', { version, current })
    const { until, error } = this.failuresOf(version)
    // Without earlier failures until is 0 and nothing waits. A manual check passes over the wait.
    const waits = !manual && this.options.clock.now() < until
    this.set({ ...offer(this.found, 'available'), ...(waits && { error }) })
    // A required update is downloaded even when automatic updates are off, but it too respects the
    // wait after a failure.
    if ((required || this.preferences.automatic) && !waits) void this.download()
  }

  /**
   * One version is remembered at a time: asking about another starts its counts at zero and
   * forgets the previous ones.
   */
  private failuresOf(version: string): Updater['failed'] {
    if (this.failed.version !== version)
      this.failed = { version, downloads: 0, mismatches: 0, until: 0, error: '' }
    return this.failed
  }

  private nothingOffered(manifest: unknown): void {
    const { found } = this
    this.checkSucceeded()
    if (found)
      this.options.log.info('the update on offer was withdrawn', { version: found.version })
    this.drop()
    if (manifest) this.notePolicy(manifest)
    this.set({ status: 'idle' })
  }

  private checkSucceeded(): void {
    this.failures = 0
    this.checkedAt = this.options.clock.now()
  }

  /**
   * With an update ready, an automatic check's error goes only to the log, as the update can still
   * be installed; a manual check shows it beside the offer.
   */
  private checkFailed(error: string, manual: boolean): void {
    this.options.log.warn('checking for updates failed', { error, failures: ++this.failures })
    if (this.ready) this.set({ ...offer(this.ready, 'ready'), ...(manual && { error }) })
    else if (this.found) this.set({ ...offer(this.found, 'available'), error })
    else this.set({ status: 'error', error })
    this.schedule(this.retryDelay(this.failures))
  }

  /**
   * Unlike take, this only logs a manifest that doesn't verify: the check itself succeeded, and
   * the earlier policy stays.
   */
  private notePolicy(manifest: unknown): void {
    const { os, keys, log } = this.options
    const verified = verifyManifest(manifest, os, keys)
    if (verified.ok) return this.setPolicy(verified.policy)
    const { problem, detail } = verified
    log.warn("the feed's manifest doesn't check out: what it asks is left as it was", {
      problem,
      detail,
    })
  }

  private setPolicy(policy: UpdatePolicy): void {
    if (policy.requirePlayer === this.policy.requirePlayer) return
    this.policy = policy
    this.options.log.info('what the feed asks of this copy changed', { ...policy })
    this.options.onPolicy?.(policy)
  }

  /**
   * Raising the generation comes first, so whatever the cancelled download still reports is
   * already out of date. Clearing downloading here lets the next offer start without waiting for
   * the old promise to settle.
   */
  private drop(): void {
    const { driver } = this.options
    this.generation++
    if (this.downloading) driver.cancelDownload()
    this.downloading = false
    if (this.found) driver.setInstallOnQuit(false)
    this.found = this.ready = undefined
  }

  private progress(generation: number, found: OfferedUpdate, report: DownloadProgress): void {
    if (generation !== this.generation) return
    const now = this.options.clock.monotonic()
    if (now - this.lastProgressAt < PROGRESS_EVERY_MS && report.percent < 100) return
    this.lastProgressAt = now
    const percent = clamp(report.percent, 0, 100)
    this.set({ ...offer(found, 'downloading'), progress: { ...report, percent } })
  }

  /**
   * Runs every 5 minutes and after each verified download. It needs automatic updates, a version
   * whose install hasn't failed, 10 minutes since start and the consent of canRestartQuietly.
   */
  private maybeRestartQuietly(): void {
    const { ready, options } = this
    if (!ready || !this.preferences.automatic || ready.version === this.failedInstall) return
    if (options.clock.monotonic() - this.startedAt < this.timing.minUptimeMs) return
    if (options.canRestartQuietly()) void this.restart(true)
  }

  private make(fields: UpdateState): UpdateState {
    const { checkedAt } = this
    const { installed } = this.options
    return {
      ...fields,
      ...(checkedAt !== undefined && { checkedAt }),
      ...(installed && { installed }),
      ...(this.policy.requirePlayer && { requirePlayer: true }),
    }
  }

  private set(fields: UpdateState): void {
    this.state = this.make(fields)
    this.publish()
  }

  private publish(): void {
    if (isDeepStrictEqual(this.state, this.published)) return
    this.published = this.state
    this.options.onState(this.state)
  }

  /**
   * At most one check is pending: each call cancels the one before, so the latest delay counts
   * even when it is longer.
   */
  private schedule(ms: number): void {
    if (this.stopped) return
    this.cancelCheck?.()
    this.cancelCheck = this.options.clock.after(ms, () => {
      // A download that succeeds schedules nothing: without this, the checks would end here.
      if (this.busy) this.schedule(this.timing.retryMs[0]!)
      else void this.check()
    })
  }

  /**
   * Failures count from 1: the first gives 5 minutes and the fourth 60; the fifth is past the end
   * of the list and takes the last entry again.
   */
  private retryDelay(failures: number): number {
    const { retryMs } = this.timing
    return retryMs[failures - 1] ?? retryMs.at(-1)!
  }
}
