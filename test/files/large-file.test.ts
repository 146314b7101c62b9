import assert from 'node:assert/strict'
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { type TransferJob, type TransferReport, hashOf } from './transfer.ts'

const MIB = 1024 * 1024
const SIZE = 512 * MIB

function run(t: TestContext, program: string, ...args: string[]): ChildProcess {
  const child = fork(join(import.meta.dirname, program), args)
  t.after(() => child.kill('SIGKILL'))
  return child
}

test('a file larger than anyone may hold in memory is fetched while it is sent', async (t) => {
  const dir = temporaryFolder(t)
  const relay = run(t, 'relay.ts', dir)
  const [{ url, key }] = await once(relay, 'message')
  const sha256 = hashOf(SIZE)

  const transfer = async (method: TransferJob['method']): Promise<TransferReport> => {
    const peer = run(t, 'transfer.ts')
    peer.send({ method, url: `${url}/blobs/${sha256}`, key, size: SIZE } satisfies TransferJob)
    const [report] = await once(peer, 'message')
    return report
  }
  const [sent, fetched] = await Promise.all([transfer('PUT'), transfer('GET')])
  assert.deepEqual([sent.status, fetched.status, fetched.sha256], [201, 200, sha256])

  relay.send('memory')
  const [relayPeak] = await once(relay, 'message')
  for (const peak of [sent.peakBytes, fetched.peakBytes, relayPeak]) {
    assert.ok(peak < SIZE * 0.7, `${Math.round(peak / MIB)} MiB in memory`)
  }
})
