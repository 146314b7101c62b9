// For each kind of shared file: the document's keys that hold it, and Live's word for it.
import { isNestedSoundKey, isPluginKnobKey, nestedSoundKey } from '@vantoro/core'
import { CONTENTS, innerPlugins, textProp } from '../../context/index.ts'
import type { InnerPlugin, ShareKind } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'

export interface ShareKeys {
  /** Holds the `FileRef`. */
  file: string
  /** Travel with it. */
  with: string[]
  /** Further keys that a share clears, and that a withdrawal restores where the node has none. */
  also?: (key: string) => boolean
}

const KINDS: Record<ShareKind, ShareKeys & { word?: string }> = {
  sound: {
    file: 'pluginState',
    with: ['pluginSig', 'pluginBase'],
    also: isPluginKnobKey,
    word: '_pstate',
  },
  blob: { file: 'blob', with: ['blobSig'], word: '_blobsig' },
  // A Looper's word counts recordings in one Live: it says nothing about the loop itself.
  loop: { file: 'loop', with: ['loopSig'] },
  preset: { file: 'preset', with: ['presetFiles'], also: isNestedSoundKey, word: CONTENTS },
  groove: { file: 'file', with: [] },
  sample: { file: 'file', with: [], word: '_path' },
}

/** The signature of a rack's inner layout; empty until Live has read it. */
export const rackSig = (live: LiveNode | undefined): string => textProp(live, '_nsig') ?? ''

export const innerAt = (live: LiveNode, path: string | undefined): InnerPlugin | undefined =>
  innerPlugins(live).find((inner) => inner.path === path)

export function shareKeys(
  kind: ShareKind,
  path: string | undefined,
  live: LiveNode | undefined,
): ShareKeys {
  if (kind !== 'sound' || path === undefined) return KINDS[kind]
  const sig = rackSig(live)
  return { file: nestedSoundKey(sig, path, 's'), with: [nestedSoundKey(sig, path, 'v')] }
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
