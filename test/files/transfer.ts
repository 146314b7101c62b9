// A peer of its own process that sends or fetches one large file, piece by piece, and reports what it
// cost.
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { request } from 'node:http'

export interface TransferJob {
  method: 'PUT' | 'GET'
  url: string
  key: string
  size: number
}
export interface TransferReport {
  status: number
  sha256: string
  ms: number
  /** The most memory the process ever held. */
  peakBytes: number
}

const PIECE = 1024 * 1024

/** A file of any size without keeping one: the same for every process. */
export function* pieces(size: number): Generator<Buffer> {
  for (let at = 0; at < size; at += PIECE) {
    const piece = Buffer.alloc(Math.min(PIECE, size - at), 'vantoro')
    piece.writeDoubleLE(at)
    yield piece
  }
}

export function hashOf(size: number): string {
  const hash = createHash('sha256')
  for (const piece of pieces(size)) hash.update(piece)
  return hash.digest('hex')
}

async function transfer({ method, url, key, size }: TransferJob): Promise<TransferReport> {
  const start = performance.now()
  const upload = method === 'PUT'
  const headers = { 'x-kestrin-key': key, 'x-kestrin-wait': 30_000 }
  const call = request(url, {
    method,
    headers: upload ? { ...headers, 'content-length': size } : headers,
  })
  const answered = once(call, 'response')
  if (upload) for (const piece of pieces(size)) if (!call.write(piece)) await once(call, 'drain')
  call.end()
  const [response] = await answered
  const hash = createHash('sha256')
  for await (const chunk of response) hash.update(chunk)
  return {
    status: response.statusCode,
    sha256: hash.digest('hex'),
    ms: performance.now() - start,
    peakBytes: process.resourceUsage().maxRSS * 1024,
  }
}

if (import.meta.main)
  process.on('message', async (job: TransferJob) => {
    process.send!(await transfer(job))
    process.disconnect()
  })
