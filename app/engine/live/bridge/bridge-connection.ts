// The engine's channel to the script inside Live: finds it, connects, and carries one JSON object a
// line in each direction. Its owner decides when to connect again.
import type { Duplex } from 'node:stream'
import {
  Emitter,
  backoffDelay,
  isPlainObject,
  messageOf,
  noopLogger,
  parseJson,
} from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { thisComputer } from '../computer.ts'
import type { Computer } from '../computer.ts'
import { parseLargeJson } from '../files/index.ts'
import { BridgeError, bridgeClosed, scriptUnread } from './bridge-error.ts'
import { defaultDevicesFile, dialogInDevicesFile } from './devices-file.ts'
import { DialogWait } from './dialog-wait.ts'
import { defaultDiscoveryFile, readDiscovery } from './discovery.ts'
import type { Endpoint } from './discovery.ts'
import { LineReader, joinInTurns, lengthOf } from './line-reader.ts'
import { RecordReader } from './live-records.ts'
import type { Message } from './message.ts'
import { parseModal } from './modal.ts'
import type { ModalState } from './modal.ts'
import { emitPushEvent } from './push-events.ts'
import type { BridgeEvents } from './push-events.ts'
import { hasFeature } from './readiness.ts'
import { Requests } from './requests.ts'
import type { Answer, Request } from './requests.ts'
import { readWelcome } from './welcome.ts'
import type { Welcome } from './welcome.ts'

const CONNECT_MS = 8000
const BUSY_RETRY_MS = 15_000
const RETRY_FIRST_MS = 500
const RETRY_MOST_MS = 5000
/** A longer line, such as a large Set's snapshot, is parsed over several turns. */
const LARGE_LINE = 8 * 2 ** 20
const LOOPBACK = '127.0.0.1'

/** Responses that carry Live's tree: the caller must get them before any later change is emitted. */
const TREE_ANSWERS: ReadonlySet<unknown> = new Set(['snapshot', 'apply'])

const CLOSED_BY_LIVE = 'Live closed the connection'
const NOT_RUNNING = "Live isn't connected: open Ableton Live."
const UNREACHABLE = "Can't reach Vantoro in Live. If it doesn't connect in a moment, restart Live."
const NO_WELCOME = "Live didn't answer Vantoro in time"
const TAKEN =
  'Another Vantoro app is connected to this Live. Stop it, or run this one with --takeover.'

export interface LiveBridgeOptions {
  logger?: Logger
  /** Where the script listens, in place of the discovery file. */
  endpoint?: Endpoint
  discoveryFile?: string
  agentName?: string
  role?: 'observer'
  takeover?: boolean
  requestTimeoutMs?: number
  /** How long Live may be silent before an `apply` is given up. */
  applyQuietMs?: number
  busyRetryMs?: number
  /** The native helper's status file, or false to read none. */
  devicesFile?: string | false
  computer?: Computer
}

/** A connection being opened, until the welcome or a failure. */
interface Attempt {
  welcomed(welcome: Welcome): void
  failed(error: BridgeError): void
}

export class BridgeConnection extends Emitter<BridgeEvents> {
  /** What the script said of itself and Live, kept current; null while disconnected. */
  welcome: Welcome | null = null
  modal: ModalState | null = null

  protected readonly log: Logger
  protected readonly clock: Clock
  protected readonly records: RecordReader
  private readonly options: LiveBridgeOptions
  private readonly computer: Computer
  private readonly requests: Requests
  private readonly dialogs: DialogWait
  private sock: Duplex | null = null
  private held: Promise<unknown> | null = null
  private attempt: Attempt | null = null
  private stopped = false
  /** Counts calls of `close`, so that a pending attempt notices that it was cancelled. */
  private closings = 0
  private failures = 0
  private endPause: (() => void) | null = null
  private seq = 0

  constructor(options: LiveBridgeOptions = {}) {
    super()
    this.options = options
    this.log = options.logger ?? noopLogger
    this.computer = options.computer ?? thisComputer()
    this.clock = this.computer.clock
    this.records = new RecordReader(this.log)
    this.dialogs = new DialogWait(this.clock, () => this.requests.checkAll())
    this.requests = new Requests({
      clock: this.clock,
      log: this.log,
      records: this.records,
      requestTimeoutMs: options.requestTimeoutMs,
      applyQuietMs: options.applyQuietMs,
      write: (message) => this.sendRaw(message),
      cancel: (rid) => this.cancel(rid),
      liveWaits: () => this.liveWaits(),
      waitedMs: () => this.waitedMs(),
    })
  }

  get connected(): boolean {
    return this.isOpen && this.welcome !== null
  }

