// How this run is set up: its profile, flavour, folders and title, and the engine's environment.
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { configDir, releaseBuild } from '../../engine/live/index.ts'
import type { Computer, Environment } from '../../engine/live/index.ts'
import { appFiles } from './app-files.ts'
import type { AppFiles } from './app-files.ts'
import type { Application } from './desktop.ts'
import { parseProfile, profileEnv, profileName } from './run-profile.ts'

export const PRODUCT = 'Vantoro'
const FL_FLAVOR = 'fl-test'

declare const __KESTRIN_FLAVOR__: unknown

export interface Run {
  readonly platform: NodeJS.Platform
  /** With the variables of the profile and the flavour. */
  readonly env: Environment
  readonly packaged: boolean
  readonly isFl: boolean
  readonly lends: boolean
  readonly title: string
  readonly dataDir: string
  readonly files: AppFiles
  /** The development server that serves the window's pages. */
  readonly devUrl: string | null
}

type Host = Pick<Computer, 'env' | 'homeDir' | 'platform'>

/** Throws, with a message for the person, when the run profile can't be used. */
export function setUpRun(app: Application, host: Host, otherFiles: Partial<AppFiles> = {}): Run {
  const packaged = app.resourcesDir !== null
  const files = { ...appFiles(app.resourcesDir), ...otherFiles }
  const env = { ...host.env, ...profileVariables(app, host, files.profiles) }
  const flavor = typeof __KESTRIN_FLAVOR__ === 'string' ? __KESTRIN_FLAVOR__ : env.KESTRIN_FLAVOR
  const isFl = flavor === FL_FLAVOR
  if (isFl) {
    env.KESTRIN_FLAVOR = FL_FLAVOR
    env.KESTRIN_HOME ||= join(host.homeDir, '.kestrin-fltest')
  }
  const profileTitle = env.KESTRIN_PROFILE ? `${PRODUCT} (${env.KESTRIN_PROFILE})` : PRODUCT
  return {
    platform: host.platform,
    env,
    packaged,
    isFl,
    lends: !releaseBuild() && env.KESTRIN_LEND === '1',
    title: isFl ? 'Vantoro FL Test' : profileTitle,
    dataDir: configDir(env, host.homeDir),
    files,
    devUrl: (!packaged && env.KESTRIN_DEV_URL) || null,
  }
}

function profileVariables(app: Application, host: Host, folder: string): Environment {
  const name = profileName(app.argv)
  if (name === null) return {}
  try {
    if (app.resourcesDir !== null) {
      throw new Error(
        'profiles are for runs from the repository (npm run app -- --profile=staging)',
      )
    }
    return profileEnv(parseProfile(readFileSync(join(folder, `${name}.json`), 'utf8'), name), host)
  } catch (error) {
    throw new Error(`The "${name}" profile can't be used: ${messageOf(error)}`, { cause: error })
  }
}

/** The user-data folder's name in the application-data folder; null keeps the platform's default. */
export function userDataName({ isFl, devUrl, packaged }: Run): string | null {
  if (isFl) return devUrl ? 'Vantoro FL Test (dev)' : 'Vantoro FL Test'
  if (devUrl) return 'Kestrin (dev)'
  return packaged ? 'Kestrin' : null
}

export const appIcon = (run: Run): string => join(run.files.icons, 'icon-256.png')

export function coreEnv(run: Run): Environment {
  // With this variable a child process would start as bare Node, without its message port.
  const { ELECTRON_RUN_AS_NODE: _, ...inherited } = run.env
  const { remoteScript, flScript } = run.files
  return {
    ...inherited,
    KESTRIN_SCRIPT_DIR: remoteScript,
    ...(run.isFl && { KESTRIN_FL_SCRIPT_DIR: flScript }),
    ...(run.packaged
      ? packagedVariables(run)
      : { KESTRIN_HEADLESS: join(dirname(remoteScript), 'headless.py') }),
  }
}

function packagedVariables({ platform, files }: Run): Environment {
  const windows = platform === 'win32'
  const native = (name: string): string => join(files.native, name)
  const render = native(windows ? 'kestrin-render.exe' : 'kestrin-render')
  return {
    KESTRIN_KEEP_SCRIPT_UPDATED: '1',
    KESTRIN_TAKES_EXE: native('kestrin-takes.exe'),
    ...((windows || existsSync(render)) && { KESTRIN_RENDER_EXE: render }),
    KESTRIN_PLAYER_VST3: native(windows ? 'Vantoro Player.vst3' : 'Kestrin Player.vst3'),
    ...(windows && { KESTRIN_PLAYER_SETUP: native('vantoro-player-setup.exe') }),
  }
}
