// The thread: it does one job.
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '@vantoro/core'
import { runJob } from './jobs.ts'
import type { Job, WorkerAnswer } from './jobs.ts'

function answer(job: Job): WorkerAnswer {
  try {
    return { result: runJob(job) }
  } catch (error) {
    return { error: messageOf(error) }
  }
}

parentPort?.postMessage(answer(workerData))
