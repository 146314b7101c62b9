// Starts the app on this computer, on the desktop platform that it is given.
import { thisComputer } from '../engine/live/index.ts'
import { launch } from './shell/index.ts'
import type { Desktop, Shell } from './shell/index.ts'
import { ShellUpdates } from './updates/index.ts'

export function startApp(desktop: Desktop): Promise<Shell | null> {
  const computer = thisComputer()
  return launch({
    desktop,
    computer,
    terminal: console,
    updates: (host) => new ShellUpdates(host, desktop, computer),
  })
}
