// One relay at a time works on a data folder. Its process id is in `relay.lock`, which alone proves
// little: when a relay has died, another program may get its id, and relays in two containers may have
// the same. So a relay also keeps `relay.guard` locked, until the system sees it end in whatever way.
import {
  closeSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { errorCode } from '@vantoro/core'
import { openDatabase } from './sqlite.ts'

const SQLITE_BUSY = 5

interface Hold {
  guard: DatabaseSync
  /** A relay may start again in this process while the one before it still stops. */
  stores: number
}

/** The folders that this process has, by their locks. */
const holds = new Map<string, Hold>()

/** Takes the folder, or throws when another live relay has it. */
export function lockDataDir(dataDir: string): string {
  const lock = join(dataDir, 'relay.lock')
  const hold = holds.get(lock)
  if (hold) hold.stores++
  else holds.set(lock, { guard: takeFolder(dataDir, lock), stores: 1 })
  return lock
}

/** Releases the folder. The lock of a relay that came after this one stays. */
export function unlockDataDir(lock: string): void {
  const hold = holds.get(lock)
  if (!hold || --hold.stores > 0) return
  holds.delete(lock)
  if (readHolder(lock) === process.pid) rmSync(lock, { force: true })
  hold.guard.close()
}

/** Whether a process with that id exists, whoever it belongs to. */
function processAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return errorCode(error) === 'EPERM'
  }
}

function takeFolder(dataDir: string, lock: string): DatabaseSync {
  const file = join(dataDir, 'relay.guard')
  const guard = lockGuard(file)
  try {
    const holder = readHolder(lock)
    if (!guard || (isOther(holder) && !isFromGuard(lock, file))) {
      const who = holder > 0 ? ` (process ${holder})` : ''
      throw new Error(
        `Another relay${who} is already using ${dataDir}. Stop it first, or give this one its own data folder.`,
      )
    }
    writeFileSync(lock, String(process.pid))
    const now = new Date()
    for (const path of [lock, file]) utimesSync(path, now, now)
    return guard
  } catch (error) {
    guard?.close()
    throw error
  }
}

/** Null when another relay has it. */
function lockGuard(file: string): DatabaseSync | null {
  // Says why when the folder can't be written, which SQLite doesn't.
  closeSync(openSync(file, 'a'))
  const guard = openDatabase(file)
  try {
    guard.exec('BEGIN EXCLUSIVE')
    return guard
  } catch (error) {
    guard.close()
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null
    throw error
  }
}

/** 0 when the lock is free or names no process. */
function readHolder(lock: string): number {
  try {
    return Number(readFileSync(lock, 'utf8')) || 0
  } catch {
    return 0
  }
}

const isOther = (holder: number): boolean =>
  holder > 0 && holder !== process.pid && processAlive(holder)

/**
 * A lock as old as the guard was written by a relay that kept a guard: if that is free, the relay
 * died.
 */
const isFromGuard = (lock: string, guard: string): boolean =>
  statSync(lock).mtimeMs === statSync(guard).mtimeMs
