// Sets and presets are gzipped XML. They may come from a peer, so their unzipped size is bounded.
import { gunzipSync } from 'node:zlib'
import { errorCode } from '@vantoro/core'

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

/** The bytes as UTF-8 text, unzipped first if they are gzip. */
export function gunzipText(bytes: Uint8Array, limit = MAX_UNZIPPED): string {
  const plain = isGzip(bytes) ? gunzipBounded(bytes, limit) : bytes
  return Buffer.from(plain.buffer, plain.byteOffset, plain.length).toString('utf8')
}

export const readAls = (bytes: Uint8Array): string => gunzipText(bytes)