  protected get isOpen(): boolean {
    return this.sock !== null
  }

  /** One attempt. */
  async connect(): Promise<Welcome> {
    this.stopped = false
    const { closings } = this
    const { endpoint, discoveryFile = defaultDiscoveryFile(this.computer.homeDir) } = this.options
    const at = endpoint ?? (await readDiscovery(discoveryFile))
    if (this.closings !== closings) throw bridgeClosed()
    if (!at) throw new BridgeError('not_running', NOT_RUNNING)
    this.emit('status', 'connecting')
    return this.open(at)
  }

  /** Attempts until Live welcomes this app, `close` is called, or another app keeps Live busy. */
  async connectWithRetry(
    onWaiting?: (error: BridgeError, delayMs: number) => void,
  ): Promise<Welcome> {
    const { busyRetryMs = BUSY_RETRY_MS } = this.options
    const { random } = this.computer
    const { closings } = this
    let busySince: number | null = null
    for (;;) {
      if (this.stopped || this.closings !== closings) throw bridgeClosed()
      try {
        return await this.connect()
      } catch (error) {
        if (this.closings !== closings) throw bridgeClosed()
        const failure = asBridgeError(error)
        if (failure.code !== 'busy') busySince = null
        else {
          busySince ??= this.clock.monotonic()
          if (this.clock.monotonic() - busySince > busyRetryMs) throw new BridgeError('busy', TAKEN)
        }
        const delay = backoffDelay(this.failures++, RETRY_FIRST_MS, RETRY_MOST_MS, random)
        this.emit('status', 'waiting', failure.message)
        onWaiting?.(failure, delay)
        await this.pause(delay)
      }
    }
  }

  close(): void {
    this.stopped = true
    this.closings++
    this.endPause?.()
    const { sock } = this
    this.sock = null
    this.attempt?.failed(bridgeClosed())
    sock?.destroy()
    this.requests.failAll('bridge closed')
  }

  /** Sends a request and returns Live's response. */
  async request(request: Request, timeoutMs?: number): Promise<Message> {
    return (await this.ask(request, timeoutMs)).message
  }

  protected async ask(request: Request, timeoutMs?: number): Promise<Answer> {
    if (!this.isOpen) throw new BridgeError('closed', 'not connected to Live')
    return this.requests.ask(request, timeoutMs)
  }

  /** Writes one line when a connection is open. */
  sendRaw(message: Message): void {
    this.sock?.write(JSON.stringify(message) + '\n')
  }

  /** Asks Live to drop a request that it hasn't begun with. */
  cancel(rid: number): void {
    if (hasFeature(this.welcome, 'live-modal')) this.sendRaw({ t: 'cancel', rid })
  }

  /** Whether Live waits on a dialog now. */
  liveWaits(): boolean {
    const waiting = this.modal?.waiting === true || this.helperSeesDialog()
    this.noteWaiting(waiting)
    return waiting
  }

  waitedMs(): number {
    return this.dialogs.ms
  }

  noteWaiting(waiting: boolean): void {
    this.dialogs.note(waiting)
  }

  /** The oldest unanswered requests, for the log. */
  waitingOn(): string[] {
    return this.requests.waitingOn()
  }

  private helperSeesDialog(): boolean {
    const { devicesFile = defaultDevicesFile(this.computer.dataDir) } = this.options
    const pid = this.welcome?.pid
    if (devicesFile === false || pid === undefined) return false
    return dialogInDevicesFile(devicesFile, pid, this.clock.now())
  }

