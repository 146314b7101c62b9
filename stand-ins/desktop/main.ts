// Runs a built app as an installed copy, on the stand-in desktop in place of Electron. It is forked with
// the build's folder, reports to its parent whenever an engine is ready, and quits when the parent goes.
import { homedir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type * as Start from '../../app/main/start.ts'
import { StandInDesktop } from './desktop.ts'

export interface DesktopReport {
  /** Where the window's page and its channels are. */
  url: string
  enginePid: number
}

const resourcesDir = process.argv[2]!
const built = pathToFileURL(join(resourcesDir, 'app', 'start.mjs')).href
const { startApp } = (await import(built)) as typeof Start

const desktop = await StandInDesktop.start({ homeDir: homedir(), resourcesDir })
const shell = await startApp(desktop)
shell?.engine.on('ready', (ready) => {
  if (!ready || !process.connected) return
  const report: DesktopReport = { url: desktop.url, enginePid: desktop.processes.at(-1)!.pid! }
  process.send?.(report)
})
process.on('disconnect', () => desktop.app.quit())
await desktop.ended
process.exit(desktop.app.status)
