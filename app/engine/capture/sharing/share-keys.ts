// For each kind of shared file: the document's keys that hold it, and Live's word for it.
import { fileCompanions, isNestedSoundKey, isPluginKnobKey, nestedSoundKey } from '@vantoro/core'
import { CONTENTS, innerAt, textProp } from '../../context/index.ts'
import type { ShareKind } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'

/** Known in place of a word when nobody can tell what Live held before. */
export const UNSURE = ''

export interface ShareKeys {
  /** Holds the `FileRef`. */
  file: string
  /** Travel with it. */
  with: readonly string[]
  /** Further keys that a share clears, and that a withdrawal restores where the node has none. */
  also?: (key: string) => boolean
}

const KINDS: Record<ShareKind, Omit<ShareKeys, 'with'> & { word?: string }> = {
  sound: { file: 'pluginState', also: isPluginKnobKey, word: '_pstate' },
  blob: { file: 'blob', word: '_blobsig' },
  // A Looper's word counts recordings in one Live: it says nothing about the loop itself.
  loop: { file: 'loop' },
  preset: { file: 'preset', also: isNestedSoundKey, word: CONTENTS },
  groove: { file: 'file' },
  sample: { file: 'file', word: '_path' },
}

/** The signature of a rack's inner layout; empty until Live has read it. */
export const rackSig = (live: LiveNode | undefined): string => textProp(live, '_nsig') ?? ''

export function shareKeys(
  kind: ShareKind,
  path: string | undefined,
  live: LiveNode | undefined,
): ShareKeys {
  const isInner = kind === 'sound' && path !== undefined
  const keys = isInner ? { file: nestedSoundKey(rackSig(live), path, 's') } : KINDS[kind]
  return { ...keys, with: fileCompanions(keys.file) }
}

export function shareWord(
  kind: ShareKind,
  path: string | undefined,
  live: LiveNode | undefined,
): string | undefined {
  if (live && kind === 'sound' && path !== undefined) return innerAt(live, path)?.value
  const { word } = KINDS[kind]
  return (word && textProp(live, word)) || undefined
}