  private pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const cancel = this.clock.after(ms, () => this.endPause?.())
      this.endPause = () => {
        this.endPause = null
        cancel()
        resolve()
      }
    })
  }

  private open({ host = LOOPBACK, port, token }: Endpoint): Promise<Welcome> {
    const socket = this.computer.openSocket(host, port)
    return new Promise((resolve, reject) => {
      const settle = (): boolean => {
        if (this.attempt !== attempt) return false
        this.attempt = null
        stopTimer()
        return true
      }
      const attempt: Attempt = {
        welcomed: (welcome) => {
          if (!settle()) return
          this.welcome = welcome
          this.failures = 0
          this.emit('connected', welcome)
          resolve(welcome)
        },
        failed: (error) => {
          if (!settle()) return
          if (this.sock === socket) this.sock = null
          socket.destroy()
          // Requests may have been written before the welcome: nobody answers them any more.
          this.requests.failAll(error.message)
          reject(error)
        },
      }
      const fail = (code: BridgeError['code'], message: string): void =>
        attempt.failed(new BridgeError(code, message))
      this.attempt?.failed(bridgeClosed())
      this.attempt = attempt
      const stopTimer: Cancel = this.clock.after(CONNECT_MS, () => fail('timeout', NO_WELCOME))

      socket.once('connect', () => this.greet(socket, token))
      socket.on('error', (error) => {
        if (this.sock === socket) this.log.debug('bridge socket error', { error: error.message })
        fail('unreachable', UNREACHABLE)
      })
      socket.on('close', () => {
        fail('closed', CLOSED_BY_LIVE)
        if (this.sock === socket) this.lost()
      })
    })
  }

  /** What Live says from now on, answers too, waits until this work on its tree has ended. */
  holdStream(work: Promise<unknown>): void {
    this.held = work.catch(() => {})
  }

  private greet(socket: Duplex, token: string): void {
    const lines = new LineReader(() => this.warnMalformed())
    let waiting = false
    const resume = (): void => {
      const { held } = this
      this.held = null
      if (held) return void held.then(() => setImmediate(resume))
      waiting = false
      drain()
    }
    const drain = (): void => {
      while (!waiting && this.sock === socket) {
        waiting = this.held !== null
        if (waiting) return resume()
        const line = lines.next()
        if (line === null) return
        if (lengthOf(line) > LARGE_LINE) {
          waiting = true
          void this.acceptLarge(line, socket).finally(() => setImmediate(resume))
          return
        }
        const text = Buffer.concat(line).toString()
        if (text.trim() === '' || !this.accept(parseJson(text)) || !lines.hasLine) continue
        // The caller continues in a microtask; the rest of the stream waits until it has.
        waiting = true
        setImmediate(resume)
      }
    }
    socket.on('data', (chunk: Buffer) => {
      this.requests.heard()
      lines.push(chunk)
      drain()
    })
    this.sock = socket
    const { agentName = 'kestrin-app', role, takeover } = this.options
    const wishes = { ...(role && { role }), ...(takeover && { takeover }) }
    this.sendRaw({ t: 'hello', token, agent: agentName, ...wishes })
  }

  private async acceptLarge(line: readonly Buffer[], socket: Duplex): Promise<void> {
    const message = await joinInTurns(line)
      .then((bytes) => parseLargeJson(bytes))
      .catch(() => undefined)
    if (this.sock === socket) this.accept(message)
  }

  /** Handles one message; true when its caller must continue before the next one is read. */
  private accept(message: unknown): boolean {
    if (!isPlainObject(message)) {
      this.warnMalformed()
      return false
    }
    const seq = ++this.seq
    const answered = this.dispatch(message, seq)
    return (
      answered && (TREE_ANSWERS.has(message.t) || this.computer.env.KESTRIN_ANSWERS_FIRST === '1')
    )
  }

  private warnMalformed(): void {
    this.log.warn('ignoring malformed message from Live')
  }

  /** True when the message answered a request. */
  private dispatch(message: Message, seq: number): boolean {
    const { t, rid } = message
    if (t === 'welcome') this.onWelcome(message)
    else if (t === 'modal' && rid === undefined) this.onModal(message)
    else if (t === 'error' && rid === undefined) this.onRefusal(message)
    else if (!emitPushEvent(message, this.receiver, seq) && typeof rid === 'number') {
      return this.requests.answer(rid, message, seq)
    }
    return false
  }

  private get receiver() {
    return { events: this, records: this.records, welcome: this.welcome }
  }

  private onWelcome(message: Message): void {
    const welcome = readWelcome(message)
    if (!welcome) return this.attempt?.failed(scriptUnread())
    this.modal = welcome.modal ?? null
    this.noteWaiting(this.modal?.waiting === true)
    this.attempt?.welcomed(welcome)
  }

  private onModal(message: Message): void {
    const modal = parseModal(message.modal)
    if (!modal) return
    this.modal = modal
    if (this.welcome) this.welcome.modal = modal
    this.noteWaiting(modal.waiting)
    this.emit('modal', modal)
  }

  private onRefusal({ code, message }: Message): void {
    if (code !== 'unauthorized' && code !== 'busy') return
    this.attempt?.failed(new BridgeError(code, typeof message === 'string' ? message : code))
  }

  /** A welcomed connection closed by itself. */
  private lost(): void {
    this.sock = null
    this.welcome = null
    this.modal = null
    this.noteWaiting(false)
    this.requests.failAll(CLOSED_BY_LIVE)
    this.emit('disconnected', 'connection closed')
  }
}

const asBridgeError = (error: unknown): BridgeError =>
  error instanceof BridgeError ? error : new BridgeError('unreachable', messageOf(error))
