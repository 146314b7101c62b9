// How a peer who lacks a plug-in hears it all the same: rendered or captured by those who have it, and
// played in its place by the Player.
export * from './messages/index.ts'
export { tidyOutputs } from './old-files.ts'
export type * from './plugin-render/ports.ts'
export { CommandChannel } from './passes/command-channel.ts'
export { PassLoop } from './passes/pass-loop.ts'
export { renderWords } from './render-words.ts'
export type { CaptureWords } from './render-words.ts'
export { PlayerScores } from './scores/player-scores.ts'
export * from './scores/score-text.ts'
export * from './player-install/index.ts'
export type { PluginRenderOptions } from './plugin-render/options.ts'
export { PluginRender } from './plugin-render/plugin-render.ts'
