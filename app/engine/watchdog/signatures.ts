// The signature of what the document holds of an object, and the claim that names a shared copy.
import { canonicalJson, compareText, isClipCopyKey, isFileRef, isRenderKey } from '@vantoro/core'
import type { Doc, DocNode, FileRef, Props } from '@vantoro/core'
import { sha256Hex } from '../live/index.ts'
import { DEVICE_LOOK_VERSION } from './tables/device-classes.ts'

export interface Signatures {
  /** Of the synced keys. Two copies are compared only where these are equal. */
  dx: string
  live: string
  untracked: string
}

export interface WatchClaim extends Signatures {
  text: string
  file: FileRef
}

const NOT_SIGNED = new Set(['preset', 'presetFiles', 'presetSig'])
const CLAIM = /^([0-9a-f]{12}):([0-9a-f]{8}):([0-9a-f]{16}):([0-9a-f]{16})$/

const without = (props: Props, isLeftOut: (key: string) => boolean): Props =>
  Object.fromEntries(Object.entries(props).filter(([key]) => !isLeftOut(key)))

export function docSig({ props }: DocNode): string {
  const signed = without(props, (key) => NOT_SIGNED.has(key))
  return sha256Hex(DEVICE_LOOK_VERSION + canonicalJson(signed)).slice(0, 8)
}

export function clipDocSig(doc: Doc, clip: DocNode): string {
  const signed = without(clip.props, (key) => isRenderKey(key) || isClipCopyKey(key))
  const children = [...doc.children(clip.id, 'note'), ...doc.children(clip.id, 'envelope')]
    .sort((a, b) => compareText(a.id, b.id))
    .map(({ type, id, props }) => [type, id, props])
  return sha256Hex(canonicalJson([signed, children])).slice(0, 8)
}

export const claimKeys = ({ type }: DocNode): [file: string, claim: string] =>
  type === 'clip' ? ['copy', 'copySig'] : ['preset', 'presetSig']

export function newClaim(file: FileRef, { dx, live, untracked }: Signatures): WatchClaim {
  return {
    text: [file.sha256.slice(0, 12), dx, live, untracked].join(':'),
    file,
    dx,
    live,
    untracked,
  }
}

/** A claim counts only while the file that it names stands beside it. */
export function claimOf(node: DocNode | undefined): WatchClaim | undefined {
  const [file, text] = node ? claimKeys(node).map((key) => node.props[key]) : []
  const fields = typeof text === 'string' && CLAIM.exec(text)
  if (!fields || !isFileRef(file) || !file.sha256.startsWith(fields[1]!)) return undefined
  return newClaim(file, { dx: fields[2]!, live: fields[3]!, untracked: fields[4]! })
}

export const holds = (claim: Signatures, look: Signatures): boolean =>
  claim.dx === look.dx ? claim.live === look.live : claim.untracked === look.untracked
