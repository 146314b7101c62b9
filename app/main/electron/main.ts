// The program that Electron starts.
import { thisComputer } from '../../engine/live/index.ts'
import { launch } from '../shell/index.ts'
import { ShellUpdates } from '../updates/index.ts'
import { electronDesktop } from './electron-desktop.ts'

const desktop = electronDesktop()
const computer = thisComputer()

// Not awaited: Electron becomes ready only after this module has run to its end.
void launch({
  desktop,
  computer,
  terminal: console,
  updates: (host) => new ShellUpdates(host, desktop, computer),
})
