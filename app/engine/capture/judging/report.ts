// One upsert of a node that the document holds, with all that the rules want to know about it.
import { SONG_DOC_KEYS, isNodeType, isObjectSettingKey } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { isLateDeviceKey, isLateSongKey } from './key-families.ts'

/** What an upsert reports for the first time. */
export interface FirstSights {
  /** Under Live's names. */
  keys: readonly string[]
  fades: boolean
  /** A clip's warp settings, or the song's own. */
  settings: boolean
  /** A Max device's mappings, those of Max devices inside a rack, a rack's macro variations. */
  references: boolean
  maps: boolean
  variations: boolean
  /** Live finished reading a part of the device: only now can the session's values of it be written. */
  readSign: boolean
}

/** What only the batch knows about one of its upserts. */
export interface BatchFacts {
  /** The mirror's props before the batch; undefined for an object that it didn't hold. */
  before: Props | undefined
  first: FirstSights
  /** The object has another parent. */
  moved: boolean
  inBuild: boolean
}

export interface Report extends BatchFacts {
  /** The session's node. */
  node: DocNode
  /** The mirror's node after the batch, and the props that changed. */
  live: LiveNode
  up: LiveNode
  /** Document keys: reported for the first time, not taken by Live. */
  newKeys: ReadonlySet<string>
  notTaken: ReadonlySet<string>
  /** Document keys that are reported with the value that the mirror had. */
  repeated: ReadonlySet<string>
  /** Document keys that the person changed while Live carried out the session's changes of the object. */
  changedInMaking: ReadonlySet<string>
  fromSession: boolean
  /** A plug-in whose id is known. */
  isPlugin: boolean
  waitsForWarps: boolean
  /** An open conflict previews the device's contents. */
  previewed: () => boolean
}

/** One reported value, under its document key. */
export interface ReportedValue {
  key: string
  value: Json
  session: Json | undefined
  /** An inside key that is seen for the first time since the device's last load. */
  firstInside: boolean
}

const NOTHING_FIRST: FirstSights = {
  keys: [],
  fades: false,
  settings: false,
  references: false,
  maps: false,
  variations: false,
  readSign: false,
}

export const OUTSIDE_A_BATCH: BatchFacts = {
  before: undefined,
  first: NOTHING_FIRST,
  moved: false,
  inBuild: false,
}

const isWarpSetting = (key: string): boolean => key.startsWith('ws:')
const isSongSetting = (key: string): boolean => SONG_DOC_KEYS.has(key)

export function firstSights({ type, props }: LiveNode, before: Props | undefined): FirstSights {
  if (!isNodeType(type)) return NOTHING_FIRST
  const was = before ?? {}
  const unseen = Object.keys(props).filter((key) => was[key] === undefined)
  if (type === 'device') {
    const keys = before ? unseen.filter((key) => key.startsWith('p:') || isLateDeviceKey(key)) : []
    return { ...NOTHING_FIRST, keys, ...readSigns(props, was) }
  }
  if (unseen.length === 0) return NOTHING_FIRST
  const isSetting = type === 'song' ? isSongSetting : isWarpSetting
  return {
    ...NOTHING_FIRST,
    keys: unseen.filter(
      (key) => isObjectSettingKey(type, key) || (type === 'song' && isLateSongKey(key)),
    ),
    fades: unseen.includes('fades'),
    settings: unseen.some(isSetting) && !Object.keys(was).some(isSetting),
  }
}

function readSigns(props: Props, was: Props): Partial<FirstSights> {
  const differs = (sign: string, type: 'string' | 'number'): boolean =>
    typeof props[sign] === type && props[sign] !== was[sign]
  const turnedTrue = (sign: string): boolean => props[sign] === true && was[sign] !== true
  const references = turnedTrue('_mxread')
  const maps = differs('_nmread', 'number')
  const variations = differs('_mvread', 'number')
  const others = differs('_zsig', 'string') || differs('_mpsig', 'string') || turnedTrue('_pcfg')
  return { references, maps, variations, readSign: references || maps || variations || others }
}
