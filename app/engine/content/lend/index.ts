// Lending a running plug-in to a peer who lacks it, in development builds.
export { AUDIO, decodeAudio, encodeAudio } from './audio-coding.ts'
export type { LendPicture } from './borrowed-picture.ts'
export * from './borrower.ts'
export { LendSandbox } from './lend-sandbox.ts'
export { cleanBoxText } from './lender/box-text.ts'
export * from './lender/lender.ts'
export { PictureSender } from './lender/picture-sender.ts'
export type { LenderDeps } from './lender/types.ts'
export {
  BORROWER_KINDS,
  BUTTONS,
  CLOSED,
  KEY_KINDS,
  LENDER_KINDS,
  MAX_EVENTS,
  MAX_HEAD,
  MAX_SIDE,
  MOUSE_KINDS,
  N_MAX,
  REFUSED,
  decodeBody,
  encodeBody,
  events,
  inputEvent,
  noteEvent,
  parseBorrowerMsg,
  parseLenderMsg,
} from './messages.ts'
export type { LendMessage } from './messages.ts'
export { LEND_SWITCH, lendSwitchOn } from './options.ts'
export type {
  BorrowablePlugin,
  LendAsk,
  LendView,
  PluginLendHooks,
  PluginLendOptions,
} from './options.ts'
export {
  FRAME_CODECS,
  FRAME_DECODES,
  HAS_ZSTD,
  MAX_PIECE,
  Picture,
  codeRect,
  compress,
  decodeRect,
  decompress,
  rgbaOf,
  union,
} from './picture-coding.ts'
export type { Rect } from './picture-coding.ts'
export * from './plugin-lend.ts'
