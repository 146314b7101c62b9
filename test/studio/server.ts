// The server between the musicians, as a process that can be killed and started again on its port: the
// built relay, or for a private session the stand-in for the public relay's passages.
import { fork } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { Cloud } from '../../stand-ins/cloud/index.ts'
import { until } from './built-app.ts'

export class Server {
  port = 0
  /** What all its runs printed. */
  printed = ''
  private readonly program: string
  private readonly dataDir: string
  private readonly env: Record<string, string>
  private process: ChildProcess | undefined

  /** Without a relay's program it serves passages. */
  constructor(relay: string | null, dataDir: string, env: Record<string, string>) {
    this.program = relay ?? import.meta.filename
    this.dataDir = dataDir
    this.env = env
  }

  async start(): Promise<void> {
    const args = ['--port', String(this.port), '--host', '127.0.0.1', '--data', this.dataDir]
    const env = { ...process.env, ...this.env, KESTRIN_LOG_FORMAT: 'json' }
    const from = this.printed.length
    this.process = fork(this.program, args, { env, silent: true, execArgv: [] })
    for (const stream of [this.process.stdout!, this.process.stderr!])
      stream.setEncoding('utf8').on('data', (text: string) => (this.printed += text))
    const port = await until('the server listens', () =>
      /listening","url":"[^"]*:(\d+)/.exec(this.printed.slice(from)),
    )
    this.port = Number(port[1])
  }

  async kill(): Promise<void> {
    if (this.process?.kill('SIGKILL')) await once(this.process, 'exit')
  }
}

if (import.meta.main) {
  const url = await new Cloud().listen(Number(process.argv[3]))
  console.log(JSON.stringify({ level: 'info', msg: 'listening', url }))
  process.on('disconnect', () => process.exit(0))
}
