// Adds plug-ins to the list of those that Live loads.
export { LivePlugins } from './live-plugins.ts'
export type { AddPluginResult, LivePluginsOptions } from './live-plugins.ts'
export { liveDbPath, liveScannerPath } from './places.ts'
