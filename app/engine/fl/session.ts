// One FL session as this peer takes part in it: the relay client, the host's own relay, a bridge
// for as long as FL is connected, the shared switches and the activity.
import { Emitter, messageOf } from '@vantoro/core'
import type { Computer } from '../live/index.ts'
import { Bridge } from './bridge/bridge.ts'
import type { Unshared } from './bridge/files.ts'
import { SWITCHES } from './bridge/key-model.ts'
import type { SwitchName, Together } from './bridge/key-model.ts'
import { SESSION_ID } from './document.ts'
import type { FlDoc } from './document.ts'
import {
  flLanAddresses,
  NOT_AN_INVITE,
  parseFlInvite,
  SESSION_GONE,
  unreachableMessage,
} from './invite.ts'
import { RelayClient, urlsOf } from './relay/client.ts'
import { NO_SUCH_SESSION, RELAY_PORT } from './relay/messages.ts'
import type { FlPeer } from './relay/messages.ts'
import { startFlRelay } from './relay/relay.ts'
import type { FlRelay } from './relay/relay.ts'
import type { FlConnection, Person } from './script-link.ts'
import { recordOf, same } from './values.ts'

/** Of silence: a large project on a busy line takes as long as it takes. */
const JOIN_TIMEOUT_MS = 10_000
const ACTIVITY = 80
const UNKNOWN_COLOR = '#9aa0a6'
const SWITCH_LABELS: Record<SwitchName, string> = {
  solo: 'solo',
  transport: 'loop and playhead',
  play: 'play',
  record: 'record',
  launch: 'launch',
  metronome: 'the metronome',
}

export interface FlSessionOptions {
  computer: Computer
  name: string
  color?: string | undefined
  samplesDir?: string
  log?: (line: string) => void
}

export interface FlHostOptions extends FlSessionOptions {
  filesDir?: string
  port?: number | undefined
  listen?: string | undefined
}

export type FlState = 'waiting' | 'syncing' | 'in-sync' | 'paused'
type Switches = Record<SwitchName, { on: boolean; by?: string }>
type Actor = { name: string; color: string }
type Activity = {
  id: string
  at: number
  kind: 'session' | 'edit' | 'joined' | 'left'
  text: string
  actor?: Actor
}

export interface FlSessionInfo {
  role: 'host' | 'guest'
  room: string
  invite: string
  addresses: string[]
  port: number
  online: boolean
  gone: boolean
  offlineSince?: number
  peers: (FlPeer & { me: boolean; host: boolean })[]
  fl: FlState
  switches: Switches
  activity: Activity[]
  startedAt: number
}

export const isSwitchName = (name: unknown): name is SwitchName =>
  SWITCHES.some((known) => known === name)

const switchesOf = (doc: FlDoc): Switches =>
  Object.fromEntries(
    SWITCHES.map((name) => {
      const { on, by } = recordOf(doc.prop(SESSION_ID, `sw.${name}`))
      return [name, { on: on === true, ...(typeof by === 'string' && { by }) }]
    }),
  ) as Switches

const clientFor = (
  address: string,
  room: string,
  { name, color, computer }: FlSessionOptions,
): RelayClient => new RelayClient({ ...urlsOf(address), room, name, color, computer })

export class FlSession extends Emitter<{ changed: []; ended: [text: string] }> {
  readonly role: 'host' | 'guest'
  readonly room: string
  address: string
  readonly client: RelayClient
  bridge: Bridge | undefined
  private readonly relay: FlRelay | undefined
  private readonly options: FlSessionOptions
  private readonly startedAt: number
  private flState: FlState = 'waiting'
  /** Only once the host's project is uploaded: joining an empty session would empty its FL. */
  private shared = false
  private readonly unshared: Unshared = new Map()
  private switches: Switches
  private activity: Activity[] = []
  private entries = 0
  private peersSeen: FlPeer[]
  private offlineSince: number | undefined
  private stopped = false

