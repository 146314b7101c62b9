// The program as the platform runs it: its folders, its single-instance lock and its end.
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Emitter } from '@vantoro/core'
import type { Application, ApplicationEvents, FolderName } from '../../app/main/shell/index.ts'
import type { LoopbackSite } from './loopback-site.ts'

/** Where the copy that holds the lock takes the arguments of a second start. */
export const SECOND_START = '.second-start'

export interface ApplicationOptions {
  homeDir: string
  argv?: string[]
  /** Makes it an installed copy. */
  resourcesDir?: string
  version?: string
}

export class StandInApplication implements Application {
  readonly events = new Emitter<ApplicationEvents>()
  readonly argv: string[]
  readonly execPath = process.execPath
  readonly version: string
  readonly resourcesDir: string | null
  /** What the system was told about the app. */
  readonly registered: Record<string, unknown> = {}
  inApplicationsFolder = true
  /** The exit status, once the program has ended. */
  status: number | undefined
  private readonly folders: Record<FolderName, string>
  private readonly site: LoopbackSite
  private readonly onEnd: () => void
  private lockFile: string | undefined

  constructor(options: ApplicationOptions, site: LoopbackSite, onEnd: () => void) {
    const inHome = (...steps: string[]): string => join(options.homeDir, ...steps)
    this.argv = [this.execPath, ...(options.argv ?? ['.'])]
    this.resourcesDir = options.resourcesDir ?? null
    this.version = options.version ?? '1.0.0'
    this.site = site
    this.onEnd = onEnd
    this.folders = {
      appData: inHome('.config'),
      userData: inHome('.config', 'vantoro'),
      downloads: inHome('Downloads'),
      desktop: inHome('Desktop'),
      temp: inHome('tmp'),
    }
  }

  folder = (name: FolderName): string => this.folders[name]
  setUserDataFolder = (path: string): void => void (this.folders.userData = path)
  whenReady = async (): Promise<void> => {}
  setUserModelId = (id: string): void => void (this.registered.userModelId = id)
  setMenu = (roles: readonly string[]): void => void (this.registered.menu = roles)
  comeToFront = (): void => void (this.registered.inFront = true)
  isInApplicationsFolder = (): boolean => this.inApplicationsFolder
  moveToApplicationsFolder = (): boolean => (this.inApplicationsFolder = true)

  registerUrlScheme(scheme: string, command?: object): boolean {
    this.registered.urlScheme = { scheme, ...command }
    return true
  }

  /** The lock is a file with the holder's address. A holder that doesn't answer has crashed. */
  async requestSingleInstanceLock(): Promise<boolean> {
    const file = join(this.folders.userData, 'single-instance')
    if (existsSync(file)) {
      const request = { method: 'POST', body: JSON.stringify(this.argv) }
      const answer = await fetch(readFileSync(file, 'utf8'), request).catch(() => null)
      if (answer?.status === 204) return false
    }
    mkdirSync(this.folders.userData, { recursive: true })
    writeFileSync(file, this.site.url + SECOND_START, { mode: 0o600 })
    this.lockFile = file
    return true
  }

  quit(): void {
    let held = false
    this.events.emit('before-quit', () => (held = true))
    if (!held) this.exit(0)
  }

  exit(status: number): void {
    if (this.status !== undefined) return
    this.status = status
    if (this.lockFile) rmSync(this.lockFile, { force: true })
    this.onEnd()
  }
}
