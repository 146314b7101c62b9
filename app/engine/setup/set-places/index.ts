// What a session's Set is called on this computer, where it goes, and how a new one is made.
export { changesWords, isSessionsSet, localSetName, sameSetName } from './local-name.ts'
export type { LocalSetName } from './local-name.ts'
export { NewSetError, factorySetPlaces, findFactorySet, makeSessionSet } from './new-set.ts'
export { PROJECT_INFO, isLivesBackup, placeSet } from './place-set.ts'
export type { SetPlace } from './place-set.ts'
export * from './set-folders.ts'
