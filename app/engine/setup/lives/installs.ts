// The Lives of this computer, found by their preferences folders, and which of them to work with.
import { join } from 'node:path'
import { fileExists } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { listFolder } from '../disk.ts'
import { liveSupportRefusal } from '../live-refusals.ts'
import { compareLive, compareParts, parseLiveVersion } from '../live-version.ts'
import { runningLives } from './running-lives.ts'
import type { Processes, RunningLive } from './running-lives.ts'
import { userLibraryFor } from './user-library.ts'
import type { Places } from './user-library.ts'

export interface LiveInstall {
  version: string
  prefsDir: string
  /** Several installs may share one. */
  userLibrary: string
}

export interface InstallChoice {
  install: LiveInstall
  why: 'running' | 'newest'
}

type Home = Pick<Places, 'platform' | 'env' | 'homeDir'>

function prefsRoot({ platform, env, homeDir }: Home): string | undefined {
  if (platform === 'darwin') return join(homeDir, 'Library', 'Preferences', 'Ableton')
  if (platform !== 'win32') return undefined
  return join(env.APPDATA || join(homeDir, 'AppData', 'Roaming'), 'Ableton')
}

/** `folder`: as "Live 12.1.5". Undefined on a system that Live doesn't run on. */
export function prefsDirOf(folder: string, home: Home): string | undefined {
  const root = prefsRoot(home)
  return root && join(root, folder, home.platform === 'win32' ? 'Preferences' : '')
}

/** Newest first. */
export async function findLiveInstalls(places: Places): Promise<LiveInstall[]> {
  const root = prefsRoot(places)
  const installs: LiveInstall[] = []
  for (const folder of root === undefined ? [] : await listFolder(root)) {
    const version = /^Live (\d+(?:\.\d+)*)/.exec(folder)?.[1]
    const prefsDir = prefsDirOf(folder, places)
    if (!version || !prefsDir || !(await fileExists(prefsDir))) continue
    installs.push({ version, prefsDir, userLibrary: await userLibraryFor(prefsDir, places) })
  }
  return installs.toSorted((a, b) => compareLive(b.version, a.version) ?? 0)
}

export const supportedInstalls = <Install extends { version: string }>(
  installs: readonly Install[],
): Install[] => installs.filter(({ version }) => liveSupportRefusal(version) === null)

export const userLibrariesOf = (installs: readonly { userLibrary: string }[]): string[] => [
  ...new Set(installs.map(({ userLibrary }) => userLibrary)),
]

function sameMinor(a: string, b: string | undefined): boolean {
  const [one, other] = [a, b].map((text) => parseLiveVersion(text)?.parts.slice(0, 2))
  return one !== undefined && other !== undefined && compareParts(one, other) === 0
}

export function chooseInstall(
  installs: readonly LiveInstall[],
  running: readonly RunningLive[] = [],
): InstallChoice | undefined {
  const supported = supportedInstalls(installs)
  const pool = supported.length > 0 ? supported : installs
  const newestFirst = pool
    .filter(({ version }) => parseLiveVersion(version))
    .toSorted((a, b) => compareLive(b.version, a.version) ?? 0)
  const sameVersion = (a: string, b: string | undefined): boolean => compareLive(a, b) === 0
  for (const matches of [sameVersion, sameMinor]) {
    for (const live of running) {
      const install = newestFirst.find(({ version }) => matches(version, live.version))
      if (install) return { install, why: 'running' }
    }
  }
  const install = newestFirst[0] ?? pool[0]
  return install && { install, why: 'newest' }
}

/** The install of the Live that runs, else the newest. */
export async function liveInstall(
  welcome: Welcome | null | undefined,
  computer: Places & Processes,
): Promise<InstallChoice | undefined> {
  return chooseInstall(await findLiveInstalls(computer), await runningLives({ welcome }, computer))
}

export function describeInstall(
  { install, why }: InstallChoice,
  installs: readonly LiveInstall[],
): string {
  const others = new Set(installs.map(({ version }) => version))
  others.delete(install.version)
  const library = `(User Library: ${install.userLibrary})`
  if (others.size === 0) return `Ableton Live ${install.version} ${library}`
  const which = why === 'running' ? 'the one that runs' : 'the newest'
  return (
    `Ableton Live ${install.version}, ${which} ${library}; ` +
    `also installed: Live ${[...others].join(', ')}`
  )
}
