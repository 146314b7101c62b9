// Whole engines in one process: computers with their Lives, and a real relay, on a clock that jumps.
//
//   const { clock, relay, ann, ben } = await simulation(t, { seed: 7 })
//   const bridge = new LiveBridge({ computer: ann })
//   await clock.finish(bridge.connect())
//   ann.network.cut()
//   await clock.finish(ann.live.do.addTracks({}))
//   await clock.runAsync('5 min')
//
// Nothing happens unless the clock runs, so a promise of the engine's or of a lever's is awaited through
// `clock.finish`.
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { LogFields, Logger } from '@vantoro/core'
import { ManualClock, seededIds, seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { SimComputer } from './computer.ts'
import type { SimComputerOptions } from './computer.ts'
import { Host } from './host.ts'
import { SimRelay } from './relay.ts'
import type { SimRelayOptions } from './relay.ts'

const MEMORY = '/dev/shm'
const PIDS_PER_COMPUTER = 1000

export interface SimulationOptions<Names extends string> {
  seed?: number
  /** Whose computers there are from the start; Ann's and Ben's unless said otherwise. */
  computers?: Record<Names, SimComputerOptions>
  relay?: SimRelayOptions
  /** Home folders outside "/dev", which no plug-in sandbox opens. */
  onDisk?: boolean
}

export interface LogLine {
  /** Simulated milliseconds since the start. */
  at: number
  who: string
  level: keyof Logger
  message: string
  fields: LogFields | undefined
}

export class Simulation {
  readonly clock = new ManualClock()
  /** For the test's own choices. */
  readonly random: SeededRandom
  readonly relay: SimRelay
  readonly computers: SimComputer[] = []
  /** What was logged through the computers' `log` and by the relay; `SIM_LOG=1` also prints it. */
  readonly logged: LogLine[] = []
  /** Holds every home folder. In memory where the system has such a place: flushing a disk is slow. */
  readonly folder: string
  private readonly seeds: SeededRandom
  private readonly hosts: Host[] = []
  private readonly cleanups: (() => unknown)[] = []
  private closed: Promise<void> | null = null

  constructor(seed: number, relay?: SimRelayOptions, onDisk = false) {
    this.folder = mkdtempSync(
      join(existsSync(MEMORY) && !onDisk ? MEMORY : tmpdir(), 'vantoro-sim-'),
    )
    this.seeds = seededRandom(seed)
    this.random = seededRandom(this.nextSeed())
    const machine = {
      host: new Host('relay.test', this.nextSeed(), this.clock, this.hosts),
      clock: this.clock,
      newId: seededIds(this.nextSeed()),
      log: this.logger('relay'),
    }
    this.relay = new SimRelay(machine, join(this.folder, 'relay'), relay)
  }

  readonly addComputer = async (
    name: string,
    options: SimComputerOptions = {},
  ): Promise<SimComputer> => {
    const seed = this.nextSeed()
    const surroundings = {
      clock: this.clock,
      host: new Host(name, seed, this.clock, this.hosts),
      homeDir: join(this.folder, name),
      seed,
      pid: this.hosts.length * PIDS_PER_COMPUTER,
      log: this.logger(name),
    }
    const computer = new SimComputer(surroundings, options)
    this.computers.push(computer)
    if (options.live !== false) await computer.startLive(options.live)
    return computer
  }

  /** Has something stopped when the simulation closes, last first, while the clock still runs. */
  readonly defer = (cleanup: () => unknown): void => void this.cleanups.push(cleanup)

  readonly close = (): Promise<void> => (this.closed ??= this.stopAll())

  private async stopAll(): Promise<void> {
    const stop = async (): Promise<void> => {
      for (const cleanup of this.cleanups.toReversed()) await cleanup()
      for (const { network, loopback } of this.hosts)
        for (const link of [network, loopback]) link.cut()
      for (const computer of this.computers) await computer.stop()
      await this.relay.stop()
    }
    try {
      await this.clock.finish(stop())
    } finally {
      rmSync(this.folder, { recursive: true, force: true })
    }
  }

  private logger(who: string): Logger {
    const write =
      (level: keyof Logger) =>
      (message: string, fields?: LogFields): void => {
        const at = this.clock.monotonic()
        this.logged.push({ at, who, level, message, fields })
        if (process.env.SIM_LOG) console.log(at, who, level, message, JSON.stringify(fields) ?? '')
      }
    return {
      debug: write('debug'),
      info: write('info'),
      warn: write('warn'),
      error: write('error'),
    }
  }

  private nextSeed(): number {
    return this.seeds.int(2 ** 32)
  }
}

/** A simulation that closes with the test; without a test, call its `close`. */
export async function simulation<const Names extends string = 'ann' | 'ben'>(
  test: { after(cleanup: () => Promise<void>): void } | null,
  options: SimulationOptions<Names> = {},
): Promise<Simulation & Record<Names, SimComputer>> {
  const made = new Simulation(options.seed ?? 1, options.relay, options.onDisk)
  test?.after(made.close)
  await made.relay.start()
  const wanted: Record<string, SimComputerOptions> = options.computers ?? { ann: {}, ben: {} }
  const computers: Record<string, SimComputer> = {}
  for (const [name, own] of Object.entries(wanted))
    computers[name] = await made.addComputer(name, own)
  return Object.assign(made, computers as Record<Names, SimComputer>)
}
