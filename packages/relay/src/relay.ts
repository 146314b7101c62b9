// Assembles one relay: the store, the sessions, and a port that serves the HTTP API and the peers'
// WebSockets. It runs alone or inside the app of the host.
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { type Server, createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DAY_MS } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import { backgroundClock } from './background-clock.ts'
import type { RelayConfig } from './config.ts'
import { BlobStore, PartedUploads, keepsFloor, startExpiry } from './files/index.ts'
import { SlowRequests, createHttpHandler } from './http/index.ts'
import { lanAddresses } from './lan-addresses.ts'
import { errorText, createLogger } from './logger.ts'
import { LoopLag } from './loop-lag.ts'
import { Metrics } from './metrics.ts'
import { PeerServer } from './peer-server.ts'
import { type ConnectionLimits, DEFAULT_CONNECTION_LIMITS } from './rate-limits.ts'
import { RoomManager, type RoomManagerOptions } from './room/index.ts'
import { Store } from './store/index.ts'

const DRAIN_MS = 2000
const IDLE_TIMEOUT_MS = 120_000
const HEADERS_TIMEOUT_MS = 30_000
/** Of the disk space that files leave free, edits leave this part: what bands do still reaches a full relay. */
const LEFT_BY_EDITS = 1 / 8
const EVERY_INTERFACE = new Set(['0.0.0.0', '::'])

export interface RelayOptions {
  logger?: Logger
  roomOptions?: Partial<Omit<RoomManagerOptions, 'clock'>>
  connectionLimits?: Partial<ConnectionLimits>
  /** How long a stop waits for the peers to go. */
  drainMs?: number
  clock?: Clock
  /** Brings the server its connections, in place of a TCP port. */
  listen?: Listen
  lanAddresses?: () => Promise<string[]>
}

export type Listen = (server: Server, at: { host: string; port: number }) => Promise<Listening>

export interface Listening {
  port: number
  /** Also ends the connections that are still open. */
  close(): Promise<void>
}

export interface RunningRelay {
  /** Where it listens. */
  url: string
  /** Where others reach it, the best address first. */
  urls: string[]
  /** The same as of now: a laptop gets another address with each network. */
  readUrls(): Promise<string[]>
  port: number
  rooms: RoomManager
  store: Store
  metrics: Metrics
  log: Logger
  /** Completes when everything has stopped; `hostLeft` when the relay goes because its host does. */
  close(opts?: { hostLeft?: boolean }): Promise<void>
}

export async function startRelay(
  config: RelayConfig,
  options: RelayOptions = {},
): Promise<RunningRelay> {
  // What has started stops again, last first: when the relay ends, or when a later step fails.
  const started = new AsyncDisposableStack()
  try {
    return await start(config, options, started)
  } catch (error) {
    await started.disposeAsync()
    throw error
  }
}

