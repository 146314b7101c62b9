// How fast a large file goes through the relay, which hashes, keeps and flushes it, beside a bare
// server that only hashes the same bytes. Every server and every peer is a process of its own.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { type TransferJob, type TransferReport, hashOf } from '../test/files/transfer.ts'
import { amount, inMemoryFolder, report } from './tools/index.ts'

const SIZE = 512 * 1024 * 1024
const ROUNDS = 3

const program = (path: string): string => join(import.meta.dirname, path)

/** The milliseconds that one transfer takes, in a process of its own. */
async function transfer(
  job: Pick<TransferJob, 'method' | 'size'>,
  server: { url: string; key: string },
  name: string,
): Promise<number> {
  const peer = fork(program('../test/files/transfer.ts'))
  peer.send({ ...job, url: `${server.url}/blobs/${name}`, key: server.key })
  const [{ status, ms }] = (await once(peer, 'message')) as [TransferReport]
  if (status >= 300) throw new Error(`${job.method} was answered ${status}`)
  return ms
}

function reportShare(
  what: string,
  files: number,
  ms: { relay: number; bare: number },
  atLeast?: number,
): void {
  const rate = (spent: number): string => amount((files * SIZE) / 1000 / spent, 'MB/s')
  report(what, (100 * ms.bare) / ms.relay, '% of the bare stream', {
    atLeast,
    beside: `${rate(ms.relay)}; bare: ${rate(ms.bare)}`,
  })
}

await inMemoryFolder(async (dir) => {
  const servers = {
    relay: fork(program('../test/files/relay.ts'), [dir]),
    bare: fork(program('files/bare.ts'), [String(SIZE)]),
  }
  try {
    const [relay] = await once(servers.relay, 'message')
    const [bare] = await once(servers.bare, 'message')
    const ms = {
      PUT: { relay: Infinity, bare: Infinity },
      GET: { relay: Infinity, bare: Infinity },
    }
    for (let round = 0; round < ROUNDS; round++) {
      // A new file each time, as it comes from a musician.
      const size = SIZE + 1024 * round
      const name = hashOf(size)
      for (const method of ['PUT', 'GET'] as const) {
        const job = { method, size }
        const best = ms[method]
        best.bare = Math.min(best.bare, await transfer(job, bare, name))
        best.relay = Math.min(best.relay, await transfer(job, relay, name))
      }
    }
    reportShare('upload', 1, ms.PUT)
    reportShare('download', 1, ms.GET)
    const { PUT: up, GET: down } = ms
    reportShare('both', 2, { relay: up.relay + down.relay, bare: up.bare + down.bare }, 70)
  } finally {
    for (const server of Object.values(servers)) {
      server.kill()
      await once(server, 'exit')
    }
  }
})
