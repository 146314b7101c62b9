// Opens databases, and says what to do where that fails: whoever runs a relay for friends knows no SQLite.
import type { DatabaseSync } from 'node:sqlite'
import { fieldsOf } from '@vantoro/core'

/** SQLITE_CORRUPT and SQLITE_NOTADB. */
const DAMAGED = [11, 26]

export function openDatabase(file: string, timeout = 0): DatabaseSync {
  // Not imported: an older Node would end with a trace before anything could be said.
  const sqlite: { DatabaseSync: typeof DatabaseSync } | undefined =
    process.getBuiltinModule('node:sqlite')
  if (!sqlite)
    throw new Error(`The relay needs Node 22.13 or later, and this is ${process.version}.`)
  return new sqlite.DatabaseSync(file, { timeout })
}

/** SQLITE_FULL. */
export const isDiskFull = (error: unknown): boolean => Number(fieldsOf(error).errcode) === 13

export const explained = (error: unknown, file: string): unknown =>
  DAMAGED.includes(Number(fieldsOf(error).errcode))
    ? new Error(
        `The database of the sessions, ${file}, is damaged. Put the last copy of its folder in its place, or move the folder away to begin without sessions.`,
        { cause: error },
      )
    : error
