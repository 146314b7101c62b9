// The render program as a child process. It runs other people's code, so nothing here assumes that it
// behaves: it is ended with a signal that it can't catch, and its pipes may outlive it.
import type { ChildProcess, StdioOptions } from 'node:child_process'
import { constants } from 'node:os'
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'

export type ChildComputer = Pick<Computer, 'clock' | 'spawn' | 'setPriority'>

export const BELOW_NORMAL = constants.priority.PRIORITY_BELOW_NORMAL
export const NO_PROGRAM = "the render program isn't there"

/** How long output may still arrive after the exit: a plug-in's helper process can hold the pipes for good. */
const DRAIN_MS = 2000

export interface ChildEnd {
  /** Null when a signal ended it, or it never ran. */
  code: number | null
  /** Why it couldn't be started. */
  failure?: string
}

export interface Child {
  /** Absent when the start failed at once. */
  process: ChildProcess | undefined
  kill(): void
}

/** `onEnd` is called exactly once, never before this returns, and after the last output. */
export function startChild(
  computer: ChildComputer,
  exe: string,
  args: readonly string[],
  { stdio, priority }: { stdio: StdioOptions; priority: number | undefined },
  onEnd: (end: ChildEnd) => void,
): Child {
  let child: ChildProcess
  try {
    child = computer.spawn(exe, args, { stdio, windowsHide: true })
  } catch (error) {
    queueMicrotask(() => onEnd({ code: null, failure: messageOf(error) }))
    return { process: undefined, kill: () => {} }
  }

  let ended = false
  let cancelDrain: Cancel | undefined
  const end = (outcome: ChildEnd): void => {
    if (ended) return
    ended = true
    cancelDrain?.()
    for (const pipe of [child.stdin, child.stdout, child.stderr]) pipe?.destroy()
    onEnd(outcome)
  }
  child.on('error', (error) => {
    // With a pid the error is that of a signal, and the child still runs.
    if (child.pid === undefined) end({ code: null, failure: messageOf(error) })
  })
  child.on('exit', (code) => {
    if (!ended) cancelDrain = computer.clock.after(DRAIN_MS, () => end({ code }))
  })
  child.on('close', (code) => end({ code }))
  // A broken pipe means that the child is gone, which its exit reports.
  for (const pipe of [child.stdin, child.stdout, child.stderr]) pipe?.on('error', () => {})

  try {
    if (priority !== undefined && child.pid !== undefined) computer.setPriority(child.pid, priority)
  } catch {
    // It runs as well at the usual priority.
  }
  const kill = (): void => {
    if (child.pid !== undefined) child.kill('SIGKILL')
  }
  return { process: child, kill }
}
