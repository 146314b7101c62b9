// The program that Electron starts.
import { startApp } from '../start.ts'
import { electronDesktop } from './electron-desktop.ts'

// Not awaited: Electron becomes ready only after this module has run to its end.
void startApp(electronDesktop())
