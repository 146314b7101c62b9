export { InstalledLive, preferencesWith, slotsOf } from './installed-live.ts'
export type { InstallOptions, Slot } from './installed-live.ts'
export { SYSTEMS, Workstation, workstation } from './workstation.ts'
