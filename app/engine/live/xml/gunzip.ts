// Sets and presets are gzipped XML. They may come from a peer, so their unzipped size is bounded.
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { createGunzip, createGzip, gunzipSync } from 'node:zlib'
import { errorCode } from '@vantoro/core'

/** The longest text that fits one string. */
export const MAX_UNZIPPED = 2 ** 29 - 24
const PIECE = 2 ** 20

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

/** The same, a piece at a time: a large Set would hold up the event loop. */
export async function unzipAls(bytes: Uint8Array): Promise<string> {
  if (!isGzip(bytes)) return readAls(bytes)
  const pieces = createGunzip({ chunkSize: PIECE }).setEncoding('utf8')
  pieces.end(bytes)
  let text = ''
  for await (const piece of pieces as AsyncIterable<string>) {
    if (text.length + piece.length > MAX_UNZIPPED) throw new UnzipsTooLarge(MAX_UNZIPPED)
    text += piece
  }
  return text
}

/** Also a piece at a time. */
export const zipAls = (xml: string): Promise<Buffer> =>
  buffer(Readable.from(piecesOf(xml)).pipe(createGzip()))

/** Each ends with a line, and so never within a character. */
function* piecesOf(text: string): Generator<string> {
  for (let from = 0; from < text.length;) {
    const to = text.indexOf('\n', from + PIECE) + 1 || text.length
    yield text.slice(from, to)
    from = to
  }
}
