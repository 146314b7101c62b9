// The configuration from which electron-builder makes a build's installers for Windows and macOS.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { APPLICATION_ID } from '../app/engine/access/index.ts'
import type { ReleaseBuild } from '../app/engine/live/index.ts'
import { ROOT } from './build-pages.ts'

export interface InstallerOptions {
  /** The build's folder, and the folders in it that go beside the app. */
  folder: string
  resources: string[]
  fl: boolean
  release: ReleaseBuild | undefined
}

export const productOf = (fl: boolean) =>
  fl
    ? { name: 'vantoro-fl-test', productName: 'Vantoro FL Test' }
    : { name: 'vantoro', productName: 'Vantoro' }

export function installerConfig({ folder, resources, fl, release }: InstallerOptions): object {
  const own = (file: string): string => join(ROOT, 'installers', file)
  const electron = readFileSync(join(ROOT, 'node_modules/electron/package.json'), 'utf8')
  // The FL flavour installs beside the app, and leaves it its links, its updates and its place in Live.
  return {
    appId: fl ? `${APPLICATION_ID}.fl-test` : APPLICATION_ID,
    productName: productOf(fl).productName,
    electronVersion: (JSON.parse(electron) as { version: string }).version,
    directories: { app: join(folder, 'app'), output: join(folder, 'installers') },
    files: ['**', '!node_modules'],
    extraResources: resources.map((name) => ({ from: join(folder, name), to: name })),
    // The engine and its worker thread are started by their paths.
    asar: false,
    npmRebuild: false,
    icon: own('icon.png'),
    // A manifest's file names hold no spaces.
    artifactName: '${name}-${version}-${os}-${arch}.${ext}',
    // Into the manifest, from which the app shows them.
    releaseInfo: { releaseNotesFile: own('release-notes.txt') },
    forceCodeSigning: release !== undefined,
    protocols: fl ? [] : [{ name: 'Vantoro session link', schemes: ['kestrin'] }],
    // With a feed it writes app-update.yml, without which a copy doesn't update itself.
    publish: release && !fl ? { provider: 'generic', url: release.updateUrl } : null,
    win: { target: [{ target: 'nsis', arch: ['x64'] }] },
    // For this user only: updates install silently, where nobody could grant a permission.
    nsis: { oneClick: true, perMachine: false, ...(!fl && { include: own('uninstall.nsh') }) },
    mac: {
      // People download the dmg, the updater the zip.
      target: ['dmg', 'zip'].map((target) => ({ target, arch: ['universal'] })),
      category: 'public.app-category.music',
      hardenedRuntime: true,
      entitlements: own('entitlements.plist'),
      entitlementsInherit: own('entitlements.plist'),
      extendInfo: {
        NSAppleEventsUsageDescription: 'Vantoro asks Live to quit when it has to restart it.',
        NSLocalNetworkUsageDescription: 'Vantoro hosts and joins sessions on your network.',
      },
    },
  }
}
