// The manager of plug-ins' sounds, as the other workers see it. Times are wall-clock milliseconds, as
// Live's own reports are.
import type { DocNode, FileRef, Json, Props } from '@vantoro/core'
import type { LiveNode } from '../live/index.ts'
import type { AppliedContents, LeftState, Wanted } from './content-managers.ts'
import type { InnerPluginPlan, PluginPlan } from './content-plan.ts'

/** A state that the rack's preset has and Live lacks, of the plug-in that Live says is there. */
export interface LeftSound extends LeftState {
  uid: string
}

export interface PreparedSound {
  state: FileRef
  uid: string
  /** The state's word. */
  value: string
  /** It was taken from the rack's preset or a copy of the Set: Live doesn't have it yet. */
  left?: boolean
}

export interface UploadHooks {
  uploaded?(): void
  uploadFailed?(): void
}

/** Whose doing a new state word is. "pause" is answered once, when a plug-in keeps rewriting itself. */
export type SoundVerdict = 'own' | 'edit' | 'pause' | 'paused'

/** Held knob values numbered below `seq` or older than `at`, but only those numbered above `after`. */
export interface KnobsSince {
  seq?: number | undefined
  at?: number | undefined
  after?: number | undefined
}

export type KnobWrite = readonly [key: string, written: Json, before: Json | undefined]

/** Who turned a plug-in's knobs and when, and the knob values that stand over its state. */
export interface PluginKnobs {
  /** `listed`: how many of Live's listed knobs changed at once; `own`: a knob of the plug-in's window. */
  noteKnobEdit(slot: string, edit?: { listed?: number; own?: boolean }): void
  noteWindow(slot: string): void
  /** The person has been at the plug-in's window. */
  hadWindow(slot: string): boolean
  /** Since the slot's word was last noted; true also when neither ever happened. */
  knobEditedSince(slot: string): boolean
  /** As before, or its window was open meanwhile. */
  touchedSince(slot: string): boolean
  /** The session wrote knob values into the device. */
  noteKnobsSet(slot: string): void
  knobsSetLately(slot: string, ms: number): boolean
  /** Whether the plug-in may have moved a knob that Live lists, as the session wrote it or others. */
  isListedEcho(slot: string, key: string, value: Json): boolean
  noteKnobsSent(slot: string, props: Props): void
  noteKnobsHeld(slot: string, props: Props): void
  /** Numbers a report of the state word, in one sequence with the knob values. */
  noteTold(slot: string): void
  toldBefore(slot: string): number
  toldLast(slot: string): number
  /** Forgets the values held before `since`; returns null for each that the document still has. */
  knobsGone(slot: string, props: Props, since: KnobsSince): Record<string, null>
  forgetKnobsHeld(slot: string, since?: KnobsSince): void
  /** The device holds a knob value that the document has dropped. */
  holdsKnobsLeft(slot: string, props: Props): boolean
  noteKnobsWritten(slot: string, writes: readonly KnobWrite[]): void
  noteKnobsAnswered(slot: string): void
  /** The value is one from before the session's last write: the plug-in didn't take the write. */
  refusedKnob(slot: string, key: string, value: Json | undefined, ms: number): boolean
}

/** Knobs that a plug-in moves by itself. */
export interface KnobMotions {
  /** Whether the reported move is the plug-in's own. */
  noteKnobMove(slot: string, key: string, attended: boolean): boolean
  movesByItself(slot: string, key: string): boolean
  anyMotion(): boolean
  /** Drops the motions that have ended, and returns the plug-ins' own among them. */
  motionsStopped(): { docId: string; key: string }[]
}

/** When the plug-ins inside a rack were last replaced. */
export interface InnerLoads {
  onInnerLoaded: ((rackId: string) => void) | undefined
  /** The rack's contents were loaded from the session. */
  noteInnerLoaded(rackId: string): void
  innerAsFound(rackId: string): boolean
  innerLoadedLately(rackId: string): boolean
  /** The person rearranged the rack: until that is taken, the session's sounds are for other places. */
  noteInnerRemade(rackId: string): void
  innerRemade(rackId: string): boolean
  takeInnerRemade(rackId: string): boolean
}

export interface PluginStateManager extends AppliedContents {
  readonly settleMs: number
  readonly uploadRetryMs: number
  readonly knobs: PluginKnobs
  readonly motions: KnobMotions
  readonly inner: InnerLoads

  /** Binds the ledger to the room and this run of Live, and reads it. */
  attach(room: string, instance: string | null | undefined): void
  prune(exists: (docId: string) => boolean): void
  flush(): Promise<void>
  /** Live was started again. */
  reset(): void
  /** Removes old backups and exports. */
  tidy(): void
  /** Resolves when the ledger is written. */
  stop(): Promise<void>

  setGate(gate: ((slot: string, sha: string) => boolean) | undefined): void
  allowedBy(slot: string, sha: string): boolean

  /** Fails with a `PluginStateShareError`. */
  prepare(
    live: LiveNode,
    wanted: Wanted,
    hooks?: UploadHooks,
    /** Without a path: a plug-in on a track. */
    inner?: { path?: string; name: string; left?: LeftSound | undefined },
  ): Promise<PreparedSound>
  judge(slot: string, attended: boolean, word: string, isIdle?: boolean): SoundVerdict
  paused(slot: string): boolean
  noteShared(slot: string): void
  shareDelay(slot: string): number
  /** The state from which the slot's present one was made by knob turns alone. */
  baseFor(slot: string, currentSha: string): string | null
  noteAuthored(slot: string, sha: string, how?: { lent?: boolean }): void
  authoredOf(slot: string): string | undefined
  lentOf(slot: string): string | undefined
  /** This computer made the state, and not with a lent plug-in. */
  ownDoing(slot: string, sha: string): boolean

  plan(node: DocNode, live: LiveNode | undefined): PluginPlan | undefined
  planInner(node: DocNode, live: LiveNode | undefined): InnerPluginPlan[]
  /** A `pstate` command goes out; its answer came; the state was set. */
  noteSetting(slot: string): void
  noteSettingOver(slot: string): void
  noteSet(slot: string): void
  setLately(slot: string, ms: number): boolean
  settingOrSetLately(slot: string, ms: number): boolean
  noteApplied(slot: string, sha: string, word?: string, base?: string | null, at?: number): void
  rootOf(slot: string): string | undefined
  noteFailed(slot: string, sha: string, word: string | undefined): void
  forgetFailed(slot: string): void
  /** Has the state applied again; false when it isn't the applied one. */
  retake(slot: string, sha: string): boolean
  /** A "has" answer was taken as the state. */
  noteDerived(slot: string, sha: string, base: string): void
  /** When to plan the device again, in ms; 0 for no need. */
  derivedWait(slot: string): number
  leftWait(slot: string): number
}