async function start(
  config: RelayConfig,
  options: RelayOptions,
  started: AsyncDisposableStack,
): Promise<RunningRelay> {
  const log = options.logger ?? createLogger({ level: config.logLevel, format: config.logFormat })
  const metrics = new Metrics()
  const clock = options.clock ?? backgroundClock
  const store = new Store(config.dataDir, { durable: config.durable === true, clock })
  started.defer(() => store.close())
  if (store.upgraded) {
    const { from, to, backup } = store.upgraded
    log.info('database upgraded', { from, to, ...(backup !== null && { backup }) })
  }

  const blobs = new BlobStore(await filesDir(config, started), {
    minFreeBytes: config.minFreeBytes ?? 0,
    inUse: (sha256) => store.isBlobUsed(sha256),
    clock,
  })
  await blobs.clean()
  const parts = new PartedUploads(blobs, clock)

  const { dataDir, minFreeBytes = 0 } = config
  const editsFloor = minFreeBytes * LEFT_BY_EDITS
  const rooms = new RoomManager(store, log, metrics, {
    maxRooms: config.maxRooms,
    hasDiskFor: (bytes) => editsFloor <= 0 || keepsFloor(dataDir, editsFloor, bytes),
    ...options.roomOptions,
    clock,
  })
  rooms.start()
  started.defer(() => rooms.shutdown())
  const ttlMs = (config.roomTtlDays ?? 0) * DAY_MS
  started.defer(startExpiry({ store, rooms, blobs, log }, ttlMs, clock))

  let draining = false
  const addresses = { url: '', lan: [] as string[] }
  const publicUrl = (): string =>
    (config.publicUrl ?? addresses.lan[0] ?? addresses.url).replace(/\/+$/, '')
  const urls = (): string[] =>
    config.publicUrl !== null || addresses.lan.length === 0 ? [publicUrl()] : addresses.lan

  const slowRequests = new SlowRequests({ clock, log, trustProxy: config.trustProxy })
  const answer = createHttpHandler({
    config,
    rooms,
    store,
    blobs,
    parts,
    metrics,
    log,
    slowRequests,
    publicUrl,
    urls,
    draining: () => draining,
  })
  const answering = new Set<Promise<void>>()
  const server = createServer(
    { requestTimeout: 0, headersTimeout: HEADERS_TIMEOUT_MS },
    (request, response) => {
      const done: Promise<void> = answer(request, response).finally(() => answering.delete(done))
      answering.add(done)
    },
  )
  // To the end: nothing would ever delete the rest of a deleted session's files.
  started.defer(() => Promise.all(answering).then(() => {}))
  started.defer(() => parts.close())
  server.timeout = IDLE_TIMEOUT_MS
  slowRequests.watch(server)

  const lag = new LoopLag()
  started.defer(() => lag.stop())
  metrics.gauge(
    'kestrin_event_loop_lag_ms',
    'Event loop delay, 99th percentile since the previous reading (ms)',
    () => lag.read(),
  )
  const limits = { ...DEFAULT_CONNECTION_LIMITS, ...options.connectionLimits }
  const peers = new PeerServer(server, { config, rooms, metrics, log, limits })
  started.defer(() => peers.drain())

  const listening = await (options.listen ?? listenOnTcp)(server, config)
  const { port } = listening
  started.defer(() => listening.close())
  server.on('error', (error) => log.error('HTTP server error', { error: errorText(error) }))
  const readUrls = async (): Promise<string[]> => {
    if (EVERY_INTERFACE.has(config.host)) {
      const lan = await (options.lanAddresses ?? lanAddresses)()
      addresses.lan = lan.map((address) => `http://${address}:${port}`)
    }
    return urls()
  }
  if (EVERY_INTERFACE.has(config.host)) {
    addresses.url = `http://localhost:${port}`
  } else {
    const host = config.host.includes(':') ? `[${config.host}]` : config.host
    addresses.url = `http://${host}:${port}`
  }
  log.info('relay listening', { url: addresses.url, data: config.dataDir })

  const stop = async (hostLeft: boolean): Promise<void> => {
    draining = true
    peers.drain()
    rooms.shutdown(hostLeft ? 'host-left' : 'restart')
    await peers.close(options.drainMs ?? DRAIN_MS)
    await started.disposeAsync()
    log.info('relay stopped')
  }
  let stopped: Promise<void> | null = null
  return {
    url: addresses.url,
    urls: await readUrls(),
    readUrls,
    port,
    rooms,
    store,
    metrics,
    log,
    close: ({ hostLeft = false } = {}) => (stopped ??= stop(hostLeft)),
  }
}

/** The files of a relay that keeps nothing go when it stops. */
async function filesDir(config: RelayConfig, started: AsyncDisposableStack): Promise<string> {
  if (config.dataDir !== ':memory:') return join(config.dataDir, 'files')
  const dir = await mkdtemp(join(tmpdir(), 'kestrin-blobs-'))
  started.defer(() => rm(dir, { recursive: true, force: true, maxRetries: 3 }))
  return dir
}

export const listenOnTcp: Listen = async (server, { host, port }) => {
  server.listen(port, host)
  await once(server, 'listening')
  return { port: (server.address() as AddressInfo).port, close: () => stopListening(server) }
}

async function stopListening(server: Server): Promise<void> {
  const closed = once(server, 'close')
  server.close()
  server.closeAllConnections()
  await closed
}
