// The comparisons' thread: it answers once.
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '@vantoro/core'
import { COMPARISONS } from './comparisons.ts'
import type { ComparisonJob, WorkerAnswer } from './comparisons.ts'

function answer({ kind, here, there }: ComparisonJob): WorkerAnswer {
  try {
    return { result: COMPARISONS[kind](here, there) }
  } catch (error) {
    return { error: messageOf(error) }
  }
}

parentPort?.postMessage(answer(workerData))
