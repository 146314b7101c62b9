// The engine in a process of its own, driven over its message channel as the main process drives it.
import { fork } from 'node:child_process'
import type { ChildProcess, Serializable } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, readdirSync } from 'node:fs'
import { createServer } from 'node:net'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type {
  AppState,
  CallAnswer,
  CallArguments,
  CallName,
  CallResult,
  MessageFromEngine,
} from '../../app/engine/service/index.ts'

import { PROGRAM_ENV } from '../../stand-ins/live/index.ts'

export const ENGINE_MAIN = fileURLToPath(
  new URL('../../app/engine/service/main.ts', import.meta.url),
)
const LOOPBACK_ENGINE = fileURLToPath(new URL('loopback-engine.ts', import.meta.url))

export interface ForkOptions {
  /** The user's home folder; the data folder is ".kestrin" in it. */
  home: string
  program?: string
  env?: Record<string, string>
  serialization?: 'json' | 'advanced'
}

export class ForkedEngine {
  readonly process: ChildProcess
  readonly messages: MessageFromEngine[] = []
  readonly exited: Promise<number | null>
  private readonly home: string
  private readonly waits = new Set<() => void>()
  private calls = 0

  constructor({ home, program = LOOPBACK_ENGINE, env, serialization = 'advanced' }: ForkOptions) {
    this.home = home
    this.process = fork(program, {
      execArgv: [],
      serialization,
      env: {
        ...process.env,
        ...PROGRAM_ENV,
        HOME: home,
        USERPROFILE: home,
        KESTRIN_HOME: join(home, '.kestrin'),
        ...env,
      },
    })
    this.process.on('message', (message) => {
      const received = message as MessageFromEngine
      // As a main process with an empty store would answer.
      if (received.t === 'secret')
        return void this.process.send({ t: 'secret-result', id: received.id, ok: true }, () => {})
      this.messages.push(received)
      for (const look of this.waits) look()
    })
    // The channel closes after its last message, which may be later than the exit.
    const ended = Promise.all([once(this.process, 'exit'), once(this.process, 'disconnect')])
    this.exited = ended.then(([[code]]) => code as number | null)
  }

  get state(): AppState | undefined {
    return this.messages.findLast((message) => message.t === 'state')?.state
  }

  get log(): string {
    const folder = join(this.home, '.kestrin', 'logs')
    return readdirSync(folder)
      .map((name) => readFileSync(join(folder, name), 'utf8'))
      .join('')
  }

  send(message: unknown): void {
    this.process.send(message as Serializable)
  }

  answerTo(name: string, params?: unknown): Promise<CallAnswer> {
    const id = ++this.calls
    this.send({ t: 'call', id, name, params })
    return this.waitFor(() =>
      this.messages.filter((message) => message.t === 'result').find((result) => result.id === id),
    )
  }

  async call<Name extends CallName>(
    name: Name,
    ...params: CallArguments<Name>
  ): Promise<CallResult<Name>> {
    const answer = await this.answerTo(name, params[0])
    if (!answer.ok) throw new Error(answer.message)
    return answer.result as CallResult<Name>
  }

  /** Resolves with what `find` makes of the first state, from the current one on, for which that is something. */
  until<Found>(find: (state: AppState) => Found | undefined | null | false): Promise<Found> {
    return this.waitFor(() => this.state && find(this.state))
  }

  /** Resolves with the exit code. */
  stop(): Promise<number | null> {
    if (this.process.connected) this.process.send({ t: 'stop' }, () => {})
    return this.exited
  }

  private waitFor<Found>(find: () => Found | undefined | null | false): Promise<Found> {
    const { promise, resolve, reject } = Promise.withResolvers<Found>()
    const look = (): void => {
      const found = find()
      if (!found) return
      this.waits.delete(look)
      resolve(found)
    }
    this.waits.add(look)
    look()
    void this.exited.then((code) => reject(new Error(`the engine ended with code ${code}`)))
    return promise
  }
}

/** Has the engine host on a port that is free now. */
export async function hostOnFreePort(engine: ForkedEngine): Promise<void> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await once(server.close(), 'close')
  await engine.call('settings.update', { hosting: { mode: 'local', port } })
}
