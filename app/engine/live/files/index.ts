// State files, the reachability of the shared files' folder, and the system's commands.
export { FolderMemo, folderReachableSync } from './folder-memo.ts'
export * from './run-command.ts'
export * from './share-copy.ts'
export * from './state-file.ts'
export * from './log-file.ts'
export * from './disk.ts'
export * from './sha256.ts'
export { IndexFile } from './index-file.ts'
