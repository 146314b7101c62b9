// Does a job on a thread of its own, and on this one only when that thread can't be had.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { messageOf } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { WorkApart } from '../../sets/index.ts'
import type { FileComparison } from './compare-files.ts'
import { runJob } from './jobs.ts'
import type { Job, Kind, Result, WorkerAnswer } from './jobs.ts'

const COMPARE_LIMIT_MS = 60_000
/** Live waits for nothing meanwhile. */
const RESYNC_LIMIT_MS = 300_000
const WORKER_NAMES = ['setfile-worker.ts', 'setfile-worker.js']
const STOPPED = 'the sync stopped'

export interface SetComparison extends FileComparison {
  /** False when it had to run on the engine's own thread; `why` says why. */
  apart: boolean
  why?: string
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

/** Whether a copy of Live's open Set is exactly the Set's file. */
export async function compareSetApart(
  here: string,
  there: string,
  worker: string | null,
  options: ApartOptions,
): Promise<SetComparison> {
  const job: Job<'compareSetToFile'> = { kind: 'compareSetToFile', input: [here, there] }
  const { result, ...how } = await runApart(job, worker, options)
  return { ...result, ...how }
}

/** For resyncs. */
export const workApart =
  ({ clock, env }: Pick<Computer, 'clock' | 'env'>): WorkApart =>
  async (kind, ...input) => {
    const options = { clock, limitMs: RESYNC_LIMIT_MS }
    return (await runApart({ kind, input } as Job<typeof kind>, setFileWorker(env), options)).result
  }

async function runApart<K extends Kind>(
  job: Job<K>,
  worker: string | null,
  options: ApartOptions,
): Promise<{ result: Result<K>; apart: boolean; why?: string }> {
  if (options.signal?.aborted) throw new Error(STOPPED)
  const onThisThread = (why: string) => ({ result: runJob(job), apart: false, why })
  const noFile = 'no file for the thread of Set files'
  if (worker === null) return onThisThread(noFile)
  if (!existsSync(worker)) return onThisThread(`${noFile} at ${worker}`)
  let thread: Worker
  try {
    thread = new Worker(worker, { workerData: job })
  } catch (error) {
    return onThisThread(`the thread didn't start: ${messageOf(error)}`)
  }
  return { result: (await answerOf(thread, options)) as Result<K>, apart: true }
}

function answerOf(thread: Worker, options: ApartOptions): Promise<Result> {
  const { clock, signal, limitMs = COMPARE_LIMIT_MS } = options
  const { promise, resolve, reject } = Promise.withResolvers<Result>()
  const fail = (why: string): void => reject(new Error(why))
  const onAbort = (): void => fail(STOPPED)
  thread.on('message', (answer: WorkerAnswer | null) => {
    if (answer?.result) resolve(answer.result)
    else fail(answer?.error ?? 'the thread of Set files gave no answer')
  })
  thread.on('error', (error) => fail(`the thread of Set files failed: ${messageOf(error)}`))
  thread.on('exit', (code) => fail(`the thread of Set files ended (${code}) with no answer`))
  signal?.addEventListener('abort', onAbort)
  const cancelLimit = clock.after(limitMs, () =>
    fail(`the thread of Set files gave no answer in ${limitMs} ms`),
  )
  return promise.finally(() => {
    cancelLimit()
    signal?.removeEventListener('abort', onAbort)
    void thread.terminate()
  })
}
