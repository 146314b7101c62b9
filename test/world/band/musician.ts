// One person in a simulated session: their computer with its Live, and the `Session` that runs on it.
import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'
import { fieldsOf, pause, textOf } from '@vantoro/core'
import { UNSHOWN_PROBLEMS } from '../../../app/engine/context/index.ts'
import type { Problem } from '../../../app/engine/context/index.ts'
import { Session, SessionStore } from '../../../app/engine/session/index.ts'
import type {
  ReplaceAnswer,
  ReplaceAsk,
  SessionOptions,
} from '../../../app/engine/session/index.ts'
import type { Live, LiveOptions } from '../../../stand-ins/live/index.ts'
import type { SimComputer, SimComputerOptions, SimSession } from '../simulation/index.ts'
import { Drive } from './drive.ts'

/** Whoever kept their Set only because there was no room for a copy has the app sync again after that. */
const FREES_DISK_MS = 60_000
const SAVES_AGAIN_MS = 3000

export interface MusicianOptions extends SimComputerOptions {
  role?: 'host' | 'editor' | 'viewer'
  /** Their storage folder lies on a drive that can be unplugged. */
  drive?: boolean
  session?: Partial<SessionOptions>
}

/** A store that writes nothing more once its program was killed. */
function mortalStore(store: SessionStore, isKilled: () => boolean): SessionStore {
  const writes = [
    'saveLatest',
    'saveSaved',
    'saveLeft',
    'keepFormer',
    'keepLeft',
    'savePrefs',
    'saveOwed',
  ] as const
  for (const name of writes) {
    const write: (...args: never[]) => Promise<void> = store[name].bind(store)
    store[name] = async (...args: unknown[]) =>
      isKilled() ? undefined : write(...(args as never[]))
  }
  return store
}

export class Musician {
  readonly name: string
  readonly computer: SimComputer
  readonly role: 'host' | 'editor' | 'viewer'
  /** Everything that their sessions told them, and asked them. */
  readonly problems: Problem[] = []
  readonly asked: ReplaceAsk[] = []
  /** The Sets that the session's version replaced, as the copies that they were told of. */
  readonly keptCopies: string[] = []
  /** How many of their takes, or of others', their app has moved into take lanes. It says so. */
  takesMoved = 0
  /** When that happened last. */
  replacedAt = -Infinity
  /** Their answer when the session's version is to replace their Set. */
  agreesToReplace: ReplaceAnswer | 'with a copy' = true
  readonly drive: Drive | undefined

  private readonly room: SimSession
  private readonly options: MusicianOptions
  private current: Session | undefined
  private readonly killed = new WeakSet<Session>()

  constructor(computer: SimComputer, room: SimSession, options: MusicianOptions) {
    this.name = computer.name
    this.computer = computer
    this.room = room
    this.role = options.role ?? 'editor'
    this.options = options
    if (options.drive) this.drive = new Drive(computer, () => this.current?.folderBack())
  }

  get live(): Live {
    return this.computer.live
  }

  get session(): Session {
    if (!this.current) throw new Error(`${this.name} is in no session`)
    return this.current
  }

  get inSession(): boolean {
    return this.current !== undefined
  }

  /** How many commands their Live has been sent, but for the minutely tries of a plug-in or of Max that it lacks. */
  get commandCount(): number {
    const { record, rig } = this.live
    return record.filter(({ what, said }) => {
      const { c, plugin, props } = fieldsOf(said)
      const isLacked = plugin
        ? !rig.plugins.includes(textOf(fieldsOf(plugin).name))
        : !rig.max && textOf(fieldsOf(props).className).startsWith('Mx')
      return what === 'command' && !(c === 'create' && isLacked)
    }).length
  }

  get do(): Live['do'] {
    return this.computer.do
  }

  /** Makes a session that isn't started yet; `join` does both. */
  newSession(options: Partial<SessionOptions> = {}): Session {
    const { name, computer, room, role } = this
    // Whoever comes back may be told again how things are.
    computer.texts.news()
    const store = SessionStore.forRoom(room.room, computer, computer.log)
    const session: Session = new Session({
      state: mortalStore(store, () => this.killed.has(session)),
      computer,
      logger: computer.log,
      link: {
        server: room.server,
        room: room.room,
        key: role === 'viewer' ? room.viewerKey : room.editorKey,
      },
      mode: role === 'host' ? 'host' : 'join',
      identity: { name, kind: 'live' },
      peer: `installation-${name}`,
      ...(role === 'host' && { owner: room.ownerKey }),
      // Where and when their Set is saved is up to each test.
      setName: { enabled: false },
      automation: { openInLive: async (path) => this.live.openFor(path) },
      confirmReplace: async (ask) => {
        this.asked.push(ask)
        computer.texts.add({ where: 'question', text: ask.why })
        return this.agreesToReplace === 'with a copy' ? ask.copy !== null : this.agreesToReplace
      },
      confirmSave: async ({ why }, asked) => {
        computer.texts.add({ where: 'question', text: why })
        while (!asked.aborted) {
          await pause(computer.clock, SAVES_AGAIN_MS)
          if (!asked.aborted) await this.live.do.save({})
        }
        return true
      },
      replacing: ({ copy }) => {
        this.replacedAt = computer.clock.now()
        if (copy) this.keptCopies.push(gunzipSync(readFileSync(copy)).toString())
      },
      ...(this.drive && { transfers: this.drive.storage.transfers() }),
      ...this.options.session,
      ...options,
    })
    session.on('problem', (problem) => {
      if (this.killed.has(session)) return
      this.problems.push(problem)
      const { code, message, nodeId } = problem
      if (!UNSHOWN_PROBLEMS.has(code))
        computer.texts.add({ where: 'problem', text: message, about: nodeId })
    })
    session.on('pauseWait', () =>
      computer.texts.add({ where: 'notice', text: 'Changes wait until you pause' }),
    )
    session.on('takeMoved', () => this.takesMoved++)
    session.on('setChanged', ({ kept }) => {
      if (kept && this.agreesToReplace === 'with a copy')
        computer.clock.after(FREES_DISK_MS, () => this.current === session && session.pairAgain())
    })
    return (this.current = session)
  }

  /** Needs a running clock, as `leave` does. */
  async join(options?: Partial<SessionOptions>): Promise<void> {
    const session = this.newSession(options)
    try {
      await session.start()
    } catch (error) {
      if (this.current === session) await this.leave()
      throw error
    }
  }

  /** The app ends as by `kill -9`: from this instant it sends nothing and writes no state. */
  async kill(): Promise<void> {
    const { session, computer } = this
    this.killed.add(session)
    computer.network.drop()
    computer.loopback.drop()
    session.client.close()
    session.bridge.close()
    session.files?.stop()
    await this.leave()
  }

  /** Live ends without saving, and is started with the Set's file. */
  async restartLive(options: LiveOptions = {}): Promise<void> {
    const { path } = this.live.set.record
    const { demo: _demo, fill: _fill, ...own } = this.options.live || {}
    await this.computer.startLive({ ...own, ...(path && { setFile: path }), ...options })
  }

  async leave(options?: { discard?: boolean }): Promise<void> {
    const session = this.current
    this.current = undefined
    await session?.stop(options)
  }
}
