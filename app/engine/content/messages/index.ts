// The sentences of the content checks and of shared samples.
export {
  contentBackMessage,
  contentBlockedMessage,
  contentCantLoadMessage,
  contentDifferentMessage,
  contentMissingMessage,
  contentNobodyMessage,
  contentPutBackMessage,
  contentRefusedMessage,
  contentTurnedOnMessage,
  contentVersionMessage,
} from './checks.ts'
export * from './shares.ts'
export { NO_STAND_IN, filesText, heardNobody, libraryText } from './wording.ts'
export type { HeardFrom } from './wording.ts'
