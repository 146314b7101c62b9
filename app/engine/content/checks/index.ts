// Whether each plug-in state plays here as on its author's computer.
export type {
  ContentAsk,
  ContentReport,
  ContentSharesPort,
  CopyProgress,
  LibraryShare,
  PluginContentOptions,
} from './options.ts'
export { defaultWatch } from './folder-watches.ts'
export * from './plugin-content.ts'
export { UNNAMED, devicesOf, pluginName, summaryOn } from './units.ts'
export type { ContentView } from './view.ts'
export { otherPeers, wordOf } from './words.ts'
