// What `PluginRender` asks of the workers that are handed to it, and what it gives them.
import type { LiveChanges } from '../../live/index.ts'
import type {
  ChainPlugin,
  FoundPlugin,
  JobPlugin,
  PluginFormat,
  RenderResult,
} from '../../render/index.ts'
import type { ScoreClip } from '../scores/score-text.ts'
import type { LostFiles } from './lost-files.ts'

export type StandInKind = 'instrument' | 'effect'

export interface PluginRenderHooks {
  /** The published words changed. */
  advertise(): void
  /** A command's answer carried changes of Live's objects. */
  liveChanges(changes: LiveChanges): void
  /** Live read its plug-in list again, and may now load what it lacked. */
  livePluginsAdded(): void
}

export interface LimitedScore {
  lines: ScoreClip[]
  /** The names of the peers who make the sound. */
  makers: string[]
  frozen: boolean
}

/** The capture side. */
export interface LimitedAudio {
  scoreFor(trackId: string, deviceId: string, kind: StandInKind): Promise<LimitedScore>
}

/** Whether a link's Player writes notes logs; undefined while its status can't be read. */
export type NotesWritten = (link: number) => boolean | undefined

/** The content checks. Ids are those of devices, or of plug-ins inside racks. */
export interface ContentChecker {
  /** It is in Live, but something that its sound needs isn't on this computer. */
  lacks(deviceId: string): boolean
  keptOut(deviceId: string): boolean
  /** The state may be given to a plug-in here. */
  allows(deviceId: string, sha256: string): boolean
  rendersHere(deviceId: string): boolean
  rendersSoon(deviceId: string): boolean
  /** Its check still runs, and a render made meanwhile may have to be taken back. */
  provisional(deviceId: string): boolean
}

export interface SandboxedPlugin {
  format: PluginFormat
  module: string
  classId?: string | undefined
  name: string
}

export interface SandboxPolicy {
  file: string
  lines: string[]
  done(): void | Promise<void>
}

export interface RenderSandbox {
  sandbox: { policy(plugins: SandboxedPlugin[], lines: string[]): Promise<SandboxPolicy> }
  /** This computer made that state. */
  authored(deviceId: string, sha256: string): boolean
  /** Undefined unless the device holds that state, and its check has told what it reads. */
  ownLines(deviceId: string, sha256: string): readonly string[] | undefined
  moreLines(deviceId: string, sha256: string): readonly string[]
}

/** Where a dry recorder records for the Player's effect that stands in for some plug-ins. */
export interface DryPlace {
  trackId: string
  /** The unit whose sound goes into them; the track when they come first. */
  node: string
  /** The unit that the Player's effect follows. */
  after: string | null
  /** The last of the plug-ins. */
  last: string
  /** The link of the Player's effect. */
  fx: number
}

/** An instrument Player whose notes log matters. */
export interface NotePlayer {
  trackId: string
  instrumentId: string
  link: number
}

/** What the effect renders need of the render program and of this computer's plug-ins. */
export interface EffectDeps {
  tool(): string | undefined
  lost: LostFiles
  rendering(): boolean
  fileFor(plugin: ChainPlugin): Promise<FoundPlugin | undefined>
  rendersHere(deviceId: string): boolean
  rendersSoon(deviceId: string): boolean
  /** Runs a job file cold, in a sandbox when one of the `used` states is another computer's. */
  runJob(
    used: readonly ChainPlugin[],
    plugins: readonly JobPlugin[],
    jobPath: string,
    timeoutMs: number,
  ): Promise<RenderResult>
}
