// One musician of an evening with all that is theirs: a built app, a Live, a connection to the server,
// a drive with the app's files, and the things that can go wrong with each.
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { SeededRandom } from '@vantoro/core/testing'
import { defaultDiscoveryFile, homeFolder, saveAppConfig } from '../../app/engine/live/index.ts'
import type { CallArguments, CallName, SessionView } from '../../app/engine/service/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { RENDER_STAND_IN, installPlugin } from '../../stand-ins/render/index.ts'
import { FlakyProxy } from '../sync/flaky-proxy.ts'
import { BuiltApp, until } from './built-app.ts'
import { PlayedLive } from './played-live.ts'
import { vitalsEnv } from './vitals.ts'

const HABITS = { echo: 60, insertJoinsGroup: true, selects: true }
/** How long a person watches an app that is in no session before they open it by hand. */
const PATIENCE_MS = 45_000

export interface Studio {
  folder: string
  built: string
  serverPort: number
  random: SeededRandom
  /** Writes into the evening's diary. */
  note: (who: string, what: string) => void
}

export class Seat {
  readonly name: string
  readonly app: BuiltApp
  readonly line: FlakyProxy
  live: PlayedLive
  engineKills = 0
  /** The names of the clips on their own track that nothing may lose. */
  readonly ownClips = new Set<string>()
  private readonly studio: Studio
  private readonly homeDir: string
  private readonly liveOptions: LiveOptions
  private readonly seen = new Set<string>()
  private clipsDrawn = 0
  /** What is done in a new Live before the running app has paired it is written over. */
  private liveIsNew = false
  private hasDrive = true
  private inSessionAt = performance.now()

  static async start(name: string, live: LiveOptions, studio: Studio): Promise<Seat> {
    const dataDir = homeFolder(join(studio.folder, name))
    mkdirSync(dataDir, { recursive: true })
    await saveAppConfig({ name, setupDone: true }, dataDir)
    return new Seat(name, live, studio, await FlakyProxy.start(studio.serverPort))
  }

  private constructor(name: string, live: LiveOptions, studio: Studio, line: FlakyProxy) {
    const homeDir = join(studio.folder, name)
    this.name = name
    this.studio = studio
    this.homeDir = homeDir
    this.line = line
    const plugins = join(homeDir, 'Plug-ins')
    for (const plugin of live.plugins ?? []) installPlugin(plugins, { name: plugin })
    this.liveOptions = {
      ...live,
      homeDir,
      habits: HABITS,
      env: { HOME: homeDir },
      installDir: join(homeDir, 'Live'),
      startable: true,
      discoveryFile: defaultDiscoveryFile(homeDir),
    }
    this.live = new PlayedLive(this.liveOptions, studio.random.int(2 ** 31))
    this.app = new BuiltApp(studio.built, homeDir, {
      ...vitalsEnv(join(studio.folder, 'vitals'), name),
      KESTRIN_RELAY_URL: this.serverUrl,
      KESTRIN_RENDER_EXE: RENDER_STAND_IN,
      KESTRIN_PLUGIN_DIRS: plugins,
    })
  }

  get serverUrl(): string {
    return `http://127.0.0.1:${this.line.port}`
  }

  get session(): SessionView | undefined {
    return this.app.state?.session ?? undefined
  }

  get inStep(): boolean {
    const { sync, joining, relay } = this.session ?? {}
    return sync === 'in-sync' && !joining && relay?.status === 'synced'
  }

  async setUp(): Promise<void> {
    await until(`${this.name}'s app sees Live`, () => this.app.state?.live.status === 'connected')
    await this.app.call('storage.move', { folder: this.drive, anyway: true }).catch((error) => {
      // Wine makes no links to folders: there the app's files stay at home, and no drive is unplugged.
      if (!messageOf(error).includes('ENOTSUP')) throw error
      this.hasDrive = false
    })
    const project = join(this.homeDir, 'Music', 'Song Project')
    mkdirSync(project, { recursive: true })
    await this.live.ask('save', join(project, 'Song.als'))
  }

