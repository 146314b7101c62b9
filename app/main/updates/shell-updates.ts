// Ties the `Updater` into the shell: its set-up, the install at open, and the rules for room on the disk
// and for a quiet restart.
import { statfs } from 'node:fs/promises'
import type { Cancel } from '@vantoro/core'
import type { Computer } from '../../engine/live/index.ts'
import type { UpdateState } from '../../engine/service/index.ts'
import type { Desktop, SelfUpdates, UpdateHost, UpdateOpening } from '../shell/index.ts'
import {
  AT_OPEN_WAIT_MS,
  NOT_SELF_UPDATING,
  afterRestart,
  atOpen,
  atOpenStep,
  clearPending,
  offersNothing,
  readPending,
  readPolicy,
  takeMarker,
  writeMarker,
  writePending,
  writePolicy,
} from './across-restarts.ts'
import type { AfterRestart } from './across-restarts.ts'
import { claimsRequired } from './manifest.ts'
import { savedUpdatePreferences, updateSetup } from './update-setup.ts'
import type { UpdatePreferences } from './updater-options.ts'
import { Updater } from './updater.ts'

const DISK_FLOOR = 268_435_456
const IDLE_FOR_RESTART_S = 900

type Machine = Pick<Computer, 'clock' | 'random' | 'diskSpace'>

export class ShellUpdates implements SelfUpdates {
  private readonly host: UpdateHost
  private readonly desktop: Desktop
  private readonly computer: Machine
  private readonly dir: string
  private readonly version: string
  private after: AfterRestart = { hidden: false }
  private updater: Updater | undefined
  private last: UpdateState | undefined
  /** The version of an install at open, for which the engine waits. */
  private installing: string | null = null
  private cancelWait: Cancel | undefined

  constructor(host: UpdateHost, desktop: Desktop, computer: Machine) {
    this.host = host
    this.desktop = desktop
    this.computer = computer
    this.dir = desktop.app.folder('userData')
    this.version = desktop.app.version
  }

  opening(byLink: boolean): UpdateOpening {
    this.after = afterRestart(takeMarker(this.dir), this.version, this.computer.clock.now())
    this.installing = this.installAtOpen(this.after, byLink)
    return { hidden: this.after.hidden, installing: this.installing }
  }

  startUpdates(): void {
    const { host, desktop, dir, version } = this
    const { run, log } = host
    const { clock, random } = this.computer
    const { installed, failedInstall } = this.after
    const setup = updateSetup({ ...run, resourcesPath: desktop.app.resourcesDir })
    if (!setup.ok) {
      const { detail } = setup
      this.setUpdateState({ status: 'unsupported', detail, ...(installed && { installed }) })
      return this.openWithoutInstalling(NOT_SELF_UPDATING)
    }
    if (failedInstall) {
      log.warn("the update didn't install", { version: failedInstall, running: version })
    }
    const driver = desktop.updateDriver({
      log,
      verifyFile: async (file) =>
        this.updater ? this.updater.verifyFile(file) : 'not ready to verify',
      required: (manifest) => claimsRequired(manifest, version),
    })
    const updater = new Updater({
      ...setup,
      ...this.after,
      driver,
      currentVersion: version,
      preferences: savedUpdatePreferences(run.dataDir),
      log,
      clock,
      random,
      onState: (update) => this.onState(update),
      canRestartQuietly: () => this.canRestartQuietly(),
      beforeRestart: async ({ quietly, version: to, notes }) => {
        this.mark(to, quietly, notes)
        host.quitting = true
        await host.engine.stopCore()
      },
      restartFailed: () => {
        host.quitting = false
        host.engine.startCore()
      },
      room: (bytes) => this.updateRoom(bytes),
      knownPolicy: readPolicy(dir),
      onPolicy: (policy) => writePolicy(dir, policy),
      timing: this.installing ? { firstCheckMs: 0 } : {},
    })
    this.updater = updater
    updater.start()
    desktop.app.events.on('resume', () => updater.wake())
    desktop.app.events.on('before-quit', () => this.stop())
    if (!this.installing) return
    this.cancelWait = clock.after(AT_OPEN_WAIT_MS, () =>
      this.openWithoutInstalling('it took too long'),
    )
  }

