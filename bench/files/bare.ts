// The minimal file server: it hashes uploads and generates downloads.
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream/promises'
import { pieces } from '../../test/files/transfer.ts'

const size = Number(process.argv[2])
const server = createServer(async (request, response) => {
  // Downloads are generated while they are sent, so no disk and no stored file is part of the
  // measured time.
  if (request.method === 'GET') return pipeline(pieces(size), response)
  const hash = createHash('sha256')
  // Reading the data is also what lets the request reach its end, which the next line waits for.
  request.on('data', (chunk: Buffer) => hash.update(chunk))
  await once(request, 'end')
  response.end(hash.digest('hex'))
})
// Port 0 lets the system choose a free one, which the message below reports.
server.listen(0, '127.0.0.1')
await once(server, 'listening')
process.send!({ url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, key: '' })
process.on('disconnect', () => process.exit())
