// Runs a comparison on a thread of its own, and on this one only when that thread can't be had.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { messageOf } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { ComparedSets } from '../../sets/index.ts'
import type { FileComparison } from './compare-files.ts'
import { COMPARISONS } from './comparisons.ts'
import type { ComparisonJob, ComparisonResult, Kind, WorkerAnswer } from './comparisons.ts'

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
  const { result, ...how } = await compareApart({ kind: 'unsaved', here, there }, worker, options)
  return { ...result, ...how }
}

/** What a resync has to know of the two. */
export async function compareForResync(
  here: string,
  there: string,
  { clock, env }: Pick<Computer, 'clock' | 'env'>,
): Promise<ComparedSets> {
  const options = { clock, limitMs: RESYNC_LIMIT_MS }
  const job = { kind: 'resync', here, there } as const
  return (await compareApart(job, setFileWorker(env), options)).result
}

async function compareApart<K extends Kind>(
  job: ComparisonJob<K>,
  worker: string | null,
  options: ApartOptions,
): Promise<{ result: ComparisonResult<K>; apart: boolean; why?: string }> {
  if (options.signal?.aborted) throw new Error(STOPPED)
  const onThisThread = (why: string) => ({
    result: COMPARISONS[job.kind](job.here, job.there) as ComparisonResult<K>,
    apart: false,
    why,
  })
  const noFile = "no file for the comparison's own thread"
  if (worker === null) return onThisThread(noFile)
  if (!existsSync(worker)) return onThisThread(`${noFile} at ${worker}`)
  let thread: Worker
  try {
    thread = new Worker(worker, { workerData: job })
  } catch (error) {
    return onThisThread(`the thread didn't start: ${messageOf(error)}`)
  }
  return { result: (await answerOf(thread, options)) as ComparisonResult<K>, apart: true }
}

function answerOf(thread: Worker, options: ApartOptions): Promise<ComparisonResult> {
  const { clock, signal, limitMs = COMPARE_LIMIT_MS } = options
  const { promise, resolve, reject } = Promise.withResolvers<ComparisonResult>()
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
