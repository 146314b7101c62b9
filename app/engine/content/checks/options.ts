// The options of a `PluginContent`, whom it calls, and what its components share.
import type { Cancel } from '@vantoro/core'
import type { Samples } from '../../capture/index.ts'
import type { PluginStateManager, SyncContext } from '../../context/index.ts'
import type { LiveChanges } from '../../live/index.ts'
import type { PassLoop } from '../../peersound/index.ts'
import type {
  ContentResult,
  ContentStatus,
  PluginCatalog,
  RenderProgram,
} from '../../render/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { ForeignSandbox } from '../sandbox/index.ts'
import type { VendorBook } from '../vendors/index.ts'
import type { Entries } from './entries.ts'

export const DEFAULTS = {
  /** How long a changed state must stay as it is before it is checked. */
  settleMs: 8000,
  /** A lacking result, or a failed sandbox, is checked again after this. */
  recheckMs: 600_000,
  /** From a change in a watched folder to the check. */
  watchMs: 3000,
  /** The wait before the person is told that nobody can play a sound. */
  nobodyGraceMs: 8000,
  /** The delay of an ordinary pass. */
  evalMs: 300,
  beatMs: 5000,
  /** The seconds that the render program lets a plug-in settle, and the most that it may take. */
  settle: 3,
  max: 300,
  /** The check plays notes, to hear whether the plug-in is silent. */
  notes: true,
}

/** How long a hold in Live waits for the unit, or the summary, that a rebuilt rack is about to bring. */
export const CARRY_MS = 45_000

/** Undefined when the folder can't be watched. */
export type WatchFolder = (folder: string, changed: () => void) => Cancel | undefined

export interface PluginContentOptions extends Partial<typeof DEFAULTS> {
  /** False: nothing is checked, and every hold that Live reports is let go. */
  enabled?: boolean
  /** The render program's path. */
  tool?: () => string | undefined
  run?: RenderProgram['runContent']
  vendors?: VendorBook | null
  watch?: WatchFolder
  /** The share store. */
  store?: string
  sandbox?: ForeignSandbox | false
  /** The folders that the person lets other peers' states read. */
  allowed?: readonly string[]
}

export interface PluginContentParts {
  files: Pick<FileSync, 'fetch' | 'share'> | undefined
  samples: Pick<Samples, 'cachedPath'>
  plugins: Pick<PluginStateManager, 'authoredOf' | 'ownDoing' | 'setGate'>
  catalog: () => Pick<PluginCatalog, 'resolve' | 'retries' | 'retryMissing'>
  /** The cache folder. */
  dir: string
  me: { name: string; peer?: string | undefined }
}

export interface ContentReport {
  deviceId: string
  where: string
  status: ContentStatus
  text: string
}

/** Whether other peers' states may read a folder. */
export interface ContentAsk {
  deviceId: string
  where: string
  plugin: string
  who: string
  folder: string
  kind: 'personal' | 'plain'
  text: string
}

export interface PluginContentHooks {
  /** The words for the presence changed. */
  advertise(): void
  /** The node is to be planned again: its state may load now, or it must go out of Live or come back. */
  allowed(nodeId: string): void
  /** A unit's status changed, or a lacking unit went away. */
  changed(): void
  view?(): void
  /** A hold's answer carried changes of Live's objects. */
  liveChanges(changes: LiveChanges): void
  report?(report: ContentReport): void
  ask?(ask: ContentAsk): void
}

export interface CopyProgress {
  files: number
  total: number
  bytes: number
  totalBytes: number
}

/** How far a library's files have been shared. */
export interface LibraryShare {
  deviceId: string
  state: 'shared' | 'copying' | 'here' | 'cant' | 'sharing' | 'notShared'
  by?: string
  why?: string
  progress?: CopyProgress
}

/** What the checks ask about shared sample files. */
export interface ContentSharesPort {
  /** The letters of the share drives. */
  drives(): readonly string[]
  /** Names a library root in the share store. */
  nameOf(root: string): string | null | undefined
  /** Regroups the libraries in the share store by shared folder. */
  reroot(content: ContentResult): ContentResult
  libShare(deviceId: string, library: string): LibraryShare | null | undefined
}

export interface ContentScope extends PluginContentParts {
  readonly ctx: SyncContext
  readonly hooks: PluginContentHooks
  readonly settings: typeof DEFAULTS
  readonly loop: PassLoop
  readonly entries: Entries
  readonly tool: () => string | undefined
  readonly run: RenderProgram['runContent']
  readonly sandbox: ForeignSandbox | undefined
  readonly vendors: VendorBook | undefined
  shares?: ContentSharesPort
  /** More lines for the policy of a lent instance's state. */
  moreLines?: (id: string, sha: string) => readonly string[]
}
