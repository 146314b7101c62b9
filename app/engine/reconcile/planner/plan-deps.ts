// The planner's inputs. Every callback answers at once; one that is absent means "no".
import type { Doc, DocNode, FileRef, Json } from '@vantoro/core'
import type {
  HeldPreset,
  BlobPlan,
  GroovePlan,
  InnerPluginPlan,
  LoopPlan,
  PresetPlan,
} from '../../context/index.ts'
import type { HeldKeys, IdMap, LiveNode, ParamRenames, Shadow } from '../../live/index.ts'

type Maybe<T> = T | null | undefined
type Has = Pick<ReadonlySet<string>, 'has'>

/** What this Live's Remote Script can do. */
export interface Abilities {
  /** Make and dissolve group tracks, and drag tracks. */
  structure?: boolean
  retype?: boolean
  takeMoves?: boolean
  sceneMoves?: boolean
  returnMoves?: boolean
  links?: boolean
  pluginLoad?: boolean
  maxLoad?: boolean
  /** Its own module writes the envelopes that Live's interface doesn't reach. */
  clipEnvelopes?: boolean
  /** Move Arrangement clips between tracks. */
  clipTracks?: boolean
  groovePool?: boolean
  /** Clear a clip's groove. */
  clipGroove?: boolean
  grooveIds?: boolean
  deviceSamples?: boolean
}

/** Files, and what devices hold beyond their knobs. */
export interface ContentDeps {
  /** Null while the file isn't here. */
  filePath: (ref: FileRef) => Maybe<string>
  /** The SHA-256 of the storage's copy at this path; null for any other file. */
  copyOf?: (path: string) => Maybe<string>
  /** A device's own sample counts as the document's file. Absent: it does. */
  ownSample?: (docId: string, path: string, ref: FileRef) => boolean
  /** A clip's own file differs from the document's. */
  ownDiffers?: (docId: string, path: string, ref: FileRef) => boolean
  presets?: (dn: DocNode) => Maybe<PresetPlan>
  /** A person chose this output of a chain, in a device that is made from a preset. */
  routeEdited?: (docId: string, key: string) => boolean
  /** Absent where this Live can't load a preset into a device that it has. */
  heldPreset?: (dn: DocNode) => HeldPreset
  presetHold?: (dn: DocNode) => Maybe<'wait' | 'heal'>
  clipCopy?: (dn: DocNode) => Maybe<{ path: string; sha: string }>
  pluginState?: (dn: DocNode, ln: LiveNode) => Maybe<InnerPluginPlan['plan']>
  pluginStateInner?: (dn: DocNode, ln: LiveNode) => readonly InnerPluginPlan[]
  /** True once when a device's knobs are to be written again after a state load. */
  resound?: (docId: string) => boolean
  /** A knob inside a rack was turned under its key in a former layout. Absent: each was. */
  formerKnob?: (docId: string, key: string) => boolean
  /** The plug-in moves this knob by itself. */
  moving?: (docId: string, key: string) => boolean
  blob?: (dn: DocNode, ln: LiveNode) => Maybe<BlobPlan>
  loop?: (dn: DocNode, ln: LiveNode) => Maybe<LoopPlan>
  grooveFile?: (dn: DocNode) => Maybe<GroovePlan>
}

/** This Live's edition and version beside the other peers'. */
export interface EditionDeps {
  linksLimited?: boolean
  /** The `linkSignature`s of links that Live refused. */
  linkRefused?: Has
  devicesOff?: Has
  editionLabel?: string
  closesBox?: boolean
  liveVersion?: string
  otherLives?: readonly string[]
  alone?: boolean
  /** Keys of the notices that were told already. */
  editionTold?: Has
  paramTold?: Has
  renames?: ParamRenames
  /** The Live that wrote the knob of a device in a rack lists that class's parameters as this one does. */
  nestedLayout?: (docId: string, key: string, deviceClass: string) => boolean
}

export interface PlanDeps extends Abilities, ContentDeps, EditionDeps {
  doc: Doc
  shadow: Shadow
  ids: IdMap
  /** Live ids of objects that stay in this Live only. */
  localOnly: Has
  /** The `signature` that a node had when its last command failed. */
  failed: Pick<ReadonlyMap<string, string>, 'get' | 'has'>
  held?: HeldKeys
  /** Tracks that this Live can't turn into the session's kind: a new one takes their place. */
  toRemake?: Has
  /** This Live has no room for the track, return or scene that the node is in. */
  isInRoomless?: (docId: string) => boolean
  /** The device may not be in this Live. */
  keptOut?: (docId: string) => boolean
  /** The person kept their own version of this key or content slot. */
  kept?: (docId: string, slot: string) => boolean
  /** Arrangement automation is written into Live, so its keys are left to it. */
  lanesLive?: () => boolean
  /** Live may still derive this name by itself. */
  nameSettles?: (docId: string, name: string) => boolean
  /** Live was given this name before, and goes on showing the one that it derives. Called before each write. */
  nameTried?: (docId: string) => boolean
  nameSettled?: (docId: string) => void
  /** Live shows the name that the document should have. */
  nameBehind?: (docId: string, name: string) => void
  /** A collaborator froze the track a moment ago. */
  freezeWaits?: (docId: string) => boolean
  /** The track was unfrozen too often: it stays frozen. */
  thawLimit?: (docId: string) => boolean
  /** What the person gave this key, when the session hears of it only in a moment. */
  heldBack?: (docId: string, key: string) => Json | undefined
  /** The Set must be saved before a track is frozen. */
  saveFirst?: () => boolean
  /** The greater number wins a lane, a track, or a locator's beat. */
  clipOrder?: (docId: string) => number
  singleOrder?: (docId: string) => number
  /** The clip is made whatever it covers. */
  cutUntold?: (docId: string) => boolean
  /** The person is at work: changes of devices and tracks wait. */
  pause?: boolean
  /** Only removals of tracks wait. */
  pauseRemovals?: boolean
  /** Others have moved clips while Live records into the Arrangement: that stays as it is until the take ends. */
  staysForTake?: boolean
  /** Live ids of the devices that were switched off for their delete. */
  silenced?: Has
  /** For the log: the name of the rule by which a key isn't written. */
  leftOut?: (docId: string, key: string, rule: string) => void
}
