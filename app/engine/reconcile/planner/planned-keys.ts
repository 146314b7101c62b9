// The keys that the planner writes at all. The others travel by commands of their own, or stay in the
// document.
import {
  PASSAGE_PREFIX,
  isClipCopyKey,
  isNestedSoundKey,
  isRenderKey,
  specFor,
} from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { HeldKeys } from '../../live/index.ts'

/** A device's keys that name its contents; not even its "create" carries them. */
export const DEVICE_CONTENT_KEYS: ReadonlySet<string> = new Set([
  'file',
  'preset',
  'presetFiles',
  'presetSig',
  'pluginState',
  'pluginId',
  'pluginSig',
  'pluginBase',
  'pcontent',
])

const UNWRITTEN_DEVICE_KEYS: ReadonlySet<string> = new Set([
  ...DEVICE_CONTENT_KEYS,
  'params',
  'pshare',
  'blob',
  'blobSig',
  'loop',
  'loopSig',
])

/** Sounds and copies that peers make for each other: Live never sees these keys. */
export const isPeersKey = ({ type }: DocNode, key: string): boolean =>
  key.startsWith(PASSAGE_PREFIX) || (type === 'clip' && (isRenderKey(key) || isClipCopyKey(key)))

export function isPlanned(dn: DocNode, key: string, held?: HeldKeys): boolean {
  const spec = specFor(dn.type, key)
  if (!spec || spec.immutable || held?.(dn.type, key) || isPeersKey(dn, key)) return false
  switch (dn.type) {
    case 'clip':
      return key !== 'file' && (key !== 'length' || dn.props.view === 'arrangement')
    case 'device':
      return !UNWRITTEN_DEVICE_KEYS.has(key) && !isNestedSoundKey(key)
    case 'groove':
      return key !== 'file'
    case 'track':
      return key !== 'group' && key !== 'kind'
    default:
      return true
  }
}
