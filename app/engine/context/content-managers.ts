// The managers of what devices hold beyond their knobs, as the other workers see them. Each has two
// sides: `prepare` exports from Live for a share, and `plan` decides what this Live must load.
//
// A "word" is the Remote Script's short signature of what Live holds now. A "slot" is a device's
// document id or, for a plug-in inside a rack, its `innerSlot`.
import type { DocNode, FileRef, SyncChange, Json } from '@vantoro/core'
import type { IdMap, LiveNode } from '../live/index.ts'
import type { FileRefBlock, PackSample } from '../sets/index.ts'
import type { BlobPlan, GroovePlan, LoopPlan, PresetPlan } from './content-plan.ts'
import type { InnerPlugin } from './plugin-words.ts'

/** Asked again after every wait; once it says no, `prepare` gives up. */
export type Wanted = () => boolean

/** What is known of the content that a slot holds in this Live. */
export interface AppliedContents {
  /** The session shares files, and the Remote Script handles this kind of content. */
  readonly available: boolean
  wants(live: LiveNode): boolean
  /** The last word that this peer has taken into account. */
  knownOf(slot: string): string | undefined
  noteKnown(slot: string, word: string): void
  /** The file last loaded into the slot or shared from it, and Live's word at that moment. */
  appliedOf(slot: string): string | undefined
  appliedWordOf(slot: string): string | undefined
  /** A word also becomes the known one. */
  noteApplied(slot: string, sha: string, word?: string): void
  forget(slot: string): void
}

/** A small blob travels inside the document too, as base64. */
export type BlobRef = FileRef & { data?: string }

export type PreparedBlob =
  /** Live holds the session's blob, or one that it was given a moment ago. */
  | { same: string; sig: string }
  /** A loading patch wrote data of its own: this many values differ, null when that can't be told. */
  | { load: number | null; sig: string }
  /** `blobSig` is the word of these very bytes: they may be newer than what Live has told. */
  | { ref: BlobRef; sig: string; blobSig: string }

export interface BlobManager extends AppliedContents {
  prepare(
    live: LiveNode,
    wanted: Wanted,
    session?: BlobRef | null,
    id?: string,
    loading?: () => boolean,
  ): Promise<PreparedBlob>
  plan(node: DocNode, live: LiveNode | undefined): BlobPlan | undefined
  /** Returns the props to submit. */
  noteEmptied(id: string): { blob: null; blobSig: string }
  /** The next plan puts the session's blob in again. */
  giveAgain(id: string): void
  setLately(id: string, ms: number): boolean
  /** A `blobset` is about to go to Live. */
  noteSetting(id: string, sha: string, wordBefore: string | undefined, path: string): void
  /** Live answered a `blobset`. */
  noteSet(id: string, ok: boolean, word?: string, crc?: number, sha?: string): void
  /** Live refused a `blobset`. True if a word was taken for its effect, which was the person's edit. */
  noteRefused(id: string, sha: string | undefined): boolean
  /** The blob of which the new word is the patch's own form, if any. */
  takeOwnForm(id: string, word: string): string | undefined
  sessionBytes(ref: BlobRef): Buffer | null
}

export type PreparedLoop = { empty: true } | { ref: FileRef; sig: string }

export interface LoopManager extends AppliedContents {
  /** The next plan puts the session's loop in again. */
  giveAgain(id: string): void
  prepare(live: LiveNode, wanted: Wanted): Promise<PreparedLoop>
  plan(node: DocNode, live: LiveNode | undefined): LoopPlan | undefined
  /** Returns the props to submit. */
  noteEmptied(id: string, word?: string): { loop: null; loopSig: string }
  /** The word changed without an edit. */
  noteTheirs(id: string, word: string): void
  theirsOf(id: string): string | undefined
}

/** `pack`: the id of the Live pack that the file comes from. */
export type PackFileRef = FileRef & { pack?: string }

export interface GrooveManager {
  readonly canShare: boolean
  readonly canLoad: boolean
  wants(live: LiveNode): boolean
  prepare(live: LiveNode, wanted: Wanted): Promise<{ ref: PackFileRef }>
  plan(node: DocNode): GroovePlan | undefined
  stop(): void
}

/** A plug-in's state, and the part of it that its word counts. */
export interface LeftState {
  bytes: Buffer
  sound: Buffer
}

export interface PreparedPreset {
  preset: FileRef
  /** What the template needs: the device's own files first. */
  files: PackFileRef[]
  /** Paths of own files that weren't shared. */
  left: string[]
  /** Equal for equal contents. */
  key: string
  template: string
}

/** A rack in which changes of two people were kept apart. */
export interface SharedRack extends PreparedPreset {
  /** The session's contents that it was made from. */
  from: FileRef
  /** Each device is where it is in those. */
  keepsLayout: boolean
}

export interface KnownContents {
  /** The last contents word noted. */
  digest?: string | undefined
  /** The content key of what Live holds. */
  key?: string | undefined
}

