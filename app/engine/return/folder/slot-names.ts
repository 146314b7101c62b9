// The slots whose files need the storage folder: their names in the ledger, and the document's keys that
// belong to each.
import { isPluginKnobKey, nestedSoundKey, parseNestedSoundKey } from '@vantoro/core'
import type { FailedShare, FolderEntry, ShareKind, SoundPlace } from '../../context/index.ts'

export type SlotName = Pick<FailedShare, 'kind' | 'docId' | 'slot'>

export const slotName = (docId: string, kind: ShareKind, slot: string | undefined): SlotName => ({
  kind,
  docId,
  ...(slot !== undefined && { slot }),
})

const WATCHED: Record<ShareKind, readonly string[]> = {
  sound: ['pluginState', 'pluginSig', 'pluginBase'],
  blob: ['blob', 'blobSig'],
  loop: ['loop', 'loopSig'],
  preset: ['preset'],
  groove: ['file'],
  sample: ['file'],
}
const FILE_KEYS: ReadonlySet<string> = new Set([...Object.values(WATCHED).flat(), 'presetFiles'])

export const entryKey = ({ kind, docId, slot = '' }: SlotName): string => `${kind}:${docId}:${slot}`

/** Of a plug-in inside a rack, in one of its layouts. */
export const placeOf = ({ sig, path }: SoundPlace): string => `${sig}:${path}`

/** The key of the same part of a sound at another place. */
export function soundKeyAt({ sig, path }: SoundPlace, key: string): string {
  const inner = parseNestedSoundKey(key)
  return inner ? nestedSoundKey(sig, path, inner.what) : key
}

export function watches(
  { kind, slot, places }: SlotName & Pick<FolderEntry, 'places'>,
  key: string,
): boolean {
  if (kind !== 'sound' || slot === undefined) return WATCHED[kind].includes(key)
  const inner = parseNestedSoundKey(key)
  if (inner?.what !== 's' && inner?.what !== 'v') return false
  return places ? places.includes(placeOf(inner)) : inner.path === slot
}

/** A plug-in's knobs travel with its sound. */
export const knobOver = ({ kind, slot }: SlotName, key: string): boolean =>
  kind === 'sound' && slot === undefined && isPluginKnobKey(key)

export const isFileKey = (key: string): boolean =>
  FILE_KEYS.has(key) || parseNestedSoundKey(key) !== null
