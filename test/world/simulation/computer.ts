// One person's computer in a simulation: a `Computer` for their engine, a home folder that is really
// there, and a virtual Live that the engine finds as it finds a real one.
import { mkdirSync, writeFileSync, utimesSync } from 'node:fs'
import type { Server } from 'node:http'
import { dirname, join, resolve } from 'node:path'
import type { Logger, NewId } from '@vantoro/core'
import { seededIds, seededRandom } from '@vantoro/core/testing'
import type { ManualClock, SeededRandom } from '@vantoro/core/testing'
import type { RunningRelay } from '@vantoro/relay'
import { FolderMemo, configDir, defaultDiscoveryFile } from '../../../app/engine/live/index.ts'
import type { CommandOutcome, Computer } from '../../../app/engine/live/index.ts'
import { Live } from '../../../stand-ins/live/index.ts'
import type { LiveOptions } from '../../../stand-ins/live/index.ts'
import { SimulatedRenderProgram } from '../../../stand-ins/render/index.ts'
import type { RenderSettings } from '../../../stand-ins/render/index.ts'
import type { Host } from './host.ts'
import { agentOf, fetchFrom } from './http.ts'
import { LaptopClock } from './laptop-clock.ts'
import type { Link } from './link.ts'
import { ReadTexts } from './read-texts.ts'
import { startRelayOn } from './relay.ts'
import { systemError } from './socket.ts'

/** The pids before it are those of the computer's Lives. */
const FIRST_CHILD = 100

export interface SimComputerOptions {
  /** The Live that runs from the start, or false for none. */
  live?: LiveOptions | false
  /** The render program is installed, with the plug-ins that `live` names. */
  render?: RenderSettings | boolean
  /** What the engine is told; paths stay those of the real system. */
  platform?: NodeJS.Platform
  env?: Record<string, string>
}

export interface Surroundings {
  clock: ManualClock
  host: Host
  homeDir: string
  seed: number
  pid: number
  log: Logger
}

export class SimComputer implements Computer {
  readonly name: string
  readonly clock: LaptopClock
  readonly random: SeededRandom
  readonly newId: NewId
  readonly env: Record<string, string>
  readonly platform: NodeJS.Platform
  readonly arch = 'x64'
  readonly osRelease = '10.0.0'
  readonly totalMemory = 16 * 2 ** 30
  readonly pid: number
  readonly hostName: string
  readonly userName: string
  readonly homeDir: string
  readonly dataDir: string
  readonly tempDir: string
  readonly folders: FolderMemo
  readonly capsKept: Computer['capsKept'] = new Map()
  /** What its disks report, whatever is written to them. */
  readonly disk = { free: 200 * 2 ** 30, total: 500 * 2 ** 30 }

  /** Its line to relays and other computers, with 5 to 40 ms of latency. */
  readonly network: Link
  /** Its line to Live, and to a relay that it hosts. */
  readonly loopback: Link
  /** Writes into the simulation's log. */
  readonly log: Logger
  /** Whatever their person reads: Live's status line, and what a simulation adds of the app's own texts. */
  readonly texts: ReadTexts
  /** The system commands that exist here, by program. */
  readonly commands = new Map<string, (args: readonly string[]) => CommandOutcome>()

  /** The ids of processes that exist here beside the engine and the virtual Live. */
  readonly processes = new Set<number>()

  private readonly host: Host
  private readonly renderProgram: SimulatedRenderProgram | undefined
  private readonly seeds: SeededRandom
  private readonly relays: RunningRelay[] = []
  private running: { live: Live; closePort(): void } | null = null
  private livesStarted = 0

  constructor({ clock, host, homeDir, seed, pid, log }: Surroundings, options: SimComputerOptions) {
    this.name = this.hostName = this.userName = host.name
    this.clock = new LaptopClock(clock)
    this.host = host
    this.network = host.network
    this.loopback = host.loopback
    this.log = log
    this.pid = pid
    this.seeds = seededRandom(seed)
    this.random = seededRandom(this.nextSeed())
    this.newId = seededIds(this.nextSeed())
    this.platform = options.platform ?? process.platform
    this.homeDir = homeDir
    this.tempDir = join(homeDir, 'tmp')
    this.renderProgram = this.installRenderProgram(options)
    this.env = {
      HOME: homeDir,
      KESTRIN_HOME: configDir({}, homeDir),
      // The clock would jump past a real thread's time limit: Sets are compared on this thread.
      KESTRIN_SETFILE_WORKER: join(homeDir, 'no-worker'),
      ...this.renderProgram?.env,
      ...options.env,
    }
    this.dataDir = configDir(this.env, homeDir)
    this.folders = new FolderMemo(this.clock)
    this.texts = new ReadTexts(clock)
    mkdirSync(this.tempDir, { recursive: true })
  }

  // Properties, not methods: the engine takes them out of the record.
  readonly randomBytes: Computer['randomBytes'] = (count) =>
    Buffer.from(Array.from({ length: count }, () => this.random.int(256)))
  readonly diskSpace = async () => ({ ...this.disk })
  /** It is on another network from now on. */
  moveTo(address: string): void {
    this.host.address = address
    this.network.drop()
  }

