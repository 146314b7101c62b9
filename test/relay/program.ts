// The program kestrin-relay in a process of its own, as people run it.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'

export const RELAY = fileURLToPath(new URL('../../packages/relay/src/main.ts', import.meta.url))

/** How it ends when a signal asks it to. Windows has no such signals: there it is just ended. */
export const ENDED = process.platform === 'win32' ? null : 0

export interface Session {
  room: { id: string }
  editorKey: string
  viewerKey: string
  ownerKey: string
  links: { ws: string }
}

export class RelayProgram {
  readonly process: ChildProcess
  /** Everything it printed. */
  output = ''
  url = ''
  readonly ended: Promise<number | null>

  private constructor(program: string, dataDir: string, args: string[]) {
    this.process = spawn(
      process.execPath,
      [program, '--host', '127.0.0.1', '--port', '0', '--data', dataDir, ...args],
      { stdio: ['ignore', 'pipe', 'pipe'], env: { ...process.env, KESTRIN_LOG_FORMAT: 'json' } },
    )
    for (const stream of [this.process.stdout!, this.process.stderr!]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        this.output += text
      })
    }
    this.ended = once(this.process, 'close').then(([code]) => code as number | null)
  }

  /** Resolves once it listens, or once it has ended without. */
  static start(dataDir: string, ...args: string[]): Promise<RelayProgram> {
    return RelayProgram.run(RELAY, dataDir, ...args)
  }

  /** The same for a built relay. */
  static async run(program: string, dataDir: string, ...args: string[]): Promise<RelayProgram> {
    const relay = new RelayProgram(program, dataDir, args)
    const listening = new Promise<void>((resolve) => {
      relay.process.stdout!.on('data', () => {
        const [, url] = /"msg":"relay listening","url":"([^"]+)"/.exec(relay.output) ?? []
        if (url === undefined) return
        relay.url = url
        resolve()
      })
    })
    await Promise.race([listening, relay.ended])
    return relay
  }

  async end(signal: NodeJS.Signals): Promise<number | null> {
    this.process.kill(signal)
    return this.ended
  }

  async createSession(): Promise<Session> {
    const response = await fetch(`${this.url}/api/rooms`, { method: 'POST' })
    return (await response.json()) as Session
  }
}
