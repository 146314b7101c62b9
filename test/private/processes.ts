// A passage and a host, each in a process of its own, for a guest in the caller's.
import { fork } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { Readable } from 'node:stream'
import { noopLogger } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import { PassageHost, newSessionKeyPair, passageAddress } from '../../app/engine/access/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import { roomKeyHashes } from '../../app/engine/storage/index.ts'
import type { RelayApi } from '../../app/engine/storage/index.ts'
import { Cloud } from '../../stand-ins/cloud/index.ts'
import { pieces } from '../files/transfer.ts'

interface Hosted {
  address: string
  /** The host's own relay, without the passage. */
  relayUrl: string
  room: string
  key: string
}

const reply = async <T>(child: ChildProcess): Promise<T> =>
  ((await once(child, 'message')) as [T])[0]

const peakMemory = (): number => process.resourceUsage().maxRSS * 1024

export async function startProcesses(dataDir: string) {
  const passage = fork(import.meta.filename, ['passage'])
  const host = fork(import.meta.filename, ['host', await reply<string>(passage), dataDir])
  const children = [passage, host]
  return {
    ...(await reply<Hosted>(host)),
    /** Of the passage, the host and this process. */
    peaks: async () => [
      ...(await Promise.all(children.map((child) => (child.send('peak'), reply<number>(child))))),
      peakMemory(),
    ],
    stop: () => Promise.all(children.map((child) => (child.kill(), once(child, 'exit')))),
  }
}

/** Gives the answer's status. */
export async function upload(
  api: RelayApi,
  { room, key }: Hosted,
  name: string,
  size: number,
): Promise<number> {
  const request = {
    headers: { authorization: `Bearer ${key}` },
    size,
    body: Readable.from(pieces(size), { objectMode: false }),
    stallMs: 60_000,
  }
  return (await api.transport.upload(`${api.baseUrl}/api/rooms/${room}/blobs/${name}`, request))
    .status
}

/** Gives the hash of what came. */
export async function download(
  api: RelayApi,
  { room, key }: Hosted,
  name: string,
  beforeReading?: () => Promise<unknown>,
): Promise<string> {
  const { body } = await api.transport.fetch(`${api.baseUrl}/api/rooms/${room}/blobs/${name}`, {
    headers: { authorization: `Bearer ${key}` },
  })
  await beforeReading?.()
  const hash = createHash('sha256')
  for await (const piece of body!) hash.update(piece as Uint8Array)
  return hash.digest('hex')
}

async function host(publicRelay: string, dataDir: string): Promise<Hosted> {
  const relay = await startRelay(testConfig({ dataDir, maxBlobBytes: 2 ** 40 }))
  const { record, editorKey } = relay.rooms.create('Song')
  const key = newSessionKeyPair()
  const hosted = {
    address: passageAddress(publicRelay, key.x),
    relayUrl: relay.url,
    room: record.id,
  }
  const passage = new PassageHost({
    ...hosted,
    key,
    keyHashes: () => roomKeyHashes(relay, record.id),
    logger: noopLogger,
    computer: thisComputer(),
  })
  passage.start()
  await new Promise((resolve) => passage.on('state', resolve))
  return { ...hosted, key: editorKey }
}

if (import.meta.main) {
  const [role, publicRelay = '', dataDir = ''] = process.argv.slice(2)
  process.on('message', () => process.send!(peakMemory()))
  process.on('disconnect', () => process.exit())
  process.send!(await (role === 'host' ? host(publicRelay, dataDir) : new Cloud().listen()))
}
