// Runs the comparison on a thread of its own, and on this one only when that thread can't be had.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { messageOf } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import { compareSetToFile } from './compare-files.ts'
import type { FileComparison } from './compare-files.ts'

const COMPARE_LIMIT_MS = 60_000
const WORKER_NAMES = ['setfile-worker.ts', 'setfile-worker.js']
const STOPPED = 'the sync stopped'

export interface SetComparison extends FileComparison {
  /** False when it had to run on the engine's own thread; `why` says why. */
  apart: boolean
  why?: string
}

export interface WorkerAnswer {
  result?: FileComparison
  error?: string
}

interface ApartOptions {
  clock: Clock
  signal?: AbortSignal
  limitMs?: number
}

/** The path of the thread's code. A packed app has it in the archive's unpacked twin. */
export function setFileWorker(env: Computer['env'], folder = import.meta.dirname): string | null {
  if (env.KESTRIN_SETFILE_WORKER) return env.KESTRIN_SETFILE_WORKER
  const folders = [folder.replace(/\.asar(?=[/\\]|$)/, '.asar.unpacked'), folder]
  const paths = folders.flatMap((dir) => WORKER_NAMES.map((name) => join(dir, name)))
  return paths.find((path) => existsSync(path)) ?? null
}

export async function compareSetApart(
  copy: string,
  file: string,
  worker: string | null,
  options: ApartOptions,
): Promise<SetComparison> {
  if (options.signal?.aborted) throw new Error(STOPPED)
  const onThisThread = (why: string): SetComparison => ({
    ...compareSetToFile(copy, file, options.clock),
    apart: false,
    why,
  })
  const noFile = "no file for the comparison's own thread"
  if (worker === null) return onThisThread(noFile)
  if (!existsSync(worker)) return onThisThread(`${noFile} at ${worker}`)
  let thread: Worker
  try {
    thread = new Worker(worker, { workerData: { copy, file } })
  } catch (error) {
    return onThisThread(`the thread didn't start: ${messageOf(error)}`)
  }
  return { ...(await answerOf(thread, options)), apart: true }
}

function answerOf(thread: Worker, options: ApartOptions): Promise<FileComparison> {
  const { clock, signal, limitMs = COMPARE_LIMIT_MS } = options
  const { promise, resolve, reject } = Promise.withResolvers<FileComparison>()
  const fail = (why: string): void => reject(new Error(why))
  const onAbort = (): void => fail(STOPPED)
  thread.on('message', (answer: WorkerAnswer | null) => {
    if (answer?.result) resolve(answer.result)
    else fail(answer?.error ?? 'the comparison gave no answer')
  })
  thread.on('error', (error) => fail(`the comparison's thread failed: ${messageOf(error)}`))
  thread.on('exit', (code) => fail(`the comparison's thread ended (${code}) with no answer`))
  signal?.addEventListener('abort', onAbort)
  const cancelLimit = clock.after(limitMs, () =>
    fail(`the comparison's thread gave no answer in ${limitMs} ms`),
  )
  return promise.finally(() => {
    cancelLimit()
    signal?.removeEventListener('abort', onAbort)
    void thread.terminate()
  })
}
