import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'

const BLOCK_BYTES = 512 * 1024

/**
 * The SHA-256 of a file, as 64 lowercase hex digits. Passing its size saves a system call, which
 * matters when a Set has thousands of samples.
 */
export async function sha256File(path: string, size?: number): Promise<string> {
  const file = await open(path)
  try {
    const hash = createHash('sha256')
    let left = size ?? (await file.stat()).size
    const length = Math.min(left, BLOCK_BYTES)
    // Two blocks in turn: the file is read on while the last one is hashed.
    let [block, next] = [Buffer.allocUnsafe(length), Buffer.allocUnsafe(length)]
    let reading = left > 0 ? file.read(block) : null
    while (reading) {
      const { bytesRead } = await reading
      left -= bytesRead
      reading = bytesRead > 0 && left > 0 ? file.read(next) : null
      hash.update(block.subarray(0, bytesRead))
      ;[block, next] = [next, block]
    }
    return hash.digest('hex')
  } finally {
    await file.close()
  }
}
