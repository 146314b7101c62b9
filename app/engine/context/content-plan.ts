// What a manager of device contents answers the planner. `undefined` stands for "nothing to do now".
import type { FileRef } from '@vantoro/core'
import type { BeyondEdition } from '../sets/index.ts'

/** Live holds a change of this peer that isn't shared yet: send nothing and fetch nothing. */
export type WaitPlan = { kind: 'wait' }

/** The file is to be fetched into the cache. */
export type NeedPlan = { kind: 'need'; ref: FileRef }

export type ApplyStatePlan = {
  kind: 'apply'
  path: string
  sha: string
  /** The plug-in that the state is for; empty when the document names none. */
  uid: string
  /** Where the plug-in's present state is saved first. */
  backup: string
}

/** The plug-in holds `base`, from which the session's state was made by knob turns alone. */
export type HasStatePlan = { kind: 'has'; sha: string; base: string; again: number }

export type PluginPlan = WaitPlan | NeedPlan | ApplyStatePlan | HasStatePlan
export type InnerPluginPlan = { path: string; plan: WaitPlan | NeedPlan | ApplyStatePlan }

/** To empty the blob, `path` is an empty file and `sha` is `NO_BLOB`. */
export type BlobPlan = WaitPlan | NeedPlan | { kind: 'apply'; path: string; sha: string }

/** To clear the Looper, `path` is null and `sha` is `NO_LOOP`. */
export type LoopPlan = WaitPlan | NeedPlan | { kind: 'apply'; path: string | null; sha: string }

export type GroovePlan =
  | NeedPlan
  | { kind: 'path'; path: string }
  | { kind: 'unsupported'; message: string }

export type PresetPlan =
  /** `cache`: into the cache only, not into the Set's project. Without any, it is to be asked again soon. */
  | { kind: 'need'; refs: { ref: FileRef; cache: boolean }[] }
  | { kind: 'path'; path: string; beyond?: BeyondEdition }
  | { kind: 'error'; message: string; code?: 'max_unloadable' }
