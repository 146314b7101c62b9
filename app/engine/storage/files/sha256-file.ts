import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

const BLOCK_BYTES = 256 * 1024

/** The SHA-256 of a file of any size, as 64 lowercase hex digits. */
export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const block of createReadStream(path, { highWaterMark: BLOCK_BYTES })) {
    hash.update(block as Buffer)
  }
  return hash.digest('hex')
}
