// How what this Live holds of a device's files stands to what the session has of them. Whoever records,
// replaces, compares or sends a device's contents asks here first.
import { nestedSoundKey } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { LiveNode } from '../live/index.ts'
import type { AppliedContents, PresetManager, PresetRecords } from './content-managers.ts'
import {
  CONTENTS,
  NO_BLOB,
  NO_LOOP,
  fileHash,
  loopEdits,
  sessionHasBlob,
  sessionHasLoop,
  textProp,
} from './content-words.ts'
import type { PluginKnobs } from './plugin-state-manager.ts'
import { innerPlugins, innerSlot } from './plugin-words.ts'

/** As of two branches: both at once when changes have crossed. */
export interface Standing {
  /** The person changed it here, and the session doesn't have that yet. */
  ahead: boolean
  /** This Live has yet to take the session's version, or took it only in part. */
  behind: 'wholly' | 'partly' | false
}

export interface HeldPreset extends Pick<Standing, 'behind'> {
  /** False for what came with the Set, which was paired as the session's: this run never loaded it. */
  isKnown: boolean
}

type Presets = Pick<PresetManager, 'records' | 'canReload' | 'wants'>

export interface ContentManagers {
  presets: Presets
  plugins: AppliedContents & { readonly knobs: Pick<PluginKnobs, 'touchedSince'> }
  blobs: AppliedContents
  loops?: AppliedContents | undefined
}

/** How the preset that the device was last given stands to the session's. */
export function heldPreset(records: PresetRecords, { id, props }: DocNode): HeldPreset {
  const [sha, loaded] = [fileHash(props.preset), records.loadedOf(id)]
  const isKnown = loaded !== undefined
  if (sha === null || !isKnown) return { behind: false, isKnown }
  if (loaded !== sha) return { behind: 'wholly', isKnown }
  const isPart =
    records.isShort(id, sha) || records.newerOf(id) || records.partialOf(id)?.sha === sha
  return { behind: isPart && 'partly', isKnown }
}

/** Of a device's contents: of a rack all that is inside, apart from the plug-ins' own sounds. */
export function presetStanding(
  presets: Presets,
  node: DocNode,
  live: LiveNode | undefined,
): Standing & HeldPreset {
  const [word, known] = [textProp(live, CONTENTS), presets.records.knownOf(node.id)?.digest]
  const isShared = live !== undefined && presets.canReload && presets.wants(live)
  return {
    ahead: isShared && word !== undefined && known !== undefined && word !== known,
    ...heldPreset(presets.records, node),
  }
}

/** What the session has of a slot: the file, or what stands for none, and Live's word for it there. */
export interface SessionFile {
  file: string | null
  word?: string | undefined
}

/** `word`: Live's for what it holds now. `edits`: the part of a word that only an edit changes. */
export function fileStanding(
  manager: Pick<AppliedContents, 'knownOf' | 'appliedOf'>,
  slot: string,
  word: string | undefined,
  session: SessionFile,
  edits = (said: string): string => said,
): Standing {
  if (word !== undefined && word === session.word) return { ahead: false, behind: false }
  const known = manager.knownOf(slot)
  return {
    ahead: word !== undefined && known !== undefined && edits(word) !== edits(known),
    behind: session.file !== null && manager.appliedOf(slot) !== session.file && 'wholly',
  }
}

export const blobStanding = (
  blobs: AppliedContents,
  { id, props }: DocNode,
  live: LiveNode,
): Standing =>
  fileStanding(blobs, id, textProp(live, '_blobsig'), {
    file: sessionHasBlob(props) ? (fileHash(props.blob) ?? NO_BLOB) : null,
    word: textProp({ props }, 'blobSig'),
  })

export const loopStanding = (
  loops: AppliedContents,
  { id, props }: DocNode,
  live: LiveNode,
): Standing => {
  const file = sessionHasLoop(props) ? (fileHash(props.loop) ?? NO_LOOP) : null
  return fileStanding(loops, id, textProp(live, '_loop'), { file }, loopEdits)
}

export const soundStanding = (
  plugins: AppliedContents,
  { id, props }: DocNode,
  live: LiveNode,
): Standing =>
  fileStanding(plugins, id, textProp(live, '_pstate'), {
    file: fileHash(props.pluginState),
    word: textProp({ props }, 'pluginSig'),
  })

/** Of the plug-ins in Live, on a track or inside a rack, with whether the person is at them. */
function* soundStandings(
  plugins: ContentManagers['plugins'],
  node: DocNode,
  live: LiveNode,
): Generator<Standing & { byHand: boolean }> {
  if (!plugins.available) return
  const byHand = (slot: string, isOpen: boolean): boolean =>
    isOpen || plugins.knobs.touchedSince(slot)
  if (live.props._pmissing !== true) {
    const isOpen = live.props._pedit === true
    yield { ...soundStanding(plugins, node, live), byHand: byHand(node.id, isOpen) }
  }
  const sig = textProp(live, '_nsig') ?? ''
  for (const { path, value, missing, held, editor } of innerPlugins(live)) {
    // What is held off is silent, and the session's sound plays in its place.
    if (missing || held) continue
    const session = {
      file: fileHash(node.props[nestedSoundKey(sig, path, 's')]),
      word: textProp(node, nestedSoundKey(sig, path, 'v')),
    }
    const slot = innerSlot(node.id, path)
    yield { ...fileStanding(plugins, slot, value, session), byHand: byHand(slot, editor) }
  }
}

/** Whether the device plays something else than the session has. */
export function playsOther(
  { presets, plugins, blobs, loops }: ContentManagers,
  node: DocNode,
  live: LiveNode,
): boolean {
  // A plug-in that changes by itself is always ahead: that counts only while the person is at it.
  const sounds = soundStandings(plugins, node, live)
  return (
    presetStanding(presets, node, live).behind !== false ||
    sounds.some(({ ahead, behind, byHand }) => behind !== false || (ahead && byHand)) ||
    (blobs.available && blobStanding(blobs, node, live).behind !== false) ||
    (loops?.available === true && loopStanding(loops, node, live).behind !== false)
  )
}
