// Marker keys that the script adds to a device once it has read one part of it: the app writes the
// settings of that part only then.
import type { Props } from '../set/objects.ts'
import { blobDigest } from './contents.ts'

const MAPS: Props = { _nmread: 1, _nmload: 1 }
const EMPTY = new Uint8Array()

const SIGNS: readonly (readonly [className: RegExp, signs: Props])[] = [
  [/GroupDevice$/, { ...MAPS, _mvread: 1, _zread: true }],
  [/^(?:Au)?PluginDevice$/, { _pcfg: true, _knobs: true }],
  [/^MxDevice/, { _mxread: true, _mpsig: '00000001', _blobsig: blobDigest(EMPTY) }],
  [/^OriginalSimpler$/, { _zsig: '00000001', _multisample: false }],
  [/^Looper$/, { _loop: '0:0' }],
]

export const readMarkers = (className: string): Props =>
  SIGNS.find(([pattern]) => pattern.test(className))?.[1] ?? {}

/** Keys that arrive with the first read of a device, not with the device itself. */
export const isLateKey = (key: string): boolean =>
  /^_(?:n[a-z]+|pstate|pcfg|knobs|mxread|mpsig|mvread|z[a-z]+|blobsig|loop|digest)$/.test(key)