  stop(): void {
    this.endInstallAtOpen()
    this.updater?.stop()
  }

  setPreferences(preferences: UpdatePreferences): void {
    this.updater?.setPreferences(preferences)
  }

  check(manual: boolean): void {
    void this.updater?.check(manual)
  }

  download(): void {
    void this.updater?.download()
  }

  restart(quietly: boolean): void {
    void this.updater?.restart(quietly)
  }

  restartToUpdate(): void {
    const { engine, notifications } = this.host
    if (!engine.running) return this.restart(false)
    void engine.callCore('update.install').then((answer) => {
      if (answer.ok || !engine.running) return this.restart(false)
      const body = answer.message || 'Try again in a moment.'
      notifications.notify({ title: "Vantoro can't restart yet", body })
    })
  }

  beforeQuit(): void {
    const ready = this.updater?.readyVersion
    if (ready) this.mark(ready, false)
  }

  private mark(to: string, quiet: boolean, notes?: string): void {
    const at = this.computer.clock.now()
    writeMarker(this.dir, { from: this.version, to, ...(notes && { notes }), quiet, at })
  }

  private installAtOpen(after: AfterRestart, byLink: boolean): string | null {
    const { dir, version } = this
    const { install, forget } = atOpen({ after, pending: readPending(dir), version, byLink })
    if (forget) clearPending(dir)
    return install
  }

  private onState(update: UpdateState): void {
    const { dir, host } = this
    const { status, version } = update
    this.setUpdateState(update)
    if (status === 'ready' && version) {
      if (readPending(dir) !== version) writePending(dir, version, this.computer.clock.now())
    } else if (offersNothing(update)) clearPending(dir)

    if (!this.installing) return
    // A restart would lose the link.
    if (host.linkWaits) return this.openWithoutInstalling('a link was opened')
    const step = atOpenStep(update, savedUpdatePreferences(host.run.dataDir).automatic)
    if (step === 'wait') return
    if (step !== 'install') return this.openWithoutInstalling(step.open)
    host.log.info('installing the update as Vantoro opens', { version })
    this.endInstallAtOpen()
    this.restart(false)
  }

  private openWithoutInstalling(why: string): void {
    if (!this.installing) return
    this.host.log.info('opening without installing the update', { version: this.installing, why })
    this.endInstallAtOpen()
    this.host.engine.startCore()
  }

  private endInstallAtOpen(): void {
    this.installing = null
    this.cancelWait?.()
  }

  private setUpdateState(update: UpdateState): void {
    const before = this.last
    this.last = update
    this.host.setUpdateState(update)
    if (update.status !== 'ready' || !update.required) return
    if (before?.status === 'ready' && before.version === update.version) return
    this.host.notifications.notify({
      title: 'Update Vantoro',
      body: `${update.version ?? 'An update'} fixes a problem in this version. Restart Vantoro to install it.`,
    })
  }

  private async updateRoom(bytes: number): Promise<boolean> {
    const folder = this.host.run.env.LOCALAPPDATA || this.dir
    try {
      const free = await (this.computer.diskSpace?.(folder).then((disk) => disk.free) ??
        statfs(folder).then(({ bavail, bsize }) => bavail * bsize))
      return free - bytes >= DISK_FLOOR
    } catch {
      return true
    }
  }

  private canRestartQuietly(): boolean {
    const { quitting, engine, window } = this.host
    if (quitting || engine.state?.session || engine.state?.pending || window.onScreen) return false
    return this.desktop.system.idleSeconds() >= IDLE_FOR_RESTART_S
  }
}
