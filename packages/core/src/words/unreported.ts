// Property changes that nobody made by hand, or that say nothing to a musician.
import type { DocNode } from '../document/index.ts'
import {
  PASSAGE_PREFIX,
  SONG_DOC_KEYS,
  isClipCopyKey,
  isNoteToolKey,
  isRenderKey,
  isStacksChordsKey,
  parseNestedSoundKey,
} from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { PropertyChange } from './property-lines.ts'

/** What a plug-in's sound needs besides itself. */
const CONTENT_KEYS: ReadonlySet<string> = new Set(['pcontent', 'pshare'])

/** Of a plug-in inside a rack: its kind, its name and what it needs. Its sound is reported. */
const NESTED_SOUND_NOTES = 'knc'

/** Keys whose first value Live reports by itself, some time after the Set was opened. */
export function isReportedLate(type: NodeType, key: string): boolean {
  if (type === 'song') {
    return isNoteToolKey(key) || isStacksChordsKey(key) || SONG_DOC_KEYS.has(key)
  }
  return type === 'clip' && (key === 'fades' || key === 'onsets' || key.startsWith('ws:'))
}

export function isUnreported(node: DocNode, { key, prev }: PropertyChange): boolean {
  if (key.startsWith(PASSAGE_PREFIX)) return true
  if (prev === undefined && isReportedLate(node.type, key)) return true
  if (node.type === 'clip') return isRenderKey(key) || isClipCopyKey(key)
  if (node.type !== 'device') return false
  const nested = parseNestedSoundKey(key)
  return CONTENT_KEYS.has(key) || (nested !== null && NESTED_SOUND_NOTES.includes(nested.what))
}
