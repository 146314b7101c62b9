// The link to the script that runs inside FL Studio: one JSON object per line over loopback TCP.
import { once } from 'node:events'
import { createServer } from 'node:net'
import type { AddressInfo, Socket } from 'node:net'
import { Emitter, parseJson, textsOf } from '@vantoro/core'
import type { Json, JsonObject } from '@vantoro/core'
import { isRecord, recordOf, textOf } from './values.ts'
import type { Value } from './values.ts'

export const DEFAULT_PORT = 47380
const GONE = 'FL Studio is gone'

/** The colour is 0xRRGGBB. */
export type Person = { name: string; color: number }
export type Internals = { on: boolean; why: string; gen?: number }
export type WriteAnswer = { s: JsonObject; errors: JsonObject }
/** Without `rack` the script did not say which channels FL has, which is not an empty rack. */
export type RackAnswer = WriteAnswer & { rack: string[] | undefined; added: JsonObject }
export type RackAddition = { ref: string; plugin: string; kind: number; target?: Json[] }
export type RackRequest = { del: string[]; add: RackAddition[]; order: string[] }

/** What the engine sends to the script. */
export type FlScriptMessage =
  | { t: 'read' }
  | { t: 'write'; id: number; s: JsonObject; expect?: JsonObject }
  | ({ t: 'rack'; id: number } & RackRequest)
  | { t: 'ping'; n: number }
  | { t: 'others'; heads: JsonObject[] }
  | { t: 'statetest'; i: number; name: string }
  | { t: 'hover'; k: string; on: string }
  | { t: 'people'; people: Person[] }
  | { t: 'notice'; text: string; key?: string | undefined; who?: Person | undefined }

interface Events {
  changes: [s: JsonObject]
  now: [s: JsonObject]
  project: [status: Value]
  presence: [p: JsonObject]
  title: [title: string]
  internals: [internals: Internals]
  closed: []
}

type Waiter<T> = { resolve(value: T): void; reject(error: Error): void }

/**
 * `onDone` of a request runs before the script's next message is read. A promise's continuation
 * comes later, when newer changes may have been taken in already.
 */
export class FlConnection extends Emitter<Events> {
  readonly hello: JsonObject
  title: string
  internals: Internals | null = null
  closed = false
  private readonly socket: Socket
  private nextId = 1
  private readonly answers = new Map<Value, (done: JsonObject) => void>()
  private readonly pings = new Map<Value, Waiter<Json>>()
  private readonly readers: Waiter<JsonObject>[] = []
  private readonly stateTests: Waiter<Value>[] = []

  constructor(socket: Socket, hello: JsonObject) {
    super()
    this.socket = socket
    this.hello = hello
    this.title = textOf(hello.title)
    socket.once('close', () => this.end())
  }

  read(onDone?: (state: JsonObject) => void): Promise<JsonObject> {
    return this.request(onDone, (waiter) => {
      if (this.readers.push(waiter) === 1) this.send({ t: 'read' })
    })
  }

  write(
    s: JsonObject,
    expect: JsonObject = {},
    onDone?: (answer: WriteAnswer) => void,
  ): Promise<WriteAnswer> {
    return this.request(onDone, (waiter) => {
      const id = this.nextId++
      this.answers.set(id, (done) => waiter.resolve(writeAnswerOf(done)))
      this.send({ t: 'write', id, s, ...(Object.keys(expect).length > 0 && { expect }) })
    })
  }

  rack(request: RackRequest, onDone?: (answer: RackAnswer) => void): Promise<RackAnswer> {
    return this.request(onDone, (waiter) => {
      const id = this.nextId++
      this.answers.set(id, (done) =>
        waiter.resolve({
          ...writeAnswerOf(done),
          rack: Array.isArray(done.rack) ? textsOf(done.rack) : undefined,
          added: recordOf(done.added),
        }),
      )
      this.send({ t: 'rack', id, ...request })
    })
  }

  ping(): Promise<Json> {
    return this.request<Json>(undefined, (waiter) => {
      const n = this.nextId++
      this.pings.set(n, waiter)
      this.send({ t: 'ping', n })
    })
  }

