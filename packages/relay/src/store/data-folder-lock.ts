// One relay at a time works on a data folder: its process id stands in `relay.lock`.
//
// Several relays may start at one moment and find the lock of one that died. So a lock comes into
// place whole, and a dead one is moved aside and looked at again before it goes: it may have become
// a live one, which is put back. While it lies aside, it still counts.
import {
  constants,
  copyFileSync,
  linkSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { newId } from '@vantoro/core'

const LOCK = 'relay.lock'
const ASIDE = `${LOCK}.aside-`

/** Takes the folder, or throws when another live relay has it. Deleting the file gives it back. */
export function lockDataDir(dataDir: string): string {
  const lock = join(dataDir, LOCK)
  const own = join(dataDir, `${LOCK}.new-${newId()}`)
  writeFileSync(own, String(process.pid))
  try {
    for (;;) {
      if (putInPlace(own, lock) && !returnLiveLock(dataDir, lock)) return lock
      const holder = otherHolder(lock)
      if (holder !== null) {
        throw new Error(
          `Another relay (process ${holder}) is already using ${dataDir}. Stop it first, or give this one its own data folder.`,
        )
      }
      takeAway(dataDir, lock)
    }
  } finally {
    rmSync(own, { force: true })
  }
}

/** Whether a process with that id exists, whoever it belongs to. */
export function processAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return codeOf(error) === 'EPERM'
  }
}

/** The process that a lock names, if it lives and isn't this one. */
function otherHolder(lock: string): number | null {
  let pid: number
  try {
    pid = Number(readFileSync(lock, 'utf8'))
  } catch {
    return null
  }
  const isOther = Number.isInteger(pid) && pid > 0 && pid !== process.pid
  return isOther && processAlive(pid) ? pid : null
}

function takeAway(dataDir: string, lock: string): void {
  const aside = join(dataDir, ASIDE + newId())
  try {
    renameSync(lock, aside)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    throw error
  }
  if (otherHolder(aside) === null) rmSync(aside, { force: true })
  else giveBack(aside, lock)
}

/** Makes room for a live lock that another relay has just moved aside. */
function returnLiveLock(dataDir: string, lock: string): boolean {
  const aside = readdirSync(dataDir)
    .filter((name) => name.startsWith(ASIDE))
    .map((name) => join(dataDir, name))
    .find((file) => otherHolder(file) !== null)
  if (aside === undefined) return false
  takeAway(dataDir, lock)
  giveBack(aside, lock)
  return true
}

function giveBack(aside: string, lock: string): void {
  try {
    // Else a third relay stands there, which finds the one aside and makes room.
    if (putInPlace(aside, lock)) rmSync(aside, { force: true })
  } catch (error) {
    // Gone: the other relay was faster to put it back.
    if (codeOf(error) !== 'ENOENT') throw error
  }
}

/** Whether the lock was free. */
function putInPlace(file: string, lock: string): boolean {
  try {
    try {
      linkSync(file, lock)
    } catch (error) {
      if (codeOf(error) === 'EEXIST') return false
      // Some disks know no links.
      copyFileSync(file, lock, constants.COPYFILE_EXCL)
    }
    return true
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false
    throw error
  }
}

const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException).code
