// SQLite writes every change to the end of a log first and copies it to its place later, which waits
// for the disk: 10 ms here, much more on a slow one. A thread does most of that copying, so that no
// edit waits. It starts with the first few hundred batches.
import { Worker } from 'node:worker_threads'

const BATCHES_PER_CHECKPOINT = 250
const CLOSE_MS = 5000

export class Checkpoints {
  private readonly file: string
  private thread: Worker | null = null
  private batches = 0
  /** Becomes 1 when the thread has closed the database. */
  private readonly closed = new Int32Array(new SharedArrayBuffer(4))

  constructor(file: string) {
    this.file = file
  }

  batchWritten(): void {
    if (++this.batches < BATCHES_PER_CHECKPOINT) return
    this.batches = 0
    this.thread ??= this.start()
    this.thread.postMessage('checkpoint')
  }

  /** Copied with the next batch: the last snapshot of a relay that stops needs no thread, closing copies it. */
  snapshotWritten(): void {
    this.batches = BATCHES_PER_CHECKPOINT
  }

  /** Waits for the thread: afterwards the folder is released. */
  close(): void {
    if (!this.thread) return
    this.thread.postMessage('close')
    Atomics.wait(this.closed, 0, 0, CLOSE_MS)
  }

  private start(): Worker {
    const thread = new Worker(`(${checkpointThread.toString()})()`, {
      eval: true,
      workerData: { file: this.file, closed: this.closed },
    })
    thread.unref()
    // Without the thread SQLite copies for itself, only less smoothly.
    thread.on('error', () => {}).on('exit', () => Atomics.store(this.closed, 0, 1))
    return thread
  }
}

/** Handed to the thread as text, so that a built relay is one file: it can use nothing around it. */
function checkpointThread(): void {
  const { DatabaseSync } = process.getBuiltinModule('node:sqlite')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { file, closed } = workerData as { file: string; closed: Int32Array }
  const db = new DatabaseSync(file)
  // Passive: concurrent writers aren't blocked.
  const checkpoint = db.prepare('PRAGMA wal_checkpoint(PASSIVE)')

  parentPort!.on('message', (message: 'checkpoint' | 'close') => {
    if (message === 'checkpoint') {
      checkpoint.get()
      return
    }
    db.close()
    Atomics.store(closed, 0, 1)
    Atomics.notify(closed, 0)
    parentPort!.close()
  })
}
