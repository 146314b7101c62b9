// Sets and presets are gzipped XML. They may come from a peer, so their unzipped size is bounded.
import { closeSync, openSync, readSync } from 'node:fs'
import { constants, gunzipSync } from 'node:zlib'
import { errorCode } from '@vantoro/core'
import { assertLiveXml } from './live-xml.ts'

/** The longest text that fits one string. */
const MAX_UNZIPPED = 2 ** 29 - 24

export class UnzipsTooLarge extends RangeError {
  override readonly name = 'UnzipsTooLarge'
  readonly limit: number

  constructor(limit: number) {
    super(`it unzips to more than ${Math.floor(limit / 2 ** 20)} MB, the most Vantoro can read`)
    this.limit = limit
  }
}

export const isGzip = (bytes: Uint8Array): boolean =>
  bytes.length > 2 && bytes[0] === 0x1f && bytes[1] === 0x8b

export function gunzipBounded(bytes: Uint8Array, limit = MAX_UNZIPPED): Buffer {
  try {
    return gunzipSync(bytes, { maxOutputLength: limit })
  } catch (error) {
    throw errorCode(error) === 'ERR_BUFFER_TOO_LARGE' ? new UnzipsTooLarge(limit) : error
  }
}

function unzipped(bytes: Uint8Array, limit: number): Buffer {
  if (isGzip(bytes)) return gunzipBounded(bytes, limit)
  if (bytes.length > limit) throw new UnzipsTooLarge(limit)
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
}

/** Of a Set that this computer's Live saved. */
export const readAls = (bytes: Uint8Array): string => unzipped(bytes, MAX_UNZIPPED).toString()

/** Of a file that may have come from another computer: what Live wouldn't have written is refused. */
export function readSharedXml(bytes: Uint8Array, limit = MAX_UNZIPPED, mostTags?: number): string {
  const plain = unzipped(bytes, limit)
  assertLiveXml(plain, mostTags)
  return plain.toString()
}

/** A file's first characters, which take no more than as many bytes of it. */
export function readXmlHead(path: string, length: number): string {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(length)
    const bytes = start.subarray(0, readSync(file, start, 0, length, 0))
    const plain = isGzip(bytes) ? gunzipSync(bytes, { finishFlush: constants.Z_SYNC_FLUSH }) : bytes
    return plain.toString('utf8', 0, length)
  } finally {
    closeSync(file)
  }
}
