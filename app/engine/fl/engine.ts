// The FL flavour's engine beside the service: it listens for FL's script, runs at most one FL
// session, and answers the window's calls while FL Studio is the chosen program.
import { join } from 'node:path'
import { Emitter, errorCode, messageOf, TimerScope } from '@vantoro/core'
import type { JsonObject, Logger } from '@vantoro/core'
import type { Computer } from '../live/index.ts'
import type { AppState } from '../service/index.ts'
import {
  checkScript,
  documentsFolder,
  hasScript,
  installScript,
  isFlRunning,
  scriptTargetIn,
} from './installation.ts'
import {
  isLocalAddress,
  NOT_AN_INVITE,
  parseFlInvite,
  peek,
  SESSION_GONE,
  unreachableMessage,
} from './invite.ts'
import { hostPreview, overlay, projectName, sessionName } from './overlay.ts'
import type { FlStatus } from './overlay.ts'
import { RELAY_PORT } from './relay/messages.ts'
import { DEFAULT_PORT, listenForFl } from './script-link.ts'
import type { FlConnection, FlListener } from './script-link.ts'
import { FlSession, isSwitchName } from './session.ts'
import type { FlSessionOptions } from './session.ts'
import { FlSettings } from './settings.ts'
import { recordOf, textOf } from './values.ts'

const LOOK_EVERY_MS = 4000

export interface FlEngineOptions {
  computer: Computer
  home: string
  /** The script's files among the app's resources. */
  scriptDir?: string | undefined
  log: Logger
  scriptPort?: number
  relayPort?: number
  /** The address on which a hosted session listens; all interfaces unless given. */
  listen?: string
}

function refuse(message: string): never {
  throw new Error(message)
}
const notYet = (): never => refuse("That isn't in FL Studio sessions yet.")

export class FlEngine extends Emitter<{ changed: [] }> {
  private readonly options: FlEngineOptions
  private readonly status: FlStatus
  private readonly timers: TimerScope
  private scriptTarget: string
  private server: FlListener | undefined
  private session: FlSession | undefined
  private linksOpened = 0

  private readonly calls = new Map<string, (params: JsonObject, base: AppState) => unknown>([
    ['fl.daw', ({ daw }, base) => this.choose(daw === 'live' ? 'live' : 'fl', base)],
    ['fl.setup', () => this.setUp()],
    ['session.hostPreview', () => hostPreview(this.status.conn) ?? { plan: 'start' }],
    ['session.host', (_, base) => this.host(base)],
    ['session.check', ({ link }) => this.check(textOf(link))],
    ['session.join', ({ link }, base) => this.join(textOf(link), base)],
    ['session.leave', () => this.leave()],
    [
      'session.switch',
      ({ name, on }) =>
        (this.session ?? refuse("You're not in a session.")).setSwitch(
          isSwitchName(name) ? name : refuse("There's no such switch."),
          on === true,
        ),
    ],
    ['session.resync', notYet],
    ['session.rekey', notYet],
    ['session.remove', notYet],
    [
      'recent.open',
      ({ id }) => {
        const entry = this.status.settings.recent.find((recent) => recent.id === id)
        this.show(entry?.link ?? refuse("That session isn't in your recent sessions any more."))
      },
    ],
    ['recent.forget', ({ id }) => this.status.settings.forget(id).then(() => this.update())],
    ['live.reconnect', () => this.listen()],
    [
      'link.open',
      ({ url }) =>
        parseFlInvite(textOf(url))
          ? this.show(textOf(url))
          : refuse('That link is for Ableton Live: switch Vantoro to Ableton Live to open it.'),
    ],
    ['link.dismiss', ({ id }) => id === this.status.opened?.id && this.update({ opened: null })],
    [
      'notice.dismiss',
      ({ id }) => {
        this.status.dismissed.add(id)
        this.update()
      },
    ],
  ])

