// The `UpdateDriver` over electron-updater. It only translates: the rules are in ../updates.
import { app, autoUpdater as squirrel } from 'electron'
import electronUpdater from 'electron-updater'
import type { CancellationToken } from 'electron-updater'
import type { DownloadProgress, UpdateDriver, UpdateDriverHooks } from '../shell/index.ts'

export function updateDriver({ log, verifyFile, required }: UpdateDriverHooks): UpdateDriver {
  const client = electronUpdater.autoUpdater
  const windows = client instanceof electronUpdater.NsisUpdater ? client : undefined
  let installOnQuit = false
  let installing = false
  let download: CancellationToken | undefined

  client.autoDownload = false
  client.autoInstallOnAppQuit = false
  client.disableWebInstaller = true
  client.on('error', () => {})
  const warn = (text: unknown): void => log.warn(`updater: ${String(text)}`)
  client.logger = { info: (text) => log.debug(`updater: ${String(text)}`), warn, error: warn }
  const withinRollout = client.isUserWithinRollout
  client.isUserWithinRollout = (manifest) => required(manifest) || withinRollout(manifest)

  // The client reads its own switch for install on quit when a download ends, which is before the file
  // is verified. So the switch is off then, and the driver does later what the client would have done.
  if (windows) {
    // The check starts powershell.exe by its name, which the shell would first look for in the current folder.
    process.env.NoDefaultCurrentDirectoryInExePath = '1'
    const checkPublisher = windows.verifyUpdateCodeSignature
    windows.verifyUpdateCodeSignature = async (publishers, file) =>
      (await verifyFile(file)) ?? checkPublisher(publishers, file)
    app.on('quit', (_event, status) => {
      if (installOnQuit && !installing && status === 0) windows.install(true, false)
    })
  } else {
    // With the switch off, `quitAndInstall` hands the file over again instead of waiting for good.
    squirrel.on('error', () => (client.autoInstallOnAppQuit = false))
  }

  return {
    configure({ url, channel }) {
      client.setFeedURL({ provider: 'generic', url })
      client.channel = channel === 'beta' ? 'beta' : 'latest'
      // After the channel, whose setter allows older versions.
      client.allowDowngrade = false
    },
    async check() {
      const result = await client.checkForUpdates()
      return result && { available: result.isUpdateAvailable, manifest: result.updateInfo }
    },
    async download(onProgress) {
      const token = new electronUpdater.CancellationToken()
      const report = ({ percent, transferred, total, bytesPerSecond }: DownloadProgress): void =>
        onProgress({ percent, transferred, total, bytesPerSecond })
      download = token
      client.on('download-progress', report)
      try {
        return await client.downloadUpdate(token)
      } finally {
        client.off('download-progress', report)
        if (download === token) download = undefined
        token.dispose()
      }
    },
    cancelDownload: () => download?.cancel(),
    setInstallOnQuit(on) {
      installOnQuit = on
      if (windows) return
      client.autoInstallOnAppQuit = on
      // macOS installs at the next quit what it is handed here, and gives nothing back.
      if (on) squirrel.checkForUpdates()
    },
    install: (relaunch) =>
      new Promise((_resolve, reject) => {
        installing = true
        client.once('error', (error) => {
          installing = false
          reject(error)
        })
        client.autoRunAppAfterInstall = relaunch
        client.quitAndInstall(true, relaunch)
      }),
  }
}
