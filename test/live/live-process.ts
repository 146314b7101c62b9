// The stand-in for Live as a program of its own, controlled over stdin.
import { spawn } from 'node:child_process'
import type { ChildProcessByStdio } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { fileURLToPath } from 'node:url'

const PROGRAM = fileURLToPath(new URL('../../stand-ins/live/main.ts', import.meta.url))

interface Said {
  event: string
  result?: unknown
  error?: string
}

export class LiveProcess {
  private readonly program: ChildProcessByStdio<Writable, Readable, null>
  private readonly heard: ((said: Said) => void)[] = []

  private constructor(switches: readonly string[]) {
    const { execPath, execArgv } = process
    this.program = spawn(execPath, [...execArgv, PROGRAM, '--quiet', ...switches], {
      stdio: ['pipe', 'pipe', 'inherit'],
    })
    createInterface({ input: this.program.stdout }).on('line', (line) =>
      this.heard.shift()?.(JSON.parse(line) as Said),
    )
  }

  static async start(...switches: string[]): Promise<LiveProcess> {
    const live = new LiveProcess(switches)
    await live.next()
    return live
  }

  /** Runs a lever and returns its result, once that was sent to the app. */
  async do<T = unknown>(lever: string, given: object = {}): Promise<T> {
    this.program.stdin.write(JSON.stringify({ do: lever, ...given }) + '\n')
    const { event, result, error } = await this.next()
    if (event !== 'done') throw new Error(`${lever}: ${error}`)
    return result as T
  }

  quit(): Promise<void> {
    return this.end('SIGTERM')
  }

  /** As a crash does, it leaves its files behind. */
  kill(): Promise<void> {
    return this.end('SIGKILL')
  }

  private async end(signal: NodeJS.Signals): Promise<void> {
    if (this.program.exitCode !== null || this.program.signalCode !== null) return
    this.program.kill(signal)
    await once(this.program, 'exit')
  }

  private next(): Promise<Said> {
    return new Promise((resolve) => this.heard.push(resolve))
  }
}
