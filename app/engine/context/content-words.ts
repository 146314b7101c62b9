// Live's words (short signatures) for a rack's contents, a Max device's data and a Looper's loop, and
// the document's keys for the same.
import { isFileRef } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { contentsShape } from '../live/index.ts'
import type { LiveNode } from '../live/index.ts'

export { contentsShape }

/** The SHA-256 of a `FileRef`; null for any other value. */
export const fileHash = (value: unknown): string | null => (isFileRef(value) ? value.sha256 : null)

/** A prop of either side's node, when it is a text. */
export function textProp(
  node: Pick<LiveNode, 'props'> | undefined,
  key: string,
): string | undefined {
  const value = node?.props[key]
  return typeof value === 'string' ? value : undefined
}

/** The device's word that changes whenever what it holds changes. */
export const CONTENTS = '_digest'
/** How long a device settles after a preset was loaded into it. */
export const LOAD_SETTLE_MS = 6000
/** The key that says where a rack's chain sends its audio. */
export const AUDIO_TO_RE = /^c:\d+:z\.audio_to$/

export const contentsShapeLoaded = (word: string): string =>
  contentsShape(word).replace(/~m\d+|:[rpb][0-9a-f]{8}/g, '')
/** The part that follows the data of the Max devices inside. */
export const contentsBlobs = (word: string): string => /:b[0-9a-f]{8}/.exec(word)?.[0] ?? ''
export const contentsWithoutBlobs = (word: string): string => word.replace(/:b[0-9a-f]{8}/g, '')

export const EMPTY_BLOB_SIG = '00000000:0'
/** Stands for a file's SHA-256 where the session emptied a blob. */
export const NO_BLOB = 'no blob'

export const isEmptiedBlob = (props: Props): boolean =>
  !isFileRef(props.blob) && props.blobSig === EMPTY_BLOB_SIG
export const sessionHasBlob = (props: Props): boolean =>
  isFileRef(props.blob) || isEmptiedBlob(props)

export const EMPTY_LOOP_SIG = 'empty'
/** Stands for a file's SHA-256 where the session cleared a Looper. */
export const NO_LOOP = 'no loop'

export const isEmptiedLoop = (props: Props): boolean =>
  !isFileRef(props.loop) && props.loopSig === EMPTY_LOOP_SIG
export const sessionHasLoop = (props: Props): boolean =>
  isFileRef(props.loop) || isEmptiedLoop(props)
/** The field that changes with an edit in Live, and not with a loop that the session puts in. */
export const loopEdits = (word: string): string => word.split(':', 1)[0]!
export const loopHeld = (word: string): boolean => word.endsWith(':1')

/** A device's name, else its class. */
export const deviceName = (device: Pick<LiveNode, 'props'>, fallback: string): string =>
  textProp(device, 'name') || textProp(device, 'className') || fallback
