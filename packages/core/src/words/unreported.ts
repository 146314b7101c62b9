// Property changes that nobody made by hand, or that say nothing to a musician.
import type { Doc, DocChange, DocNode } from '../document/index.ts'
import {
  PASSAGE_PREFIX,
  SONG_DOC_KEYS,
  isClipCopyKey,
  isNestedSoundKey,
  isNoteToolKey,
  isObjectSettingKey,
  isRenderKey,
  isStacksChordsKey,
  parseNestedSoundKey,
} from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { PropertyChange } from './property-lines.ts'

/** What a plug-in's sound needs besides itself. */
const CONTENT_KEYS: ReadonlySet<string> = new Set(['pcontent', 'pshare'])

const HEAL_KEYS = ['preset', 'presetFiles', 'presetSig']
/** What follows a new device once its maker's Live has written it to a file. */
const FOLLOWING_KEYS: ReadonlySet<string> = new Set(
  HEAL_KEYS.concat(
    'pluginState',
    'pluginId',
    'pluginSig',
    'pluginBase',
    'pcontent',
    'blob',
    'blobSig',
  ),
)

/** Of a plug-in inside a rack: its kind, its name and what it needs. Its sound is reported. */
const NESTED_SOUND_NOTES = 'knc'

/** A new return gives every track and return a send to it, and no new track is frozen: nobody did that. */
const isGiven = ({ key, value }: PropertyChange): boolean =>
  key.startsWith('send:') || (key === 'frozen' && value === false)

/** Keys whose first value Live reports by itself, some time after the object came or the Set was opened. */
function isReportedLate(type: NodeType, key: string): boolean {
  if (type === 'song') {
    return isNoteToolKey(key) || isStacksChordsKey(key) || SONG_DOC_KEYS.has(key)
  }
  if (type === 'clip' && (key === 'fades' || key.startsWith('ws:'))) return true
  return type !== 'note' && key !== 'link' && isObjectSettingKey(type, key)
}

/** The changes that somebody made; `doc` is the document after them. */
export function reportedChanges(doc: Doc, changes: readonly DocChange[]): DocChange[] {
  const healed = new Set(
    changes.flatMap((change) =>
      change.kind === 'set' && change.key === 'presetSig' ? change.id : [],
    ),
  )
  return changes.filter((change) => {
    if (change.kind !== 'set') return true
    if (healed.has(change.id) && HEAL_KEYS.includes(change.key)) return false
    const node = doc.get(change.id)
    return !node || !isUnreported(node, change)
  })
}

function isUnreported(node: DocNode, change: PropertyChange): boolean {
  const { key, prev } = change
  if (key.startsWith(PASSAGE_PREFIX)) return true
  if (prev === undefined && (FOLLOWING_KEYS.has(key) || isNestedSoundKey(key))) return true
  if (prev === undefined && (isGiven(change) || isReportedLate(node.type, key))) return true
  if (node.type === 'clip') return isRenderKey(key) || isClipCopyKey(key)
  if (node.type !== 'device') return false
  const nested = parseNestedSoundKey(key)
  return CONTENT_KEYS.has(key) || (nested !== null && NESTED_SOUND_NOTES.includes(nested.what))
}
