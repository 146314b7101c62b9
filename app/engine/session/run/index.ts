// One session from start to stop.
export type { JoinCopyEvent, JoinCopyOptions } from './join-from-copy.ts'
export type { LivePrefs, SessionEvents, SessionOptions } from './options.ts'
export type { OfflineInfo } from './relay-watch.ts'
export { Session } from './session.ts'
export type { AutomationReport, SessionAutomationOptions } from './session-automation.ts'
