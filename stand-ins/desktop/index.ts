// The public entry of the stand-in for the desktop platform.
export { StandInDesktop } from './desktop.ts'
export type { DesktopOptions } from './desktop.ts'
export { LoopbackSite, fileResponse } from './loopback-site.ts'
export { DESKTOP_PROGRAM } from './desktop.ts'
export type { DesktopReport } from './main.ts'
export { decode, encode } from './wire.ts'
export type { ToPage } from './wire.ts'
