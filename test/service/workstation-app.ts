// A service on a Windows or macOS computer with Live 12.1.5 installed. Neither runs yet.
import type { TestContext } from 'node:test'
import type { ServiceOptions } from '../../app/engine/service/index.ts'
import { installRemoteScript } from '../../app/engine/setup/index.ts'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { workstation } from '../world/index.ts'
import type { InstallOptions, SimComputerOptions } from '../world/index.ts'
import { App } from './apps.ts'

type System = Parameters<typeof workstation>[1]

export interface WorkstationAppOptions extends InstallOptions, SimComputerOptions {
  service?: ServiceOptions
}

export async function workstationApp(
  test: TestContext,
  system: System,
  options: WorkstationAppOptions = {},
) {
  const made = await workstation(test, system, options)
  const app = new App(made.computer, options.service)
  made.sim.defer(() => app.service.stop())
  return { ...made, app, live: made.station.install('12.1.5', options) }
}

/** As after the guide: the script is in Live's User Library and in a slot. */
export async function setUpApp(
  test: TestContext,
  system: System,
  options: WorkstationAppOptions = {},
) {
  const libraryIn = temporaryFolder(test)
  const made = await workstationApp(test, system, { slots: ['Vantoro'], libraryIn, ...options })
  await installRemoteScript(made.live.remoteScripts, made.computer)
  return made
}

export const connected = (app: App): Promise<void> =>
  app.until(({ live }) => live.status === 'connected')
