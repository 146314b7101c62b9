// How a peer who lacks a plug-in hears it all the same: rendered or captured by those who have it, and
// played in its place by the Player.
export * from './messages/index.ts'
export type {
  ContentChecker,
  PluginRenderHooks,
  RenderSandbox,
  SandboxedPlugin,
} from './base/ports.ts'
export { CommandChannel } from './passes/command-channel.ts'
export { PassLoop } from './passes/pass-loop.ts'
export { renderWords } from './base/render-words.ts'
export { PlayerScores } from './scores/player-scores.ts'
export { hasLocalPlay, linesPlayedHere, localPlayOf, scoreText } from './scores/score-text.ts'
export type { ScoreClip } from './scores/score-text.ts'
export {
  installPlayer,
  installedPlayerBundle,
  installedPlayerPath,
  playerState,
} from './player-install/index.ts'
export type { PlayerInstallResult } from './player-install/index.ts'
export type { PluginRenderOptions } from './plugin-render/options.ts'
export { PluginRender } from './plugin-render/plugin-render.ts'
export { DeviceCapture } from './captures/device-capture.ts'
export type { CaptureItem, CapturesView } from './captures/render-now.ts'
export type { DeviceCaptureOptions } from './captures/scope.ts'
export { EffectRenders } from './effects/effect-renders.ts'
export type { EffectRendersOptions } from './effects/effect-renders.ts'
export { NotesIn } from './notes-in/notes-in.ts'
export type { NotesInOptions } from './notes-in/notes-in.ts'
export { readSound, wavFile } from './sound/wav.ts'
export { arrangementSound } from './taps/cutters.ts'
export { sessionPassClips } from './taps/render-passes.ts'
export { chunkReader, parseTapIndex } from './taps/tap-index.ts'
export { runsOf } from './taps/tap-runs.ts'
