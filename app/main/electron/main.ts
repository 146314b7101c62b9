// The program that Electron starts.
import { thisComputer } from '../../engine/live/index.ts'
import { launch } from '../shell/index.ts'
import { electronDesktop } from './electron-desktop.ts'

// Not awaited: Electron becomes ready only after this module has run to its end.
void launch({ desktop: electronDesktop(), computer: thisComputer(), terminal: console })
