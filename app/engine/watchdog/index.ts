// Devices and clips whose contents drifted apart between the peers' Lives: found, decided and healed.
export { normalizeInSlices } from './normalize/index.ts'
export { presetOnly } from './preset-only.ts'
export type { WatchdogHooks, WatchdogOptions, WatchReport } from './options.ts'
export { UNSEEN, isUnseen } from './return-care.ts'
export { watchLine } from './watch-line.ts'
export { Watchdog } from './watchdog.ts'
