// The minimal receiver: it hashes what arrives and writes it to disk.
import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'

const folder = process.argv[2]!
const HELD_BYTES = 4 * 1024 * 1024
let files = 0

const server = createServer(async (request, response) => {
  const hash = createHash('sha256')
  // This listener and the pipeline below are attached in the same turn, so both get the body from
  // its first chunk.
  request.on('data', (chunk) => hash.update(chunk))
  const place = createWriteStream(join(folder, String(files++)), {
    flush: true,
    highWaterMark: HELD_BYTES,
  })
  // The answer waits for the pipeline, so the digest covers the whole body.
  await pipeline(request, place)
  response.end(hash.digest('hex'))
})
// Port 0 lets the system choose, so the parent process learns the port by message.
server.listen(0, '127.0.0.1', () => process.send!((server.address() as AddressInfo).port))
process.on('disconnect', () => process.exit())
