// How what this Live holds of a device's files stands to what the session has of them. Whoever records,
// replaces, compares or sends a device's contents asks here first.
import { nestedSoundKey } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { LiveNode } from '../live/index.ts'
import type { AppliedContents, PresetManager } from './content-managers.ts'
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
import { innerPlugins, innerSlot } from './plugin-words.ts'

/** As of two branches: both at once when changes have crossed. */
export interface Standing {
  /** The person changed it here, and the session doesn't have that yet. */
  ahead: boolean
  /** This Live has yet to take the session's version, or took it only in part. */
  behind: 'wholly' | 'partly' | false
}

type Presets = Pick<PresetManager, 'records' | 'canReload' | 'wants'>

export interface ContentManagers {
  presets: Presets
  plugins: AppliedContents
  blobs: AppliedContents
  loops?: AppliedContents | undefined
}

const EVEN: Standing = { ahead: false, behind: false }

/** A device's contents: of a rack all that is inside, apart from the plug-ins' own sounds. */
export function presetStanding(
  presets: Presets,
  { id, props }: DocNode,
  live: LiveNode | undefined,
): Standing {
  const { records } = presets
  const [sha, loaded] = [fileHash(props.preset), records.loadedOf(id)]
  const [word, known] = [textProp(live, CONTENTS), records.knownOf(id)?.digest]
  const behind = (): Standing['behind'] => {
    // What was never loaded here came with the Set, and was paired as the session's.
    if (sha === null || loaded === undefined) return false
    if (loaded !== sha) return 'wholly'
    const isPart =
      records.isShort(id, sha) || records.newerOf(id) || records.partialOf(id)?.sha === sha
    return isPart && 'partly'
  }
  const isShared = live !== undefined && presets.canReload && presets.wants(live)
  return {
    ahead: isShared && word !== undefined && known !== undefined && word !== known,
    behind: behind(),
  }
}

/** `session`: the file that the session has, if any, and Live's word for it there. */
function fileStanding(
  manager: AppliedContents,
  slot: string,
  word: string | undefined,
  session: { file: string | null; word?: string | undefined },
  edits = (said: string): string => said,
): Standing {
  if (!manager.available || word === undefined || word === session.word) return EVEN
  const known = manager.knownOf(slot)
  return {
    ahead: known !== undefined && edits(word) !== edits(known),
    behind: session.file !== null && manager.appliedOf(slot) !== session.file && 'wholly',
  }
}

/** Of all that the device holds. */
export function standingOf(
  { presets, plugins, blobs, loops }: ContentManagers,
  node: DocNode,
  live: LiveNode,
): Standing {
  const { id, props } = node
  const said = (key: string): string | undefined => textProp(node, key)
  const sound = live.props._pmissing === true ? undefined : textProp(live, '_pstate')
  const blob = sessionHasBlob(props) ? (fileHash(props.blob) ?? NO_BLOB) : null
  const loop = sessionHasLoop(props) ? (fileHash(props.loop) ?? NO_LOOP) : null
  const sig = textProp(live, '_nsig') ?? ''
  const all = [
    presetStanding(presets, node, live),
    fileStanding(plugins, id, sound, {
      file: fileHash(props.pluginState),
      word: said('pluginSig'),
    }),
    fileStanding(blobs, id, textProp(live, '_blobsig'), { file: blob, word: said('blobSig') }),
    loops ? fileStanding(loops, id, textProp(live, '_loop'), { file: loop }, loopEdits) : EVEN,
    ...innerPlugins(live).map(({ path, value, missing }) =>
      fileStanding(plugins, innerSlot(id, path), missing ? undefined : value, {
        file: fileHash(props[nestedSoundKey(sig, path, 's')]),
        word: said(nestedSoundKey(sig, path, 'v')),
      }),
    ),
  ]
  const behind = all.map((one) => one.behind)
  return {
    ahead: all.some(({ ahead }) => ahead),
    behind: behind.includes('wholly') ? 'wholly' : behind.includes('partly') && 'partly',
  }
}