/** What tells Live's loads, and collaborators' presets on their way, from the person's edits. */
export interface PresetRecords {
  /** Null: the device was built or loaded without a preset. */
  noteLoaded(id: string, sha: string | null): void
  /** The person's change was not shared: a collaborator's contents are to be loaded over it. */
  noteGaveWay(id: string): void
  /** The session has the person's change in a collaborator's contents, which are to be loaded: Live holds `own`. */
  noteJoined(id: string, own: FileRef, sha: string): void
  /** Null also where the session's contents must be loaded again. */
  loadedOf(id: string): string | null | undefined
  /** The preset that Live held under this contents word before it was started again, or opened a Set. */
  heldBefore(id: string, digest: string): string | null
  /** What the last run of Live held, by an earlier run of the app. `presets`: by document id, null for none. */
  rememberRun(
    nodes: Iterable<LiveNode>,
    ids: Pick<IdMap, 'toDoc'>,
    presets: ReadonlyMap<string, string | null>,
  ): void
  /**
   * The device holds something else than the session has: Live has opened an older Set, or a collaborator changed it
   * while this Live or its app didn't run.
   */
  holdsOther(node: Pick<DocNode, 'id' | 'props'>, digest: string): boolean
  /** Live took only a part of the preset. */
  noteShort(id: string, sha: string): void
  isShort(id: string, sha: string): boolean
  /** Live took nothing of the preset: the device holds what it held before. */
  noteRefused(id: string, sha: string): void
  isRefused(id: string, sha: string): boolean
  noteLoadSettling(id: string, until: number): void
  loadSettling(id: string, now?: number): boolean
  loadedAtOf(id: string): number | undefined
  noteLoadSent(id: string): void
  noteLoadEnded(id: string): void
  loadUnderway(id: string): boolean
  /** Rises with every load sent and every load answered. */
  loadMarkOf(id: string): number
  /** Merges into what is known. */
  noteKnown(id: string, known: KnownContents): void
  knownOf(id: string): KnownContents | undefined
  /** The word last noted together with a content key. */
  confirmedDigestOf(id: string): string | undefined
  notePartial(id: string, sha: string, left: string[]): void
  /** The device was made from `sha` without the Max devices named in `left`. */
  partialOf(id: string): { sha: string; left: string[] } | null
  noteNewer(id: string, newer: boolean): void
  /** The session's preset is of a format that this Live can't read. */
  newerOf(id: string): boolean
  /**
   * The session's preset is a collaborator's that hasn't reached the device yet. It is due any moment,
   * unless Live refused it, or is busy for long, or the files take long.
   */
  crossing(id: string, sha: string): { by: string; isDue: boolean } | null
  /** How many ms ago the collaborator's preset came. */
  cameAgo(id: string): number
  changedBy(id: string, sha: string): string | null
  /** A chain setting, or the files, as they stood with a preset that has been superseded. */
  olderValueOf(id: string, sha: string, key: string): Json | undefined
  /** A collaborator changed this chain output since the device's last load. */
  routeEdited(id: string, key: string): boolean
  routesLoaded(id: string): void
}

export interface PresetManager {
  readonly available: boolean
  readonly canReload: boolean
  readonly settleMs: number
  readonly records: PresetRecords
  wants(live: LiveNode): boolean
  /** Fails with a `PresetError`, unless the storage folder does. `written`: Live has saved the device. */
  prepare(live: LiveNode, wanted: Wanted, written?: () => Promise<void>): Promise<PreparedPreset>
  /**
   * A collaborator's newer contents with what the person has changed since `held`. Null unless they changed other
   * chains.
   */
  joinTheirs(rack: string, own: PreparedPreset, held: FileRef): Promise<SharedRack | null>
  resolve(node: DocNode): PresetPlan
  /** The number of the Set format of the Live that saved the preset; null when that isn't known. */
  formatOf(preset: FileRef): number | null
  /** Whether the preset is in the cache, in a format that this Live can't read. */
  isTooNew(preset: FileRef): boolean
  /** The content key of a preset that is in the cache. */
  keyOf(preset: FileRef): string | undefined
  /** Whether a rack's preset that is in the cache holds the same as another one, but for the states of plug-ins. */
  holdsSame(preset: FileRef, template: string): boolean
  /** Keys of the files that a preset refers to, by whether this computer has them. */
  contentHere(xml: string): { present: Set<string>; missing: Set<string> }
  /** Whether the session has any of the files that `contentHere` found missing. */
  hasFiles(node: DocNode, missing: ReadonlySet<string>): boolean
  shareablePackFile(block: FileRefBlock): string | null
  packFileHere(sample: PackSample): string | null
  /**
   * By Live id: the inner plug-ins that this Live holds off, with the session's switch of each. Null while
   * Live hasn't told what is inside.
   */
  setHeldInside(held: (liveId: string) => ReadonlyMap<string, boolean> | null | undefined): void
  /** Whether plug-in states of other computers are checked before they enter Live. */
  setChecksStates(checks: () => boolean): void
  /** The preset was written elsewhere, and enters Live without the plug-ins' states. */
  isStateless(preset: FileRef): boolean
  /** What Live has inside the device. True when the preset must be loaded once more. */
  noteInside(node: DocNode, inners: readonly InnerPlugin[]): boolean
  /** What the preset has for the plug-in at an inner path, if that didn't enter Live with it. */
  stateLeftOut(preset: FileRef, path: string): Promise<LeftState | undefined>
  /** The inner path that the session's preset has for a plug-in object of Live. */
  setInnerPlace(place: (id: string, object: string) => string | null | undefined): void
  onDocChange(change: SyncChange): void
  forget(id: string): void
  /** Live was started again. */
  reset(): void
  stop(): void
}
