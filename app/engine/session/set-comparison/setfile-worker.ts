// The comparison's thread: it answers once.
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '@vantoro/core'
import type { WorkerAnswer } from './compare-apart.ts'
import { compareSetToFile } from './compare-files.ts'

function answer({ copy, file }: { copy: string; file: string }): WorkerAnswer {
  try {
    return { result: compareSetToFile(copy, file) }
  } catch (error) {
    return { error: messageOf(error) }
  }
}

parentPort?.postMessage(answer(workerData))
