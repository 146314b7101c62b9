// The options of a `ContentShares`, whom it calls, and what its components share.
import type { Samples } from '../../capture/index.ts'
import type { PluginStateManager, SyncContext } from '../../context/index.ts'
import type { PassLoop } from '../../peersound/index.ts'
import type { FileSync, Subst } from '../../storage/index.ts'
import type { PluginContent } from '../checks/index.ts'
import type { ShareDrive } from './share-drive.ts'
import type { ShareIndex } from './share-index.ts'
import type { ShareNotices } from './share-notices.ts'
import type { ShareLimits } from './shareable.ts'

/** After a failure that may pass. */
export const RETRY_MS = 60_000

export interface ContentSharesOptions {
  enabled?: boolean
  /** The folders whose files are shared without a question. */
  folders?: () => readonly string[]
  /** The letters to try for a session's first share. */
  letters?: readonly string[]
  limits?: Partial<ShareLimits>
  /** The delay of an ordinary pass. */
  evalMs?: number
  subst?: Subst
  /** Where a path that a plug-in names lies on this system; on Windows it is that path. */
  realPath?: (path: string) => string
}

export type ShareFiles = Pick<FileSync, 'fetch' | 'share' | 'provide' | 'missing' | 'withRoom'>

export interface ContentSharesParts {
  files: ShareFiles | undefined
  samples: Pick<Samples, 'cachedPath'>
  plugins: PluginStateManager
  content: PluginContent
  /** The storage folder. */
  dir: string
  me: { name: string; peer?: string | undefined }
}

export interface ShareReport {
  deviceId: string
  where: string
  text: string
}

/** Whether to share a patch's own files. */
export interface ShareAsk extends ShareReport {
  plugin: string
  track: string | undefined
  files: number
  bytes: number
  folders: string[]
}

export interface ContentSharesHooks {
  ask?(ask: ShareAsk): void
  report?(report: ShareReport): void
  /** The libraries' view changed. */
  changed?(): void
  /** The person chose to share this folder from now on. */
  always?(folder: string): void
  /** The device's state was replaced here, and is to be loaded into Live. */
  dirty?(docId: string): void
}

export interface ShareScope extends ContentSharesParts {
  readonly ctx: SyncContext
  readonly hooks: ContentSharesHooks
  readonly loop: PassLoop
  readonly store: string
  readonly drive: ShareDrive
  readonly index: ShareIndex
  readonly notices: ShareNotices
  readonly limits: ShareLimits
  readonly letters: readonly string[]
  readonly alwaysFolders: () => readonly string[]
  readonly realPath: (path: string) => string
}
