// The public entry of the stand-in for the render program.
import { join } from 'node:path'

export { readWav } from './jobs/wav.ts'
export type { Wav } from './jobs/wav.ts'
export { classIdOf, installPlugin, pluginId } from './plugins/modules.ts'
export type { PluginSpec } from './plugins/modules.ts'
export { timbreOf } from './plugins/plugin.ts'
export {
  ECHO_S,
  NOTE_LEVEL,
  RELEASE_S,
  amplitudeAt,
  gainOf,
  overtoneOf,
  peakOf,
} from './plugins/sound.ts'
export { firstState, stateOf } from './plugins/states.ts'
export { frame } from './serve/frames.ts'
export { SimulatedRenderProgram } from './simulated-program.ts'
export type { RenderSettings } from './system.ts'

/** For `KESTRIN_RENDER_EXE`, where there is a POSIX shell. */
export const RENDER_STAND_IN = join(import.meta.dirname, 'kestrin-render')
