// On Windows Live holds a recording open until it lets go of the Set. A small program of ours reads it
// through Live's own handle, so that a take can be shared as soon as it ends.
import { existsSync } from 'node:fs'
import { isPlainObject, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { findBundled } from '../bundled.ts'
import type { BundledPlace } from '../bundled.ts'
import { thisComputer } from '../computer.ts'
import type { Computer } from '../computer.ts'
import { BorrowError } from './borrow-error.ts'
import { runHelper } from './run-helper.ts'
import type { RunHelper } from './run-helper.ts'

/** Whose handles the program may use. */
export const LIVE_PROGRAM = 'Ableton Live'

const HELPER_REL = 'native/takes/kestrin-takes.exe'
const HELPER_ENV = 'KESTRIN_TAKES_EXE'
const COPY_MS = 120_000
const LONGEST_QUOTE = 200

export interface Borrowing {
  /** Live's process id. */
  pid: number
  path: string
  dest: string
  program?: string
  exe?: string | null
  run?: RunHelper
  timeoutMs?: number
}

/** Copies a file that Live holds open; returns the copy's size. */
export type TakeReader = (path: string, dest: string) => Promise<{ size: number }>

export function takesHelper(
  platform: NodeJS.Platform = process.platform,
  place?: BundledPlace,
): string | null {
  if (platform !== 'win32') return null
  try {
    return findBundled(HELPER_REL, HELPER_ENV, undefined, place)
  } catch {
    return null
  }
}

export async function borrow(borrowing: Borrowing): Promise<{ size: number }> {
  const { pid, path, dest, program = LIVE_PROGRAM, run = runHelper } = borrowing
  const { exe = takesHelper(), timeoutMs = COPY_MS } = borrowing
  if (!exe || !existsSync(exe)) throw noHelper()
  const line = await run(exe, ['copy', String(pid), program, path, dest], timeoutMs)
  const answer = readAnswer(line)
  if (answer.ok === true && typeof answer.size === 'number') return { size: answer.size }
  const { code, message, win32 } = answer
  throw new BorrowError(
    typeof code === 'string' ? code : 'failed',
    typeof message === 'string' ? message : 'the take reader failed',
    typeof win32 === 'number' ? win32 : undefined,
  )
}

/** Undefined where no helper is needed: other systems allow reading a file while it is written. */
export function liveTakeReader(
  pid: () => number | null | undefined,
  log: Logger = noopLogger,
  computer: Pick<Computer, 'platform' | 'env' | 'clock' | 'spawn'> = thisComputer(),
): TakeReader | undefined {
  const { platform, env } = computer
  if (platform !== 'win32') return undefined
  return async (path, dest) => {
    const live = pid()
    if (!live) {
      const message = "Live's process isn't known (Vantoro in Live is out of date?)"
      throw new BorrowError('no_live', message)
    }
    const exe = takesHelper(platform, { env })
    if (!exe) throw noHelper()
    log.debug("reading a take through Live's handle", { path })
    return borrow({ pid: live, path, dest, exe, run: (...call) => runHelper(...call, computer) })
  }
}

const noHelper = (): BorrowError => new BorrowError('no_helper', "kestrin-takes.exe isn't there")

function readAnswer(line: string): Record<string, unknown> {
  try {
    const answer: unknown = JSON.parse(line)
    return isPlainObject(answer) ? answer : {}
  } catch {
    const said = line.slice(0, LONGEST_QUOTE)
    throw new BorrowError('bad_answer', `the take reader said: ${said}`)
  }
}
