// Live's Set and preset files.
export * from './automation/index.ts'
export { backupRoot, backupSet, prune, setBackupDir } from './backups.ts'
export * from './compare/index.ts'
export { LiveProgramUnknownError, openInLive, reopenCommand } from './open-in-live.ts'
export * from './presets/index.ts'
export * from './resync/index.ts'