  /** A call that may be refused, as any is while the engine or the server is away. */
  press<Name extends CallName>(name: Name, ...params: CallArguments<Name>): void {
    this.note(`presses ${name} ${JSON.stringify(params)}`)
    this.app.call(name, ...params).catch((error: unknown) => this.note(messageOf(error)))
  }

  /** Reads the window, and answers what it asks. */
  attend(): void {
    const { state } = this.app
    if (!state) return
    const { session, opening, pending, notices, recent } = state
    if (this.inStep) this.liveIsNew = false
    const isNew = (key: string): boolean => !this.seen.has(key) && !!this.seen.add(key)
    const run = this.app.enginesStarted
    for (const { id, title, body } of notices)
      if (isNew(`${run} notice ${id}`)) this.note(`reads "${title}": ${body}`)
    const { replace, save, stop, stalled } = session?.joining ?? {}
    for (const [kind, question] of Object.entries({ replace, save, stop, stalled })) {
      if (!question || !isNew(`${run} question ${question.id}`)) continue
      this.note(`is asked: ${kind} ${JSON.stringify(question)}`)
      this.press('session.replace', { id: question.id, use: true })
    }
    if (opening?.stage === 'ask' && isNew(`${run} opening ${opening.id}`))
      this.press('opening.confirm', { id: opening.id, merge: opening.merges !== undefined })

    if (session || pending) this.inSessionAt = performance.now()
    else if (recent[0] && performance.now() - this.inSessionAt > PATIENCE_MS) {
      this.inSessionAt = performance.now()
      this.press('recent.open', { id: recent[0].id })
    }
  }

  async drawOwnClip(): Promise<void> {
    if (this.liveIsNew) return
    const start = 8 * this.clipsDrawn++
    const name = `${this.name} at ${start}`
    if (!(await this.live.ask('drawOwnClip', this.name, name, start))) return
    this.note(`draws "${name}"`)
    this.ownClips.add(name)
  }

  async killEngine(): Promise<void> {
    if (!this.app.enginePid) return
    this.engineKills++
    this.app.killEngine()
    await until(`${this.name}'s engine is back`, () => this.app.state)
  }

  /** `witness`: what that Live had got of their work counts as shared. The unsaved rest may be lost. */
  async killLive(saves: boolean, witness: Seat, away: () => Promise<void>): Promise<void> {
    if (saves) await this.live.ask('save')
    const shared = await witness.live.ask('clipNames').catch(() => [])
    const setFile = (await this.live.ask('setFile'))!
    await this.live.kill()
    const drawn = [...this.ownClips]
    await away()
    this.liveIsNew = true
    const { fill: _, demo: __, ...options } = this.liveOptions
    this.live = new PlayedLive({ ...options, setFile }, this.studio.random.int(2 ** 31))
    const left = new Set([...shared, ...(await this.live.ask('clipNames'))])
    for (const name of drawn) if (!left.has(name)) this.ownClips.delete(name)
  }

  async unplugDrive(away: () => Promise<void>): Promise<void> {
    if (!this.hasDrive) return
    renameSync(this.drive, `${this.drive} away`)
    await away()
    renameSync(`${this.drive} away`, this.drive)
  }

  async fillDisk(away: () => Promise<void>): Promise<void> {
    const file = join(this.app.dataDir, 'space-test.json')
    writeFileSync(file, '{"freeMb": 10}')
    await away()
    rmSync(file)
  }

  note(what: string): void {
    this.studio.note(this.name, what)
  }

  /** Gives the app's exit code. */
  async stop(): Promise<number | null> {
    const code = await this.app.quit()
    await this.live.kill()
    this.line.close()
    return code
  }

  private get drive(): string {
    return join(this.homeDir, 'Drive')
  }
}
