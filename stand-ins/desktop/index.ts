// The public entry of the stand-in for the desktop platform.
export { StandInDesktop } from './desktop.ts'
export type { DesktopOptions } from './desktop.ts'
export { LoopbackSite, fileResponse } from './loopback-site.ts'
export type { StandInWindow } from './window.ts'
