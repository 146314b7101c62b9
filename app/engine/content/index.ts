// Whether a plug-in's sound is the same here as on its author's computer, and the sandboxes in which
// other peers' plug-in states run.
export { PluginContent, defaultWatch } from './checks/index.ts'
export type {
  ContentAsk,
  ContentReport,
  ContentView,
  PluginContentOptions,
} from './checks/index.ts'
export {
  FRAME_DECODES,
  Picture,
  PictureSender,
  PluginLend,
  decodeBody,
  decodeRect,
  encodeBody,
  lendSwitchOn,
  parseLenderMsg,
} from './lend/index.ts'
export type {
  Borrow,
  BorrowablePlugin,
  LendAsk,
  LendMessage,
  LendPicture,
  LendUse,
  LendViewEvent,
  PluginLendOptions,
  Rect,
} from './lend/index.ts'
export { chooseBase, relocate, searchableState, shareToken } from './relocation/index.ts'
export { cleanAllowed, placesHere, withAllowed } from './sandbox/index.ts'
export type { SandboxPlaces } from './sandbox/index.ts'
export { ContentShares, restoreShareDrives, shareOf } from './shares/index.ts'
export type { ContentSharesOptions, ShareAsk, ShareReport, SharedFolder } from './shares/index.ts'
export * from './states/index.ts'
export * from './vendors/index.ts'
