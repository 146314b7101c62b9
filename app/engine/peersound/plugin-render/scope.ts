// What the components of one `PluginRender` share.
import type { Samples } from '../../capture/index.ts'
import type { PresetRecords, SyncContext } from '../../context/index.ts'
import type { RenderChain, RenderModel } from '../../render/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { FileFetches } from '../base/file-fetches.ts'
import type { LostFiles } from '../base/lost-files.ts'
import type { OnceNotices } from '../base/once-notices.ts'
import type { ContentChecker, LimitedAudio, NotesWritten, RenderSandbox } from '../base/ports.ts'
import type { PassLoop } from '../passes/pass-loop.ts'
import type { RenderSwitches, Timings } from './options.ts'
import type { PluginsHere } from './plugins-here.ts'
import type { RenderTool } from './render-tool.ts'

export type OkChain = Extract<RenderChain, { kind: 'ok' }>

/** The workers that are handed in later; everything works without them. */
export interface Neighbours {
  content?: ContentChecker
  limitedAudio?: LimitedAudio
  notesWritten?: NotesWritten
  sandbox?: RenderSandbox
}

export interface RenderScope {
  readonly ctx: SyncContext
  readonly files: FileSync | undefined
  readonly samples: Pick<Samples, 'cachedPath'>
  readonly model: RenderModel
  readonly presets: Pick<PresetRecords, 'loadedOf'>
  /** The folder "render" in the cache folder. */
  readonly dir: string
  readonly timings: Timings
  readonly switches: Readonly<RenderSwitches>
  readonly neighbours: Readonly<Neighbours>
  readonly loop: PassLoop
  readonly fetches: FileFetches
  readonly lost: LostFiles
  readonly notices: OnceNotices
  readonly here: PluginsHere
  readonly renderer: RenderTool
  /** Its path. */
  readonly tool: () => string | undefined
}

export const deviceIds = (plugins: readonly { deviceId: string }[]): string[] =>
  plugins.map(({ deviceId }) => deviceId)