  constructor(options: FlEngineOptions) {
    super()
    const { computer, home, log } = options
    this.options = options
    this.timers = new TimerScope(computer.clock)
    this.scriptTarget = scriptTargetIn(join(computer.homeDir, 'Documents'))
    this.status = {
      rev: 0,
      conn: undefined,
      serverError: undefined,
      flRunning: false,
      scriptState: 'unknown',
      pending: null,
      opened: null,
      dismissed: new Set(),
      settings: new FlSettings(join(home, 'fl.json'), log),
    }
  }

  get active(): boolean {
    return this.status.settings.daw === 'fl'
  }

  /** Where FL's script connects, while that port is held. */
  get scriptPort(): number | undefined {
    return this.server?.port
  }

  async start(): Promise<void> {
    this.scriptTarget = scriptTargetIn(await documentsFolder(this.options.computer))
    await this.checkScript()
    await this.listen()
    this.timers.every(LOOK_EVERY_MS, () => void this.look())
    void this.look()
  }

  async stop(): Promise<void> {
    this.timers.stop()
    await this.session?.stop().catch(() => {})
    this.session = undefined
    await this.server?.close()
  }

  handles(name: string): boolean {
    return name.startsWith('fl.') || (this.active && this.calls.has(name))
  }

  async call(name: string, params: unknown, base: AppState): Promise<unknown> {
    const handler = this.calls.get(name) ?? refuse(`Unknown command ${name}`)
    return handler(recordOf(params), base)
  }

  view(base: AppState): AppState {
    return overlay(base, this.status, this.session?.info(), this.timers.now())
  }

  private update(changes: Partial<FlStatus> = {}): void {
    Object.assign(this.status, changes)
    if (this.timers.stopped) return
    this.status.rev++
    this.emit('changed')
  }

  private async listen(): Promise<void> {
    if (this.server) return
    const { log, scriptPort: port = DEFAULT_PORT } = this.options
    try {
      this.server = await listenForFl((conn) => this.connected(conn), { port })
      if (this.timers.stopped) await this.server.close()
      this.update({ serverError: undefined })
    } catch (cause) {
      const error = messageOf(cause)
      log.warn("FL Studio: can't listen for its script", { port, error })
      if (!this.server) this.update({ serverError: error })
    }
  }

  private connected(conn: FlConnection): void {
    const { log } = this.options
    const { fl, api, script } = conn.hello
    this.status.conn?.close()
    log.info('FL Studio connected', { fl, api, script })
    conn.on('title', () => this.update())
    conn.on('internals', ({ on, why, gen = null }) => {
      log.info("FL Studio's internals", { on, why, gen })
      this.update()
    })
    conn.on('closed', () => {
      if (this.status.conn !== conn) return
      log.info('FL Studio went')
      this.update({ conn: undefined })
      void this.look()
    })
    this.update({ conn, flRunning: true })
    void this.session?.attach(conn)
  }

  private async look(): Promise<void> {
    if (this.timers.stopped) return
    await this.checkScript()
    if (this.status.conn) return
    const flRunning = await isFlRunning(this.options.computer)
    if (!this.status.conn && flRunning !== this.status.flRunning) this.update({ flRunning })
  }

  private async checkScript(): Promise<void> {
    const scriptState = await checkScript(this.options.scriptDir, this.scriptTarget)
    if (scriptState !== this.status.scriptState) this.update({ scriptState })
  }

  private async setUp(): Promise<{ path: string }> {
    const { scriptDir, log } = this.options
    const path = this.scriptTarget
    if (!scriptDir || !hasScript(scriptDir))
      refuse("This build of Vantoro doesn't have FL Studio's script in it.")
    if (this.status.conn || this.status.flRunning)
      refuse("Close FL Studio first (it holds Vantoro's helper while it runs), then add it again.")
    await installScript(scriptDir, path)
    log.info("FL Studio's script put in place", { path })
    await this.checkScript()
    this.update()
    return { path }
  }

  private async choose(daw: 'fl' | 'live', base: AppState): Promise<void> {
    if (daw === this.status.settings.daw) return
    if (this.session || this.status.pending) refuse('Leave the FL Studio session first.')
    if (base.session) refuse('Leave the Ableton Live session first.')
    await this.status.settings.choose(daw)
    this.update()
  }

