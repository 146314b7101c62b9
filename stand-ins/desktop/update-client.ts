// The auto-update client of an installed copy. It really downloads from a feed, whose manifests are
// JSON, and really runs the installer, a Node script. It checks nothing itself: that is the app's job.
import { spawnSync } from 'node:child_process'
import { createWriteStream, mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type {
  DownloadProgress,
  UpdateDriver,
  UpdateDriverHooks,
} from '../../app/main/shell/index.ts'
import type { StandInApplication } from './application.ts'

/**
 * Looks for another version on a feed, downloads its installer and runs it after the app has
 * ended. The calls build on each other: `configure` sets the feed, `check` keeps the manifest that
 * `download` reads, and `download` keeps the path that `ended` runs. `install` only notes the
 * arguments and quits the app. Through the hooks the app decides whether an update is required and
 * whether a downloaded file is accepted.
 */
interface Manifest {
  version: string
  files: { url: string; size: number }[]
  /** 0 keeps this copy out of the rollout. */
  stagingPercentage?: number
}

export class StandInUpdateClient implements UpdateDriver {
  /** Why the next installer won't start. */
  installFailure: string | undefined
  /** Awaited when a download has ended, before the app hears of it. */
  afterDownload: (() => void | Promise<void>) | undefined
  private readonly app: StandInApplication
  private readonly hooks: UpdateDriverHooks
  private readonly windows: boolean
  private feed = { url: '', channel: '' }
  private manifest: Manifest | undefined
  private abort: AbortController | undefined
  private installer: string | undefined
  private installOnQuit = false
  private installArguments: string[] | undefined

  constructor(app: StandInApplication, hooks: UpdateDriverHooks, windows: boolean) {
    this.app = app
    this.hooks = hooks
    this.windows = windows
  }

  configure({ url, channel }: { url: string; channel: string }): void {
    // Any channel other than `beta` is read as `latest`.
    this.feed = { url, channel: channel === 'beta' ? 'beta' : 'latest' }
  }

  /** Offers any other version, also an older one. */
  async check(): Promise<{ available: boolean; manifest: unknown }> {
    // Asks for `latest.yml` on Windows and `latest-mac.yml` elsewhere.
    const response = await this.get(`${this.feed.channel}${this.windows ? '' : '-mac'}.yml`)
    const manifest = (await response.json()) as Manifest
    this.manifest = manifest
    // A required update ignores the rollout. Otherwise only a percentage of exactly 0 keeps this
    // copy out; 10 or a missing value lets it in.
    const inRollout = this.hooks.required(manifest) || manifest.stagingPercentage !== 0
    return { available: inRollout && manifest.version !== this.app.version, manifest }
  }

  async download(onProgress: (report: DownloadProgress) => void): Promise<string[]> {
    // Needs a `check` that has got a manifest, and takes only the first of its files.
    const { url, size: total } = this.manifest!.files[0]!
    const folder = join(this.app.folder('temp'), 'updates')
    const file = join(folder, basename(url))
    // Each download has its own controller, since one that was aborted would stop the next
    // download at once.
    const { signal } = (this.abort = new AbortController())
    const { body } = await this.get(url, signal)
    mkdirSync(folder, { recursive: true })
    // Counts the bytes on their way to the file: 50 of 200 report 25 percent. A failed or aborted
    // transfer rejects here, so nothing below runs for it.
    await pipeline(async function* () {
      let transferred = 0
      for await (const piece of body!) {
        transferred += piece.length
        onProgress({ percent: (100 * transferred) / total, transferred, total, bytesPerSecond: 0 })
        yield piece
      }
    }, createWriteStream(file))
    // The hook's text is the reason for refusing the file. It throws before `installer` is set.
    const refused = this.windows && (await this.hooks.verifyFile(file))
    if (refused) throw Object.assign(new Error(refused), { code: 'ERR_UPDATER_INVALID_SIGNATURE' })
    this.installer = file
    await this.afterDownload?.()
    return [file]
  }

  cancelDownload = (): void => this.abort?.abort()
  setInstallOnQuit = (on: boolean): void => void (this.installOnQuit = on)

  async install(relaunch: boolean): Promise<void> {
    if (this.installFailure) throw new Error(this.installFailure)
    // An empty list is still a request to install; only undefined means that there was none.
    this.installArguments = relaunch ? ['--relaunch'] : []
    this.app.quit()
  }

  /** The program has ended. */
  ended(): void {
    this.cancelDownload()
    const { installer, installOnQuit, app } = this
    // A requested install runs whatever the exit status was. An install on quit runs only after
    // status 0, so not after a failure.
    const args = this.installArguments ?? (installOnQuit && app.status === 0 ? [] : undefined)
    if (installer && args) spawnSync(process.execPath, [installer, app.resourcesDir!, ...args])
  }

  private async get(name: string, signal: AbortSignal | null = null): Promise<Response> {
    const response = await fetch(`${this.feed.url}/${name}`, { signal }).catch((error: Error) => {
      // `fetch` wraps a network failure in a general error; its cause has the code, such as
      // ECONNREFUSED.
      throw error.cause ?? error
    })
    if (!response.ok) throw new Error(`HttpError: ${response.status}`)
    return response
  }
}