  readonly openSocket: Computer['openSocket'] = (host, port) => this.host.connect(host, port)
  readonly fetch: Computer['fetch'] = (url, request) => fetchFrom(this.host, url, request)
  readonly httpAgent: Computer['httpAgent'] = (url) => agentOf(this.host, url)
  readonly readSystemFile: Computer['readSystemFile'] = () =>
    Promise.reject(systemError('ENOENT', 'open'))
  readonly run: Computer['run'] = async (...command) => this.runSync(...command)
  readonly setPriority: Computer['setPriority'] = () => {}
  readonly runSync: Computer['runSync'] = (program, args) =>
    this.commands.get(program)?.(args) ?? { code: null, stdout: '' }
  readonly processExists: Computer['processExists'] = (pid) =>
    pid === this.pid || this.processes.has(pid) || pid === this.running?.live.pid

  /** Only the render program can be started, unless a test puts its own function in this place. */
  spawn = ((program: string, args: readonly string[]) => {
    if (program === this.renderProgram?.exe) return this.renderProgram.spawn(args)
    throw systemError('ENOENT', `spawn ${program}`)
  }) as Computer['spawn']

  readonly networkInterfaces: Computer['networkInterfaces'] = () => {
    if (this.network.state === 'down') return {}
    const { address } = this.host
    const subnet = { netmask: '255.255.255.0', cidr: `${address}/24` }
    return {
      eth0: [{ address, family: 'IPv4', internal: false, mac: '02:00:00:00:00:01', ...subnet }],
    }
  }

  readonly startRelay: NonNullable<Computer['startRelay']> = async (config) => {
    const { host, clock, log } = this
    const relay = await startRelayOn(
      { host, clock, log, newId: seededIds(this.nextSeed()) },
      config,
    )
    this.relays.push(relay)
    return relay
  }

  get render(): SimulatedRenderProgram {
    if (!this.renderProgram) throw new Error(`${this.name}'s computer has no render program`)
    return this.renderProgram
  }

  get live(): Live {
    if (!this.running) throw new Error(`no Live runs on ${this.name}'s computer`)
    return this.running.live
  }

  /** Live's levers, each running the clock until Live has reported its result. */
  get do(): Live['do'] {
    const { clock, live } = this
    return new Proxy(live.do, {
      get: (levers, name: keyof Live['do']) => (args: never) =>
        clock.finish((levers[name] as (args: never) => Promise<unknown>)(args)),
    })
  }

  /** Also after the lever `quit` or `crash`. */
  async startLive(options: LiveOptions = {}): Promise<Live> {
    await this.stopLive()
    const listener = this.host.listen({ host: '127.0.0.1', port: 0 }, (socket) =>
      live.script.accept(socket),
    )
    const live: Live = new Live({
      clock: this.clock,
      log: this.log,
      env: this.env,
      platform: this.platform,
      newId: seededIds(this.nextSeed()),
      pid: this.pid + ++this.livesStarted,
      installDir: join(this.homeDir, 'Live'),
      // It outlives each Live, as its Players' files do.
      playerDir: join(this.homeDir, 'Player'),
      homeDir: this.homeDir,
      discoveryFile: defaultDiscoveryFile(this.homeDir),
      ...options,
      listens: false,
      port: listener.port,
    })
    this.running = { live, closePort: listener.close }
    live.onQuit = () => this.liveEnded()
    live.onStatusLine = (text) => this.texts.add({ where: 'status line', text })
    return live.start()
  }

  /** The lid is closed: app, Live and network stand still, and nobody is told. */
  sleep(): void {
    this.log.debug('sleeps')
    this.clock.sleep()
    this.loopback.freeze()
    this.network.freeze()
  }

  /** `elsewhere`: in another network, so that no connection lives on and none is told so. */
  wake({ elsewhere = false } = {}): void {
    this.log.debug('wakes', { elsewhere })
    if (elsewhere) this.network.strand()
    this.clock.wake()
    this.clock.after(0, () => {
      this.loopback.restore()
      this.network.restore()
    })
  }

  /** Lets an HTTP server that doesn't listen by itself answer on this computer; gives its address. */
  serve(server: Server): string {
    const at = { host: '0.0.0.0', port: 0 }
    const { port } = this.host.listen(at, (socket) => server.emit('connection', socket))
    return `http://${this.host.address}:${port}`
  }

  /** Writes a file, dated `ageMs` before the simulated now; a relative path starts in the home folder. */
  writeFile(path: string, content: string | Uint8Array, ageMs = 60_000): string {
    const full = resolve(this.homeDir, path)
    mkdirSync(dirname(full), { recursive: true })
    writeFileSync(full, content)
    const then = new Date(this.clock.now() - ageMs)
    utimesSync(full, then, then)
    return full
  }

  async stop(): Promise<void> {
    this.renderProgram?.stop()
    await this.stopLive()
    for (const relay of this.relays) await relay.close()
  }

  private installRenderProgram({
    render,
    live,
  }: SimComputerOptions): SimulatedRenderProgram | undefined {
    if (!render) return undefined
    const folder = join(this.homeDir, 'Render')
    const program = new SimulatedRenderProgram(
      folder,
      this.clock,
      render === true ? {} : render,
      this.pid + FIRST_CHILD,
    )
    for (const name of (live && live.plugins) || []) program.install({ name })
    this.commands.set(program.exe, () => program.caps())
    return program
  }

  async stopLive(): Promise<void> {
    await this.running?.live.stop()
    this.liveEnded()
  }

  private liveEnded(): void {
    this.running?.closePort()
    this.running = null
  }

  private nextSeed(): number {
    return this.seeds.int(2 ** 32)
  }
}
