// What a session's Set is called on this computer, where it goes, and how a new one is made.
export * from './local-name.ts'
export * from './new-set.ts'
export * from './place-set.ts'
export * from './set-folders.ts'