  private async check(link: string): Promise<unknown> {
    const invite = parseFlInvite(link)
    if (!invite)
      refuse(
        /^(https?:\/\/|kestrin:)/i.test(link.trim())
          ? "That's an invite to an Ableton Live session: switch Vantoro to Ableton Live to join it."
          : NOT_AN_INVITE,
      )
    const { address } = invite
    const found = await peek(link, this.options.computer)
    if ('error' in found)
      refuse(found.error === 'gone' ? SESSION_GONE : unreachableMessage(address))
    const [host] = found.peers
    return {
      name: host ? sessionName(host.name) : `Session at ${address}`,
      server: address,
      local: isLocalAddress(address),
      peers: found.peers.map(({ name }) => name),
      who: found.peers.map((peer) => ({ ...peer, ...(peer === host && { host: true }) })),
      replaces: projectName(this.status.conn),
      resume: false,
      access: 'editor',
    }
  }

  private async host({ profile }: AppState): Promise<void> {
    const { home, listen, relayPort: port = RELAY_PORT } = this.options
    if (this.session || this.status.pending) refuse('A session is already running.')
    await this.enter('host', ['Starting the session…', 'Sharing your project…'], () =>
      FlSession.host({
        ...this.sessionOptions(profile, 'Host'),
        filesDir: join(home, 'fl', 'relay-files'),
        port,
        listen,
      }),
    ).catch((error: unknown) =>
      refuse(
        errorCode(error) === 'EADDRINUSE'
          ? `Another program uses port ${port} on this computer, where an FL Studio session's server listens. Close it, then start again.`
          : messageOf(error),
      ),
    )
  }

  /** Joining replaces the project that FL has open, so the person first reads what it does. */
  private show(link: string): void {
    const { room } = parseFlInvite(link)!
    this.update({ opened: { id: ++this.linksOpened, kind: 'session', link, room } })
  }

  private async join(link: string, { profile }: AppState): Promise<void> {
    const invite = parseFlInvite(link)
    if (this.session?.role === 'guest' && invite?.room === this.session.room)
      return this.session.moveTo(invite.address)
    if (this.session || this.status.pending) refuse('Leave this session first.')
    await this.enter(
      'join',
      ['Connecting…', "Making the session's project in FL Studio…"],
      async () => {
        const session = await FlSession.join(link, this.sessionOptions(profile, 'Guest'))
        const { room: id, address: server, client } = session
        await this.status.settings.remember({
          id,
          name: sessionName(client.peers[0]?.name),
          link: link.trim(),
          server,
          lastUsed: this.timers.now(),
        })
        return session
      },
    )
  }

  private async enter(
    kind: 'host' | 'join',
    steps: [opening: string, attaching: string],
    open: () => Promise<FlSession>,
  ): Promise<void> {
    if (!this.status.conn) refuse('Open FL Studio first.')
    this.update({ pending: { kind, step: steps[0] } })
    try {
      const session = await open()
      if (this.timers.stopped) return await session.stop()
      this.session = session
      session.on('changed', () => this.update())
      this.update({ pending: { kind, step: steps[1] } })
      if (this.status.conn) await session.attach(this.status.conn)
    } finally {
      this.update({ pending: null })
    }
  }

  private async leave(): Promise<void> {
    const { session } = this
    if (!session) return
    this.update({
      pending: {
        kind: 'leave',
        step: session.role === 'host' ? 'Ending the session…' : 'Leaving…',
      },
    })
    try {
      await session.stop()
    } finally {
      if (this.session === session) this.session = undefined
      this.update({ pending: null })
    }
  }

  private sessionOptions({ name, color }: AppState['profile'], unnamed: string): FlSessionOptions {
    const { computer, home, log } = this.options
    return {
      computer,
      name: name || unnamed,
      color,
      samplesDir: join(home, 'fl', 'samples'),
      log: (line) => log.info(`fl: ${line}`),
    }
  }
}
