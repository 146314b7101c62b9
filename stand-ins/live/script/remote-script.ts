// The Remote Script as the engine meets it: it listens on the loopback address, lets one app in (and
// observers beside it), answers requests and pushes what happens in Live.
import { createServer, type AddressInfo, type Server } from 'node:net'
import type { Duplex } from 'node:stream'
import { messageOf, newSecret } from '@vantoro/core'
import type { Live } from '../live.ts'
import { Refusal, asText } from '../set/objects.ts'
import { Client, type Message } from './client.ts'
import { REQUESTS, NOTIFICATIONS, type Request } from './requests/index.ts'
import { ChangeReporter } from './change-reporter.ts'
import { welcome } from './welcome.ts'
import { scriptFiles } from './fingerprint.ts'

/** The read-only requests, which an observer may send. */
const OBSERVING = new Set(['ping', 'snapshot', 'contents', 'probe', 'shadows'])

export class RemoteScript {
  readonly reporter: ChangeReporter
  readonly token: string
  /** This load of the script: another one with every Set that is opened. */
  instance: string
  /** As they were loaded: a later change on disk reaches Live only with a new run. */
  files: Message
  port = 0
  private readonly live: Live
  private readonly server: Server
  private readonly clients = new Set<Client>()
  /** Requests that Live hasn't begun. */
  private readonly waiting = new Map<Client, Set<number>>()
  /** Batches of commands are carried out one after another. */
  private applies: Promise<void> = Promise.resolve()

  constructor(live: Live, token = newSecret()) {
    this.live = live
    this.token = token
    this.instance = live.newId(12)
    this.files = scriptFiles(live.env.KESTRIN_SCRIPT_DIR)
    this.reporter = new ChangeReporter(live)
    this.server = createServer({ noDelay: true }, (socket) => this.accept(socket))
  }

  accept(socket: Duplex): void {
    const client = new Client(socket, this.live.log, {
      received: (from, message) => this.receive(from, message),
      closed: (gone) => this.removeClient(gone),
    })
    this.clients.add(client)
  }

  async listen(port: number): Promise<void> {
    this.port = port
    if (this.live.options.listens === false) return
    await new Promise<void>((resolve, reject) => {
      this.server.once('error', reject)
      this.server.listen(port, '127.0.0.1', resolve)
    })
    this.port = (this.server.address() as AddressInfo).port
  }

  get app(): Client | null {
    for (const client of this.clients) if (client.role === 'app') return client
    return null
  }

  push(message: Message): void {
    this.live.thread.run(() => this.app?.send(message))
  }

  /** Reports something that Live's main thread has no part in, such as the dialog that blocks it. */
  pushNow(message: Message): void {
    this.app?.send(message)
  }

  /** Another Set is opened: the script ends and starts again. */
  restart(): void {
    this.instance = this.live.newId(12)
    this.files = scriptFiles(this.live.env.KESTRIN_SCRIPT_DIR)
    this.dropClients()
  }

  dropClients(): void {
    for (const client of this.clients) this.drop(client)
  }

  /** Gone at once for the script, whenever the socket follows: the next app finds its place free. */
  private drop(client: Client): void {
    this.removeClient(client)
    client.role = 'unknown'
    client.close()
  }

  async close(): Promise<void> {
    this.reporter.close()
    this.dropClients()
    await new Promise((resolve) => this.server.close(resolve))
  }

  private removeClient(client: Client): void {
    this.clients.delete(client)
    this.waiting.delete(client)
    if (client.role !== 'app') return
    this.reporter.undoReports.on = false
    this.live.undoKeys = { undo: false, redo: false }
    this.live.automation.stop()
  }

  private receive(client: Client, message: Message): void {
    // What a dropped client had sent before it heard of it.
    if (!this.clients.has(client)) return
    if (client.role === 'unknown') {
      if (message.t === 'hello') this.greet(client, message)
      else {
        // Live's program was started with a Set: the Live that runs opens it.
        if (message.t === 'open' && message.token === this.token) this.live.openFor(message.path)
        client.close()
      }
      return
    }
    const { t, rid } = message
    if (t === 'cancel') {
      if (this.waiting.get(client)?.delete(Number(rid))) {
        client.send({ t: 'error', rid, message: 'The request was cancelled' })
      }
      return
    }
    if (typeof rid !== 'number') {
      const notification = client.role === 'app' ? NOTIFICATIONS.get(t) : undefined
      if (notification) this.live.thread.run(() => notification(this.live, message))
      return
    }
    let waiting = this.waiting.get(client)
    if (!waiting) this.waiting.set(client, (waiting = new Set()))
    waiting.add(rid)
    const turn = (): Promise<void> =>
      new Promise((done) => {
        this.live.thread.run(() => void this.answer(client, message as Request).finally(done))
      })
    // Live reads nothing out while it freezes a track: the app that asked for that may be gone, and the next one
    // would never hear of it.
    if (t === 'apply' || t === 'snapshot') this.applies = this.applies.then(turn)
    else void turn()
  }

  private greet(client: Client, message: Message): void {
    const refuse = (code: string, text: string): void => {
      client.send({ t: 'error', code, message: text })
      client.close()
    }
    if (message.token !== this.token) {
      refuse('unauthorized', 'The token isn’t this Live’s')
      return
    }
    const observer = message.role === 'observer'
    const app = this.app
    if (!observer && app) {
      if (message.takeover !== true) {
        refuse('busy', 'Another app is connected')
        return
      }
      this.drop(app)
    }
    client.role = observer ? 'observer' : 'app'
    client.agent = asText(message.agent ?? '')
    this.live.thread.run(() => client.send(welcome(this.live)))
  }

  private async answer(client: Client, request: Request): Promise<void> {
    const { t, rid } = request
    // Cancelled before it began: it was answered already.
    if (!this.waiting.get(client)?.delete(rid)) return
    const reply = (answer: Message, lateMs = 0): void => {
      this.live.thread.run(() => {
        const when = lateMs > 0 ? this.live.pass(lateMs) : undefined
        client.send({ ...answer, t: answer.t ?? t, rid }, when)
      })
    }
    const handler = Object.hasOwn(REQUESTS, t) ? REQUESTS[t] : undefined
    const observes = OBSERVING.has(t) || (t === 'device' && request.op === 'alsinfo')
    if (!handler) reply({ t: 'error', message: 'unknown request' })
    else if (client.role !== 'app' && !observes) {
      reply({ t: 'error', message: 'An observer may not ask this' })
    } else {
      try {
        const answer = handler(this.live, request)
        // A synchronous result is sent immediately, before anything else can happen in Live.
        reply(
          answer instanceof Promise ? await answer : answer,
          t === 'apply' ? this.live.lateMs : 0,
        )
      } catch (error) {
        const message = messageOf(error)
        if (!(error instanceof Refusal)) this.live.log.error(`“${t}” failed`, { error: message })
        reply({ t: 'error', message })
      }
    }
  }
}
