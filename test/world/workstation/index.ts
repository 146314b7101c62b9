export { preferencesWith, slotsOf } from './installed-live.ts'
export type { InstallOptions, Slot } from './installed-live.ts'
export { SHELL_FOLDERS, regExe } from './registry.ts'
export { SYSTEMS, workstation } from './workstation.ts'
