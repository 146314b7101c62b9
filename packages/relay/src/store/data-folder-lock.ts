// One relay at a time works on a data folder: its process id stands in `relay.lock`.
import { closeSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const GUARD_MS = 5000

/** Takes the folder, or throws when another live relay has it. */
export function lockDataDir(dataDir: string): string {
  const lock = join(dataDir, 'relay.lock')
  return alone(dataDir, () => {
    const holder = readHolder(lock)
    if (holder > 0 && holder !== process.pid && processAlive(holder)) {
      throw new Error(
        `Another relay (process ${holder}) is already using ${dataDir}. Stop it first, or give this one its own data folder.`,
      )
    }
    writeFileSync(lock, String(process.pid))
    return lock
  })
}

/** Gives the folder back. The lock of a relay that came after this one stays. */
export function unlockDataDir(lock: string): void {
  if (readHolder(lock) === process.pid) rmSync(lock, { force: true })
}

/** Whether a process with that id exists, whoever it belongs to. */
export function processAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** 0 when the lock is free or names no process. */
function readHolder(lock: string): number {
  try {
    return Number(readFileSync(lock, 'utf8'))
  } catch {
    return 0
  }
}

/**
 * Keeps other relays from looking at the lock meanwhile: several may start at one moment and find
 * that its holder died. The system takes the guard from a process that ends, so it is never stale
 * itself.
 */
function alone<T>(dataDir: string, work: () => T): T {
  const file = join(dataDir, 'relay.guard')
  // Says why when the folder can't be written, which SQLite doesn't.
  closeSync(openSync(file, 'a'))
  const guard = new DatabaseSync(file, { timeout: GUARD_MS })
  try {
    guard.exec('BEGIN EXCLUSIVE')
    return work()
  } finally {
    guard.close()
  }
}
