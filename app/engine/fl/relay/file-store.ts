// The relay's files, streamed to and from the disk and named by their SHA-256.
import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { basename, dirname } from 'node:path'
import { finished, pipeline } from 'node:stream/promises'
import type { FreeSpace } from '@vantoro/relay'
import { removeWhenFree, renameWithRetry } from '../../live/index.ts'

const MAX_FILE = 2 * 1024 ** 3

/** A failure leaves nothing under the file's name; the caller cuts the connection. */
export async function serveFile(
  path: string,
  space: FreeSpace,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const stored = await stat(path).catch(() => undefined)
  if (request.method === 'GET') {
    if (!stored) return void response.writeHead(404).end()
    response.writeHead(200, {
      'content-length': stored.size,
      'content-type': 'application/octet-stream',
    })
    await pipeline(createReadStream(path), response)
  } else if (request.method !== 'PUT') response.writeHead(405).end()
  else if (stored) {
    await finished(request.resume())
    response.writeHead(200).end()
  } else {
    const room = await space.reserve(Number(request.headers['content-length'] ?? MAX_FILE))
    try {
      if (!room.ok) response.writeHead(507, { connection: 'close' }).end("the host's disk is full")
      else if (await store(path, request)) response.writeHead(201).end()
      else response.writeHead(400).end('the file is not the one its name says')
    } finally {
      room.done()
    }
  }
}

/** False when it isn't the file that `sha` names. */
export async function store(
  path: string,
  body: AsyncIterable<Uint8Array>,
  sha = basename(path),
): Promise<boolean> {
  const part = `${path}.${randomUUID()}.part`
  const hash = createHash('sha256')
  async function* measured(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    let size = 0
    for await (const chunk of chunks) {
      size += chunk.length
      if (size > MAX_FILE) throw new Error('the file is too large')
      hash.update(chunk)
      yield chunk
    }
  }
  await mkdir(dirname(path), { recursive: true })
  try {
    await pipeline(body, measured, createWriteStream(part))
    if (hash.digest('hex') !== sha) return false
    await renameWithRetry(part, path)
    return true
  } finally {
    await removeWhenFree(part)
  }
}
