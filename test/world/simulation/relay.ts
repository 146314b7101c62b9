// The real relay, with its HTTP API, its WebSockets, its database and its files, on a simulated machine.
import type { Server } from 'node:http'
import { join } from 'node:path'
import { Doc } from '@vantoro/core'
import type { Clock, DocSnapshot, Logger, NewId, SessionKind } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import type { RelayConfig, RelayOptions, RunningRelay } from '@vantoro/relay'
import type { Host } from './host.ts'
import type { Link } from './link.ts'

const PORT = 8787

export interface RelayMachine {
  host: Host
  clock: Clock
  newId: NewId
  log: Logger
}

export function startRelayOn(
  { host, clock, newId, log }: RelayMachine,
  config: RelayConfig,
  { onServer, ...options }: Omit<SimRelayOptions, 'config'> = {},
): Promise<RunningRelay> {
  const newRoomId = (): string => `session-${newId(8).toLowerCase()}`
  return startRelay(config, {
    logger: log,
    ...options,
    clock,
    roomOptions: { newId, newRoomId, ...options.roomOptions },
    lanAddresses: async () => [host.address],
    async listen(server, at) {
      onServer?.(server)
      const listener = host.listen(at, (socket) => server.emit('connection', socket))
      return { port: listener.port, close: async () => listener.close() }
    },
  })
}

export interface SimRelayOptions extends RelayOptions {
  config?: Partial<RelayConfig>
  /** Before it listens: for a stand-in that adds routes. */
  onServer?: (server: Server) => void
}

export interface SimSession {
  /** The relay's address. */
  server: string
  room: string
  editorKey: string
  viewerKey: string
  ownerKey: string
  /** A copy of the relay's document as it is now. */
  readonly doc: Doc
}

export class SimRelay {
  readonly url: string
  /** Adds no latency unless told to; cutting it takes the relay from everyone. */
  readonly network: Link
  private readonly machine: RelayMachine
  private readonly config: RelayConfig
  private readonly options: RelayOptions
  private current: RunningRelay | null = null

  constructor(
    machine: RelayMachine,
    dataDir: string,
    { config, ...options }: SimRelayOptions = {},
  ) {
    this.machine = machine
    this.options = options
    this.network = machine.host.network
    this.network.latency = [0, 0]
    this.url = `http://${machine.host.name}:${PORT}`
    this.config = testConfig({
      host: '0.0.0.0',
      port: PORT,
      publicUrl: this.url,
      dataDir,
      ...config,
    })
  }

  get running(): RunningRelay {
    if (!this.current) throw new Error('the relay is stopped')
    return this.current
  }

  /** Where its files lie, each under its SHA-256. */
  get filesDir(): string {
    return join(this.config.dataDir, 'files')
  }

  /** After `stop`, it starts with what it had stored. */
  async start(): Promise<void> {
    this.current ??= await startRelayOn(this.machine, this.config, this.options)
  }

  /** Takes simulated time. After `network.cut()` the peers hear no goodbye, as in a crash. */
  async stop(): Promise<void> {
    const { current } = this
    this.current = null
    await current?.close()
  }

  createSession(name = 'Night Drive', kind?: SessionKind, liveMajor = 12): SimSession {
    const { record, ...keys } = this.running.rooms.create(name, kind, liveMajor)
    const json = (): string => [...this.running.rooms.get(record.id)!.snapshotJson()].join('')
    return {
      server: this.url,
      room: record.id,
      ...keys,
      get doc() {
        return Doc.fromSnapshot((JSON.parse(json()) as { snapshot: DocSnapshot }).snapshot)
      },
    }
  }
}
