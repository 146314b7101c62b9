// The options and events of a resync.
import type { Logger, SyncClient } from '@vantoro/core'
import type { Computer, IdMap, LiveBridge } from '../../live/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { ElementKind } from '../compare/index.ts'
import type { FileRefBlock, PackSample } from '../presets/index.ts'
import type { CopiedSound } from './copied-sounds.ts'
import type { WorkApart } from './set-work.ts'

export interface ResyncContext {
  bridge: Pick<LiveBridge, 'welcome' | 'alsInfo' | 'saveSetCopy' | 'resyncTracks'>
  client: Pick<SyncClient, 'clientId' | 'peers' | 'features' | 'toRelayTime'>
  ids: Pick<IdMap, 'toDoc' | 'toLive'>
  computer: Pick<Computer, 'clock' | 'folders'>
  log: Logger
}

export type ResyncFiles = Pick<FileSync, 'share' | 'fetch' | 'missing'>

export interface ResyncHooks {
  /** Stops syncing while Live loads tracks; the function that it returns pairs Live again. */
  pause(): () => Promise<void>
  /** Publishes this peer's presence again. */
  advertise(): void
  /** Does what `SET_WORK` names, best beside the engine's event loop. */
  apart: WorkApart
  /** The folder of this Live's Set. */
  project(): string | null
  report(report: ResyncReport): void
  /** What a collaborator's plug-ins hold enters Live only once it is checked. */
  checksStates?(): boolean
  /** The path of a pack's sample, when it is worth sharing. */
  packFile?(block: FileRefBlock): string | null
  /** The path of a pack's sample, when this computer has that pack. */
  packHere?(sample: PackSample): string | null
}

export interface ResyncOptions {
  /** Where copies are written. */
  dir: string
  /** The person's name. */
  me?: string | undefined
  /** How long a collaborator may take to answer. */
  answerMs?: number
  /** How long an answer stays published. */
  keepMs?: number
  rounds?: number
}

export type ResyncReport =
  /** `join`: the asker has only just come into the session. */
  { kind: 'gave'; to: string; join: boolean } | { kind: 'resynced'; outcome: ResyncOutcome }

export type CopyProgress =
  | { stage: 'answered' }
  | { stage: 'files'; done: number; of: number; bytes: number; total: number }

export interface FetchedCopy {
  /** With this computer's paths and this Live's track ids. */
  set: Uint8Array
  from: string
  /** How many files the copy uses, and how many of them, of how many bytes, were not in a pack here. */
  files: number
  fetched: number
  bytes: number
  /** The version of the collaborator's Live. */
  live?: string
  /** Of a Live that can't share them by itself. */
  sounds?: CopiedSound[]
  ms: number
}

/** Something that differs and that a resync doesn't put in place. */
export interface LeftElement {
  key: string
  kind: ElementKind
  name: string
  why: string
}

export interface ResyncOutcome {
  ok: boolean
  from: string
  /** Why it didn't run. */
  reason?: string
  replaced: number
  inserted: number
  mainDevices?: true
  /** How many returns had only their devices replaced. */
  returnContents?: number
  undoSteps: number
  failed: { name: string; why: string }[]
  left: LeftElement[]
  /** Null when the Sets were not compared. */
  same: boolean | null
  /** The comparison's lines, when the Sets still differ. */
  remaining: string[]
  otherIds: number
  ms: number
}