  static async host(options: FlHostOptions): Promise<FlSession> {
    const { computer, filesDir, port = RELAY_PORT, listen = '0.0.0.0' } = options
    const room = computer.randomBytes(12).toString('base64url')
    const relay = await startFlRelay({
      port,
      host: listen,
      rooms: [room],
      filesDir,
      clock: computer.clock,
    })
    const address = `127.0.0.1:${relay.port}`
    const client = clientFor(address, room, options)
    try {
      await client.connect()
    } catch (error) {
      await relay.close()
      throw error
    }
    return new FlSession({ address, room }, client, options, relay)
  }

  static async join(text: string, options: FlSessionOptions): Promise<FlSession> {
    const invite = parseFlInvite(text)
    if (!invite) throw new Error(NOT_AN_INVITE)
    const client = clientFor(invite.address, invite.room, options)
    let read = 0
    const cancel = options.computer.clock.every(JOIN_TIMEOUT_MS, () => {
      if (client.bytesRead === read) client.drop()
      read = client.bytesRead
    })
    try {
      await client.connect()
    } catch (cause) {
      client.close()
      throw new Error(
        messageOf(cause) === NO_SUCH_SESSION ? SESSION_GONE : unreachableMessage(invite.address),
        { cause },
      )
    } finally {
      cancel()
    }
    return new FlSession(invite, client, options)
  }

  private constructor(
    where: { address: string; room: string },
    client: RelayClient,
    options: FlSessionOptions,
    relay?: FlRelay,
  ) {
    super()
    const { clock } = options.computer
    this.role = relay ? 'host' : 'guest'
    this.room = where.room
    this.address = where.address
    this.client = client
    this.relay = relay
    this.options = options
    this.startedAt = clock.now()
    this.switches = switchesOf(client.doc)
    this.peersSeen = client.peers
    client.on('peers', (peers) => this.followPeers(peers))
    client.on('change', () => this.followSwitches())
    client.on('closed', () => {
      this.offlineSince ??= clock.now()
      this.emit('changed')
    })
    client.on('back', () => {
      this.offlineSince = undefined
      this.followSwitches()
      this.emit('changed')
    })
    this.add('session', relay ? 'You started the session' : 'You joined the session')
  }

  /** Never fails: a failure is logged and shown in the activity. */
  async attach(fl: FlConnection): Promise<void> {
    if (this.stopped) return
    this.bridge?.stop()
    const { computer, log, samplesDir } = this.options
    const bridge = new Bridge(fl, this.client, {
      computer,
      log,
      samplesDir,
      unshared: this.unshared,
      ...this.together(),
      onNotice: (text, who) => this.noticed(text, who),
      onUploaded: () => (this.shared = true),
    })
    this.bridge = bridge
    const mode = this.role === 'host' && !this.shared ? 'host' : 'join'
    this.setFlState('syncing')
    const started = bridge.start(mode)
    // After the bridge's own listeners, so that it has paused by the time this one runs.
    fl.on('project', () => {
      if (this.bridge !== bridge || !bridge.isPaused || this.flState === 'paused') return
      this.setFlState('paused')
      this.add(
        'session',
        'FL Studio opened another project: the session is paused there (close FL Studio and open it again to go on)',
      )
    })
    fl.on('closed', () => this.detach(bridge))
    try {
      await started
      if (this.bridge !== bridge || bridge.isPaused) return
      this.setFlState('in-sync')
      this.add(
        'session',
        mode === 'host'
          ? "Your FL Studio project is the session's"
          : "The session's project is in your FL Studio",
      )
    } catch (error) {
      log?.(`FL Studio: ${messageOf(error)}`)
      this.detach(bridge)
      if (!this.bridge && !this.stopped)
        this.add(
          'session',
          "FL Studio couldn't take the session's project: close FL Studio and open it again to try again",
        )
    }
  }

