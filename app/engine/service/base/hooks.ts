// What the central flows ask of flows further down the list. Each puts itself here when it is made, and
// all are made before anything starts.
import type { LinkParts, PassageHost } from '../../access/index.ts'
import type { Welcome } from '../../live/index.ts'
import type { PlaceMissing, RelayStart, SessionCheck } from '../../storage/index.ts'
import type { PrivateKey } from '../records/records.ts'
import type { JoinPlan } from '../starting/link-check.ts'
import type { LinkPreview } from '../types/index.ts'

export interface ServiceHooks {
  storage: StorageHook
  storagePass: StoragePassHook
  script: ScriptHook
  player: PlayerHook
  switcher: SwitchHook
  resume: ResumeHook
  privateHosting: PrivateHostingHook
  /** Asks a private session's passage for its host; null when it doesn't say. */
  hostThere: (link: LinkParts) => Promise<boolean | null>
  /** Drops the folders that content checks may never read, and writes the rest canonically. */
  cleanContentFolders: (folders: string[]) => string[]
}

export interface StorageHook {
  /** "move", another word while a place is being chosen, or null. */
  readonly placeChanging: string | null
  /** As last known. */
  readonly missing: PlaceMissing | null
  missingNow(probe?: boolean): Promise<PlaceMissing | null>
  movedDrive(): string | null
  /** Where the files really are. */
  location(): string
}

/** The account's side of its online storage. Without it nobody is signed in. */
export interface StoragePassHook {
  signedIn(): boolean
  /** Fails with a `code` of "sign_in_required", "offline" or "not_found" where that is the reason. */
  pass(fresh: boolean): Promise<string>
}

export interface ScriptHook {
  /** Whether the files that Live's script reports are known to differ from this app's own. */
  differs(reported: Welcome['files']): boolean
}

export interface PlayerHook {
  /** Sessions wait for this version's Player. */
  playerHeld(): boolean
  /** A Live that ran while a new Player was put in still runs. */
  awaitsRestart(): boolean
}

/** The session that ran when the app was updated or crashed. */
export interface ResumeHook {
  waits(): boolean
  /** Finds out whether the last run was cut short, and begins to wait for Live. */
  takeResume(): Promise<void>
  /** Something that held it back is gone. */
  resumeIfAsked(): void
}

/** Opens a session's own Set in Live, or a new one, before it is joined. */
export interface SwitchHook {
  /** Ends a switch in any stage. */
  endSwitch(): void
  /** Ends a switch that waits for a host. */
  endWait(): void
  openRecent(room: string): Promise<void>
  /** Asks first, where a link leads to another address than the session of its id had. */
  asksAddress(link: LinkParts, join: () => Promise<void>): Promise<boolean>
  /** The Set in which this session was joined before. */
  locateSessionSet(room: string): Promise<string | null>
  /** Whether the person is asked if the song went on in another Set, before a new one is made. */
  asksOfOtherSet(room: string): Promise<boolean>
  canMakeSet(welcome: Welcome): Promise<boolean>
  /** A copied link to this room isn't worth offering. */
  notOffered(room: string): boolean
  /** What joining would do while Live doesn't run. */
  startingPlan(link: LinkParts): Promise<LinkPreview['opens'] | null>
  joinStartingLive(text: string): Promise<void>
  joinInOtherSet(
    text: string,
    found: SessionCheck,
    plan: Exclude<JoinPlan, { kind: 'into' }>,
    welcome: Welcome,
  ): Promise<void>
}

export interface PrivateHosting {
  /** The public relay that the passage crosses. */
  relay: string
  key: PrivateKey
  address: string
}

export interface PrivateHostingHook {
  /** With a new key pair. */
  create(relay: string): PrivateHosting
  /** Starts the passage to the built-in relay. */
  openPassage(hosting: PrivateHosting, room: string, relay: RelayStart): PassageHost
}
