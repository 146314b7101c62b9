// Adds plug-ins to the list of those that Live loads.
export { LivePlugins } from './live-plugins.ts'
export { liveScannerPath } from './places.ts'
