// The one record that `LiveSync` builds for all its workers: connections and mirrors, the run's shared
// collections, the gate through which operations leave, and the hooks that reach other workers.
import type {
  Clock,
  DocOp,
  FlashTarget,
  Json,
  Logger,
  OpKind,
  Point,
  Props,
  SyncClient,
} from '@vantoro/core'
import type { Capture } from '../capture/index.ts'
import type { Computer, IdMap, LiveBridge, ParamRenames, Shadow } from '../live/index.ts'
import type { FolderLedgerPort } from './folder-ledger-port.ts'
import type { Problem } from './problems.ts'
import type { SharedSwitches } from './shared-switches.ts'

/** What one command wrote into Live. */
export interface LiveWrite {
  docId: string
  /** Document keys. */
  keys: string[]
  /** The command loaded contents or a file. */
  loads: boolean
}

export type InStep = <Result>(share: () => Result) => Result

/** Shared by reference and changed in place. Ids are document ids unless a member says otherwise. */
export interface SharedState {
  /** Live ids of objects that the session refused: they stay in this Live and are never removed. */
  readonly localOnly: Set<string>
  /** Live ids of objects that have no place in the session: never shared, and written over or removed. */
  readonly unpaired: Set<string>
  /** Nodes whose last write into Live failed, with the node's signature at that moment. */
  readonly failed: Map<string, string>
  readonly notesMadeHere: Set<string>
  readonly clipsMadeHere: Set<string>
  /** Objects that this Live made from the session, with the time their create was first sent. */
  readonly clipsFromSession: Map<string, number>
  /**
   * By Live id, until Live's next report: what the person may have changed while Live carried out the session's
   * changes, with the values that Live was given. Only if that report repeats it did they, and Live hasn't refused those.
   */
  readonly changedInMaking: Map<string, ReadonlyMap<string, Json>>
  /** The file path given to Live in the create of a clip. */
  readonly clipPaths: Map<string, string>
  /** Devices that Live reloads or reloaded, each until the given time. */
  readonly reloadedDevices: Map<string, number>
  /** Nodes whose changes wait for the person's pause. */
  readonly pauseWaits: Set<string>
  /** Devices whose plug-in isn't installed on this computer. */
  readonly lackedPlugins: Set<string>
  readonly status: {
    /** Live is paired with the document. While false nothing is written into Live or shared from it. */
    ready: boolean
    /** Wall time of the last change of Live's Set. */
    changedAt: number
  }
}

export const createSharedState = (): SharedState => ({
  localOnly: new Set(),
  unpaired: new Set(),
  failed: new Map(),
  notesMadeHere: new Set(),
  clipsMadeHere: new Set(),
  clipsFromSession: new Map(),
  changedInMaking: new Map(),
  clipPaths: new Map(),
  reloadedDevices: new Map(),
  pauseWaits: new Set(),
  lackedPlugins: new Set(),
  status: { ready: false, changedAt: 0 },
})

/** What the other workers tell and ask `Capture`. */
export type CapturePort = Pick<
  Capture,
  | 'awaitsCreate'
  | 'contentsLoadEnded'
  | 'contentsLoadedOver'
  | 'contentsNoted'
  | 'delaysLoad'
  | 'sharing'
  | 'soundTold'
  | 'structureApplied'
>

export interface SyncContext extends SharedState {
  readonly computer: Computer
  /** The computer's. */
  readonly clock: Clock
  readonly bridge: LiveBridge
  readonly client: SyncClient
  readonly shadow: Shadow
  readonly ids: IdMap
  readonly renames: ParamRenames
  readonly log: Logger
  readonly switches: SharedSwitches
  readonly folder: FolderLedgerPort
  readonly capture: CapturePort

  /**
   * The only way for a worker's operation into the session. `making`: keys that Live may have set by
   * itself while loading the object. `theirs`: it is the person's, also during a build. `inside`: keys
   * that are edits inside a device whose contents a conflict previews.
   */
  readonly submit: (
    op: DocOp,
    kind?: OpKind,
    making?: readonly string[],
    theirs?: boolean,
    inside?: readonly string[],
  ) => void
  /** The Reconciler swaps this for a while: call it through the context and never keep a copy. */
  problem: (problem: Problem) => void
  /** What was reported is over: the person needn't read it any more. */
  readonly solved: (problem: Problem) => void
  /** A line for Live's status bar, throttled. */
  readonly notify: (text: string, ofOthers?: boolean) => void
  readonly flash: (by: { name: string; color: string }, targets: readonly FlashTarget[]) => void
  /** Live's audio output latency in milliseconds; 0 when unknown. */
  readonly outputLatency: () => number

  /** What Live tells at this moment counts to the person's step of now, also when `share` submits it later. */
  readonly stepNow: () => InStep

  /** Milliseconds since the person last worked in Live; null when Live doesn't report input. */
  readonly personAgo: () => number | null
  /** Milliseconds since the person last held a control; null when Live doesn't report input. */
  readonly handAgo: () => number | null
  /** Milliseconds since they last grabbed one. */
  readonly grabAgo: () => number
  /** The session is being written into Live for the first time after an adoption. */
  readonly building: () => boolean
  /** The session stands in Live, though the build may still be checking that. */
  readonly broughtIn: () => boolean
  /** Milliseconds since the last build ended; null during a build, undefined when none has ended. */
  readonly builtAgo: () => number | null | undefined
  readonly madeInBuild: (docId: string) => boolean

  /** Called by the Reconciler after Live answered a batch of commands. */
  readonly wroteInto: (writes: readonly LiveWrite[]) => void
  /** Keeps a value that Live reports inside a previewed device with this person's version. */
  readonly keepInside: (docId: string, key: string, value: Json) => 'theirs' | 'has' | 'kept' | null
  readonly contentsPreviewed: (docId: string) => boolean
  /** An open conflict previews this peer's version of a value that the script's helper reads. */
  readonly recordCarried: (docId: string) => boolean
  /** Merges values that the person changed before Live's first report as their own. */
  readonly firstReadMine: (docId: string, props: Props) => void
  /** A return kept this key or file slot in Live without sharing it. */
  readonly kept: (docId: string, key: string) => boolean
  /** Arrangement automation works on Live's memory, so keys with lanes are left to it. */
  readonly lanesLive?: () => boolean

  /** Of a lane or an envelope that isn't in the mirror: what Live has there. */
  readonly pointsInLive: (docId: string) => Point[] | undefined
  /** The person's contents of a device gave way to a collaborator's, and are about to be loaded over. */
  readonly contentsGaveWay: () => void
}

export const isViewer = ({ client }: Pick<SyncContext, 'client'>): boolean =>
  client.role === 'viewer'
