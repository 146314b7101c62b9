// A built app in processes of its own, on the stand-in desktop, driven as its window's page drives it.
import { fork } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { homeFolder } from '../../app/engine/live/index.ts'
import type { Environment } from '../../app/engine/live/index.ts'
import type {
  AppState,
  CallAnswer,
  CallArguments,
  CallName,
  CallResult,
} from '../../app/engine/service/index.ts'
import { buildApp } from '../../scripts/build.ts'
import { environmentIn } from '../../stand-ins/demo/musician.ts'
import { DESKTOP_PROGRAM, decode, encode } from '../../stand-ins/desktop/index.ts'
import type { DesktopReport, ToPage } from '../../stand-ins/desktop/index.ts'

/**
 * A log line is parsed JSON that is cast to this shape, not checked against it, so other fields of
 * the line stay in the object and show up when a test prints it.
 */
export interface LogLine {
  level: string
  msg: string
}

/** Resolves with the first thing that `find` gives. */
export async function until<Found>(
  what: string,
  find: () => Found | undefined | null | false | Promise<Found | undefined | null | false>,
  limitMs = 120_000,
): Promise<Found> {
  // The limit is looked at between attempts only: a `find` that hangs is not cut short, and one
  // that throws ends the wait at once. An empty string or 0 counts as not found, so `find` has to
  // give something truthy.
  for (const end = performance.now() + limitMs; performance.now() < end; await delay(100)) {
    const found = await find()
    if (found) return found
  }
  throw new Error(`waited in vain until ${what}`)
}

/** The app and the relay as they are shipped: a new build, or the one that BUILT names. */
export async function provideBuild(folder: string): Promise<void> {
  if (process.env.BUILT) cpSync(process.env.BUILT, folder, { recursive: true })
  else await buildApp(folder)
}

/**
 * The forked desktop reports an address and an engine's pid. The first report opens the one
 * WebSocket, and each report fetches the state anew. Requests carry a number by which their
 * answers are matched, while pushes on the `state` channel replace `state` between requests. Wait
 * for `state` before the first `call`, as there is no socket until a report has come.
 */
export class BuiltApp {
  readonly process: ChildProcess
  readonly dataDir: string
  /** Both are absent while no engine is ready. */
  state: AppState | undefined
  /**
   * Also a gate: pushed states are ignored while this is undefined.
   */
  enginePid: number | undefined
  /**
   * Goes up once the state has been fetched, not when the report arrives.
   */
  enginesStarted = 0
  /** What its processes wrote to the terminal. */
  printed = ''
  /**
   * Made in the constructor, so that an exit long before `quit` is not missed.
   */
  private readonly ended: Promise<unknown>
  /**
   * The resolvers of requests that are still open, by request number.
   */
  private readonly answers = new Map<number, (value: unknown) => void>()
  /**
   * The promise is kept rather than the socket, so that requests made during the handshake wait
   * for it.
   */
  private window: Promise<WebSocket> | undefined
  private requests = 0

  constructor(built: string, homeDir: string, env: Environment = {}) {
    this.dataDir = homeFolder(homeDir)
    mkdirSync(this.dataDir, { recursive: true })
    const own = environmentIn(homeDir)
    // What the caller passes wins over the home folder's own environment, except for NODE_OPTIONS,
    // where both are needed and are joined.
    this.process = fork(DESKTOP_PROGRAM, [built], {
      execArgv: [],
      env: { ...own, ...env, NODE_OPTIONS: `${own.NODE_OPTIONS ?? ''} ${env.NODE_OPTIONS ?? ''}` },
      silent: true,
    })
    this.ended = once(this.process, 'exit')
    // With an encoding set, a character whose bytes are split over two chunks still arrives whole.
    for (const stream of [this.process.stdout!, this.process.stderr!])
      stream.setEncoding('utf8').on('data', (text: string) => (this.printed += text))
    this.process.on('message', (report: DesktopReport) => void this.engineReady(report))
  }

  /**
   * Reads the files anew on each access, and throws while there is no log folder. The piece after
   * a file's last line break is empty and is skipped.
   */
  get log(): LogLine[] {
    const folder = join(this.dataDir, 'logs')
    return readdirSync(folder)
      .flatMap((name) => readFileSync(join(folder, name), 'utf8').split('\n'))
      .flatMap((line) => (line ? [JSON.parse(line) as LogLine] : []))
  }

  async call<Name extends CallName>(
    name: Name,
    ...params: CallArguments<Name>
  ): Promise<CallResult<Name>> {
    // A refused call comes back as a value, and is turned into an exception here.
    const answer = (await this.invoke('call', name, ...params)) as CallAnswer
    if (!answer.ok) throw new Error(`${name}: ${answer.message}`)
    return answer.result as CallResult<Name>
  }

  /** The main process starts another one. */
  killEngine(): void {
    process.kill(this.enginePid!, 'SIGKILL')
    // Cleared at once, so that whoever polls `state` waits for the next engine instead of seeing
    // the dead one's last state.
    this.state = this.enginePid = undefined
  }

  /** Resolves with the exit code. */
  async quit(): Promise<number | null> {
    // A second `quit` is harmless: the channel is closed by then, and `ended` has already settled.
    // The code is null if a signal ended the process.
    if (this.process.connected) this.process.disconnect()
    await this.ended
    return this.process.exitCode
  }

  private async engineReady({ url, enginePid }: DesktopReport): Promise<void> {
    this.window ??= this.openWindow(url)
    // The state is set before the pid, so after `killEngine` no push gets in ahead of this full
    // state.
    this.state = (await this.invoke('state')) as AppState
    this.enginePid = enginePid
    this.enginesStarted++
  }

  private async openWindow(url: string): Promise<WebSocket> {
    // Only the first match is replaced, which also turns https into wss.
    const socket = new WebSocket(url.replace('http', 'ws'), { origin: new URL(url).origin })
    socket.on('message', (data: Buffer) => {
      const message = decode<ToPage>(data.toString())
      if (message.t === 'answer') {
        this.answers.get(message.id)?.(message.value)
        this.answers.delete(message.id)
      } else if (message.channel === 'state' && this.enginePid !== undefined)
        this.state = message.value as AppState
    })
    // Rejects if the connection fails before it opens. From then on the empty listener is needed,
    // since an `error` event without one would throw.
    await once(socket, 'open')
    return socket.on('error', () => {})
  }

  private async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = ++this.requests
    const socket = await this.window!
    socket.send(encode({ t: 'invoke', id, channel, args }))
    // Stored after sending, but in the same turn of the event loop, so the answer can't be handled
    // before its resolver is there.
    return new Promise((resolve) => this.answers.set(id, resolve))
  }
}
