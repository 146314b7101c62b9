// The options of the folder ledger, and how it reaches the running session.
import type { Clock, Logger, Props } from '@vantoro/core'
import type { FolderAnnounced, FolderFound } from '../../capture/index.ts'
import type { FailedShare, FolderEntry, Problem, ShareAbout } from '../../context/index.ts'
import type { Computer } from '../../live/index.ts'
import type { FolderWatch } from '../../storage/index.ts'

/** A run of Live, its open Set's file, and the session's room when the Set carries its mark. */
export type LiveRun = Pick<FolderEntry, 'instance' | 'set' | 'mark'>

/** A key of the document that names an owed file. */
export type OwedEntry = FailedShare & { base: string }

export interface FolderOutlet {
  problem(problem: Problem): void
  has(docId: string): boolean
  replan(docIds: string[]): void
  /** Asks for a pass: now, or as soon as the session stands in Live. */
  pass(): void
  /** Has the owed files uploaded that nobody is uploading. */
  sendOwed(): void
  announced(about: ShareAbout, sha256: string): FolderAnnounced | null
  /** What Live holds was shared in place of an owed file that is lost. */
  sharedInstead(entry: FolderEntry): void
  /** Live still has what the person did, and the session now has something else that they want. */
  gaveWay(entry: FolderEntry): void
  found(entry: FolderEntry): FolderFound
  /** The session's values of the share's keys. */
  basis(share: FailedShare): Props | undefined
  live(): LiveRun
  /** When the file was last modified. */
  written(path: string): Promise<number>
}

export interface LedgerDeps {
  clock: Clock
  log: Logger
  platform: Computer['platform']
  /** Without one, every failure is reported. */
  watch: FolderWatch | undefined
  /** Built after the ledger, and not called before. */
  outlet: () => FolderOutlet
}

export const runOf = ({ instance, set, mark }: LiveRun): LiveRun => ({
  ...(instance !== undefined && { instance }),
  ...(set !== undefined && { set }),
  ...(mark !== undefined && { mark }),
})
