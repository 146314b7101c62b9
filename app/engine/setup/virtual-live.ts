// Development runs can do without Ableton Live: a stand-in runs beside the engine.
import type { ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { createInterface } from 'node:readline'
import { isPlainObject, parseJson } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { findPython, headlessScript } from '../live/index.ts'
import type { Computer } from '../live/index.ts'
import { virtualLiveArguments } from './virtual-live-arguments.ts'
import type { VirtualLiveSwitches } from './virtual-live-arguments.ts'

const START_MS = 20_000
const STOP_MS = 3000

export interface VirtualLiveOptions extends VirtualLiveSwitches {
  python?: string
  /** 0 for any. */
  port?: number
  /** Gets each line of the program's error output. */
  onLog?: (line: string) => void
}

type Program = ChildProcessByStdio<Writable, Readable, Readable>

export interface VirtualLive {
  endpoint: { port: number; token: string }
  process: Program
  stop(): Promise<void>
}

export async function startVirtualLive(
  options: VirtualLiveOptions,
  computer: Pick<Computer, 'clock' | 'env' | 'platform' | 'run' | 'spawn'>,
): Promise<VirtualLive> {
  const { clock, spawn } = computer
  const { cmd, args } = await findPython(options.python, computer)
  const fixed = ['--port', String(options.port ?? 0), '--tick-ms', '40']
  const all = [...args, headlessScript(computer), ...fixed, ...virtualLiveArguments(options)]
  const program = spawn(cmd, all, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true })
  // Its stdin fails when it exits first; the exit is reported elsewhere.
  program.stdin.on('error', () => {})
  const { onLog } = options
  if (onLog) createInterface({ input: program.stderr }).on('line', onLog)
  else program.stderr.resume()

  const endpoint = await new Promise<VirtualLive['endpoint']>((resolve, reject) => {
    const fail = (message: string): void => {
      cancel()
      program.kill()
      reject(new Error(message))
    }
    const cancel = clock.after(START_MS, () => fail('virtual Live did not start within 20 s'))
    program.on('error', ({ message }) => {
      const python = [cmd, ...args].join(' ')
      fail(
        `could not start Python (${python}): ${message}. Install Python 3.11+ or set KESTRIN_PYTHON.`,
      )
    })
    program.on('exit', (code) => fail(`virtual Live exited early (code ${code})`))
    createInterface({ input: program.stdout }).on('line', (line) => {
      const ready = readyEndpoint(line)
      if (!ready) return
      cancel()
      resolve(ready)
    })
  })
  return { endpoint, process: program, stop: () => stop(program, clock) }
}

function readyEndpoint(line: string): VirtualLive['endpoint'] | null {
  const said = parseJson(line)
  if (!isPlainObject(said) || said.event !== 'ready') return null
  const { port, token } = said
  return typeof port === 'number' && port && typeof token === 'string' && token
    ? { port, token }
    : null
}

/** The program ends when its input does. */
function stop(program: Program, clock: Clock): Promise<void> {
  if (program.exitCode !== null || program.signalCode !== null) return Promise.resolve()
  return new Promise((resolve) => {
    const cancel = clock.after(STOP_MS, () => program.kill('SIGKILL'), true)
    program.once('exit', () => {
      cancel()
      resolve()
    })
    program.stdin.end()
  })
}