  stateTest(i: number, name: string): Promise<Value> {
    return this.request<Value>(undefined, (waiter) => {
      this.stateTests.push(waiter)
      this.send({ t: 'statetest', i, name })
    })
  }

  others(heads: JsonObject[]): void {
    this.send({ t: 'others', heads })
  }

  people(people: Person[]): void {
    this.send({ t: 'people', people })
  }

  hover(k: string, on = 'people'): void {
    this.send({ t: 'hover', k, on })
  }

  notice(text: string, key?: string, who?: Person): void {
    this.send({ t: 'notice', text, key, who })
  }

  close(): void {
    this.socket.destroy()
  }

  receive(message: JsonObject): void {
    const { t, s, id, n, gen } = message
    if (t === 'changes' || t === 'now') this.emit(t, recordOf(s))
    else if (t === 'state') for (const reader of this.readers.splice(0)) reader.resolve(recordOf(s))
    else if (t === 'done') take(this.answers, id)?.(message)
    else if (t === 'project') this.emit(t, message.status)
    else if (t === 'presence') this.emit(t, recordOf(message.p))
    else if (t === 'statetest') this.stateTests.shift()?.resolve(message.r)
    else if (t === 'pong') take(this.pings, n)?.resolve(message.idle ?? [0, 0, 0])
    else if (t === 'title') {
      this.title = textOf(message.title)
      this.emit(t, this.title)
    } else if (t === 'internals') {
      this.internals = {
        on: message.on === true,
        why: textOf(message.why),
        ...(typeof gen === 'number' && { gen }),
      }
      this.emit(t, this.internals)
    }
  }

  private request<T>(
    onDone: ((value: T) => void) | undefined,
    ask: (waiter: Waiter<T>) => void,
  ): Promise<T> {
    return new Promise((resolve, reject) => {
      if (this.closed) throw new Error(GONE)
      const finish = (value: T): void => {
        try {
          onDone?.(value)
          resolve(value)
        } catch (error) {
          reject(error)
        }
      }
      ask({ resolve: finish, reject })
    })
  }

  private send(message: FlScriptMessage): void {
    if (!this.closed) this.socket.write(`${JSON.stringify(message)}\n`)
  }

  private end(): void {
    this.closed = true
    for (const answer of this.answers.values()) answer({ errors: { '*': GONE } })
    for (const waiter of [...this.readers, ...this.pings.values(), ...this.stateTests])
      waiter.reject(new Error(GONE))
    this.emit('closed')
  }
}

const writeAnswerOf = (done: JsonObject): WriteAnswer => ({
  s: recordOf(done.s),
  errors: recordOf(done.errors),
})

function take<K, V>(map: Map<K, V>, key: K): V | undefined {
  const value = map.get(key)
  map.delete(key)
  return value
}

export interface FlListener {
  port: number
  close(): Promise<void>
}

export async function listenForFl(
  onFl: (fl: FlConnection) => void,
  { port = DEFAULT_PORT, host = '127.0.0.1' }: { port?: number; host?: string } = {},
): Promise<FlListener> {
  const sockets = new Set<Socket>()
  const server = createServer({ noDelay: true }, (socket) => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket)).on('error', () => {})
    serve(socket, onFl)
  })
  await once(server.listen(port, host), 'listening')
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      for (const socket of sockets) socket.destroy()
      return new Promise((resolve) => server.close(() => resolve()))
    },
  }
}

function serve(socket: Socket, onFl: (fl: FlConnection) => void): void {
  let fl: FlConnection | undefined
  let unfinished = ''
  socket.setEncoding('utf8').on('data', (piece: string) => {
    const lines = piece.split('\n')
    lines[0] = unfinished + lines[0]
    unfinished = lines.pop() ?? ''
    for (const line of lines) {
      if (line === '' || line === '\r') continue
      const message = parseJson(line)
      if (!isRecord(message) || (!fl && message.t !== 'hello')) return void socket.destroy()
      if (fl) fl.receive(message)
      else {
        delete message.t
        fl = new FlConnection(socket, message)
        onFl(fl)
      }
    }
  })
}
