// Whole services on simulated computers, driven as the window drives them.
//
//   const { ann, ben, settle } = await apps(t)
//   await ann.call('session.host')
//   await ben.call('session.join', { link: ann.link })
//   await settle()
//   assertSameSets(ann, ben)
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { CollabService } from '../../app/engine/service/index.ts'
import type {
  AppState,
  CallArguments,
  CallName,
  CallResult,
  ServiceOptions,
  SessionView,
} from '../../app/engine/service/index.ts'
import type { Live } from '../../stand-ins/live/index.ts'
import { simulation } from '../world/index.ts'
import { readWindow } from './window-texts.ts'
import type {
  SimComputer,
  SimComputerOptions,
  Simulation,
  SimulationOptions,
} from '../world/index.ts'

export interface AppOptions extends SimComputerOptions {
  service?: ServiceOptions
}

export class App {
  readonly name: string
  readonly computer: SimComputer
  service: CollabService
  private readonly options: ServiceOptions | undefined

  constructor(computer: SimComputer, options?: ServiceOptions) {
    this.name = computer.name
    this.computer = computer
    this.options = options
    this.service = this.newService()
  }

  get live(): Live {
    return this.computer.live
  }

  get do(): Live['do'] {
    return this.computer.do
  }

  /** The last one published. */
  get state(): AppState {
    return this.service.getState()
  }

  get view(): SessionView {
    assert.ok(this.state.session, `${this.name} is in no session`)
    return this.state.session
  }

  /** The editor link of their session. */
  get link(): string {
    return this.view.invite.edit!
  }

  get activity(): string[] {
    return this.view.activity.map(({ actor, text }) => (actor ? `${actor.name} ${text}` : text))
  }

  /** Runs the clock until the call is answered and the state after it published. */
  async call<Name extends CallName>(
    name: Name,
    ...params: CallArguments<Name>
  ): Promise<CallResult<Name>> {
    const { clock } = this.computer
    try {
      return await clock.finish(this.service.call(name, ...params))
    } finally {
      await clock.runAsync('60 ms')
    }
  }

  /** Runs the clock until the published state is so. */
  until(holds: (state: AppState) => unknown): Promise<void> {
    return this.computer.clock.until(() => Boolean(holds(this.state)))
  }

  /** A JSON file of the data folder. */
  stored<Content = Record<string, unknown>>(file: string): Content {
    return JSON.parse(readFileSync(join(this.computer.dataDir, file), 'utf8')) as Content
  }

  async start(): Promise<void> {
    await this.computer.clock.finish(this.service.start())
    await this.computer.clock.runAsync('1 s')
  }

  /** `meanwhile` runs while no service does. */
  async restart(meanwhile?: () => unknown): Promise<void> {
    await this.computer.clock.finish(this.service.stop())
    await meanwhile?.()
    this.service = this.newService()
    await this.start()
  }

  newService(): CollabService {
    const { computer } = this
    // The lock's control server listens on a real port.
    const options = { computer, logger: computer.log, lock: false, ...this.options }
    const service = new CollabService(options)
    readWindow(service, computer.texts)
    return service
  }
}

export interface Apps extends Pick<Simulation, 'clock' | 'relay' | 'logged' | 'random' | 'close'> {
  add: (name: string, options?: AppOptions) => Promise<App>
  /** Long enough for edits to reach every Live. */
  settle: () => Promise<void>
}

/** Started services: Ann's with a demo Set and Ben's with a new one, unless said otherwise. */
export async function apps<const Names extends string = 'ann' | 'ben'>(
  test: Parameters<typeof simulation>[0],
  people?: Record<Names, AppOptions>,
  options: Pick<SimulationOptions<never>, 'onDisk' | 'relay' | 'seed'> = {},
): Promise<Apps & Record<Names, App>> {
  const sim = await simulation(test, { ...options, computers: {} })
  const { clock, relay, logged, random, close } = sim
  const add = async (name: string, options: AppOptions = {}): Promise<App> => {
    const app = new App(await sim.addComputer(name, options), options.service)
    sim.defer(() => app.service.stop())
    await app.start()
    return app
  }
  const started: Record<string, App> = {}
  const wanted: Record<string, AppOptions> = people ?? { ann: { live: { demo: true } }, ben: {} }
  for (const [name, options] of Object.entries(wanted)) started[name] = await add(name, options)
  return {
    clock,
    relay,
    logged,
    random,
    close,
    add,
    settle: () => clock.runAsync('15 s'),
    ...(started as Record<Names, App>),
  }
}

/** Ann hosts on her built-in relay, and Ben has joined. */
export async function together(test: Parameters<typeof simulation>[0]) {
  const made = await apps(test)
  await made.ann.call('session.host')
  await made.ben.call('session.join', { link: made.ann.link })
  await made.settle()
  return made
}

/** Saves the open Set as a project in the home folder. */
export async function saveAs(app: App, name: string, project = name): Promise<string> {
  const path = join(app.computer.homeDir, `${project} Project`, `${name}.als`)
  mkdirSync(join(dirname(path), 'Ableton Project Info'), { recursive: true })
  await app.do.save({ path })
  await app.computer.clock.runAsync('1 s')
  return path
}

export const trackNames = ({ live }: App) =>
  live.set.tree.order('tracks').map((id) => live.set.get(id).props.name)
