// What the person is told when a device, a clip's file or a plug-in's sound can't be shared as it is,
// or can't be made here. `where` is always the object's path in words.
export {
  LINK_LIMITED_MESSAGE,
  contentsNotSetMessage,
  emptyMessage,
  innerPluginMissingMessage,
  maxMissingMessage,
  maxUnloadableMessage,
  notInstalledMessage,
} from './not-made.ts'
export type { PlaysInstead } from './not-made.ts'
export * from './not-shared.ts'
export * from './sounds.ts'