  /** The host's computer has another address today, and the guest its new invite. */
  moveTo(address: string): void {
    this.address = address
    this.client.moveTo(address)
  }

  setSwitch(name: string, on: boolean): void {
    if (!isSwitchName(name)) throw new Error(`no switch ${name}`)
    const { client } = this
    const by = client.peers.find(({ id }) => id === client.me)?.name ?? this.options.name
    client.submit([{ op: 'set', id: SESSION_ID, props: { [`sw.${name}`]: { on, by } } }])
  }

  together(): Together {
    const { play, launch } = this.switches
    return {
      ...Object.fromEntries(SWITCHES.map((name) => [name, this.switches[name].on])),
      launch: play.on || launch.on,
    }
  }

  info(): FlSessionInfo {
    const { role, room, address, client, offlineSince, startedAt } = this
    const port = Number(address.split(':').at(-1))
    const addresses =
      role === 'host'
        ? flLanAddresses(this.options.computer).map((ip) => `${ip}:${port}`)
        : [address]
    return {
      role,
      room,
      addresses,
      port,
      startedAt,
      invite: `${addresses[0] ?? address}/${room}`,
      online: client.online,
      gone: client.gone,
      ...(offlineSince !== undefined && { offlineSince }),
      peers: client.peers.map((peer, index) => ({
        ...peer,
        me: peer.id === client.me,
        host: index === 0,
      })),
      fl: this.flState,
      switches: structuredClone(this.switches),
      activity: [...this.activity],
    }
  }

  async stop(): Promise<void> {
    if (this.stopped) return
    this.stopped = true
    this.bridge?.stop()
    this.bridge = undefined
    this.client.close()
    await this.relay?.close()
    this.emit('ended', this.role === 'host' ? 'You ended the session' : 'You left the session')
  }

  private detach(bridge: Bridge): void {
    if (this.bridge !== bridge) return
    bridge.stop()
    this.bridge = undefined
    this.setFlState('waiting')
  }

  private setFlState(state: FlState): void {
    if (this.flState === state) return
    this.flState = state
    this.emit('changed')
  }

  private followSwitches(): void {
    const before = this.switches
    this.switches = switchesOf(this.client.doc)
    if (same(before, this.switches)) return
    for (const name of SWITCHES) {
      const { on, by = 'Somebody' } = this.switches[name]
      if (on === before[name].on) continue
      const color = this.client.peers.find((peer) => peer.name === by)?.color ?? UNKNOWN_COLOR
      this.add('edit', `turned ${SWITCH_LABELS[name]} for everyone ${on ? 'on' : 'off'}`, {
        name: by,
        color,
      })
    }
    this.bridge?.setTogether(this.together())
    this.emit('changed')
  }

  private followPeers(peers: FlPeer[]): void {
    const before = this.peersSeen
    this.peersSeen = peers
    const lacks = (list: FlPeer[], id: string): boolean => !list.some((peer) => peer.id === id)
    for (const { id, name, color } of peers)
      if (id !== this.client.me && lacks(before, id)) this.add('joined', 'joined', { name, color })
    for (const { id, name, color } of before)
      if (lacks(peers, id)) this.add('left', 'left', { name, color })
    this.emit('changed')
  }

  private noticed(text: string, who: Person | undefined): void {
    if (!who || !text.startsWith(`${who.name}: `)) return this.add('session', text)
    const color = `#${who.color.toString(16).padStart(6, '0')}`
    this.add('edit', `changed ${text.slice(who.name.length + 2)}`, { name: who.name, color })
  }

  private add(kind: Activity['kind'], text: string, actor?: Actor): void {
    const entry = {
      id: `fl${++this.entries}`,
      at: this.options.computer.clock.now(),
      kind,
      text,
      ...(actor && { actor }),
    }
    this.activity = [entry, ...this.activity].slice(0, ACTIVITY)
    this.emit('changed')
  }
}
