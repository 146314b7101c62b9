// A helper program responds with one line, and is killed if it hasn't exited shortly after.
import { thisComputer } from '../computer.ts'
import type { Computer } from '../computer.ts'
import { BorrowError } from './borrow-error.ts'

/** How long a program that has answered, or hasn't in time, may go on. */
const LINGER_MS = 2000

export type RunHelper = (
  program: string,
  args: readonly string[],
  limitMs: number,
) => Promise<string>

/** The first line of the program's output. */
export async function runHelper(
  program: string,
  args: readonly string[],
  limitMs: number,
  { clock, spawn }: Pick<Computer, 'clock' | 'spawn'> = thisComputer(),
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const fail = (code: string, message: string): void => reject(new BorrowError(code, message))

  const child = start(spawn, program, args)
  child.on('error', (error) => reject(notRun(error)))
  child.on('close', () => fail('no_answer', 'the take reader ended without an answer'))
  child.stderr.resume()
  let said = ''
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    said += text
    const end = said.indexOf('\n')
    if (end >= 0) resolve(said.slice(0, end))
  })

  const stopLimit = clock.after(limitMs, () => {
    fail('timeout', `the take reader didn't answer in ${Math.round(limitMs / 1000)} s`)
  })
  return promise.finally(() => {
    stopLimit()
    clock.after(LINGER_MS, () => child.kill(), true)
  })
}

function start(spawn: Computer['spawn'], program: string, args: readonly string[]) {
  try {
    return spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
  } catch (error) {
    // Most failures arrive as an event, but spawn throws when Windows or a virus scanner blocks the
    // program.
    throw notRun(error as Error)
  }
}

const notRun = ({ message }: Error): BorrowError =>
  new BorrowError('spawn', `the take reader can't be run: ${message}`)
