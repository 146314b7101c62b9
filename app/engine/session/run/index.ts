// One session from start to stop.
export type { JoinCopyEvent, JoinCopyOptions } from './join-from-copy.ts'
export type { SessionOptions } from './options.ts'
export { Session } from './session.ts'
export type { AutomationReport } from './session-automation.ts'
