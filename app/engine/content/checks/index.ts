// Whether each plug-in state plays here as on its author's computer.
export type { FileCheck } from './checker.ts'
export type { ContentDiagnosis, ContentExplanation } from './diagnosis.ts'
export type {
  ContentAsk,
  ContentReport,
  ContentSharesPort,
  CopyProgress,
  LibraryShare,
  PluginContentHooks,
  PluginContentOptions,
} from './options.ts'
export { defaultWatch } from './folder-watches.ts'
export * from './plugin-content.ts'
export { UNNAMED, devicesOf, pluginName, refOf, summaryOn, unitOf, unitsOf } from './units.ts'
export type { ContentUnit } from './units.ts'
export * from './view.ts'
export { otherPeers, wordOf } from './words.ts'
