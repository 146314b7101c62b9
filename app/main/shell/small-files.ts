// The main process's small JSON files. Losing one costs little, so no failure is reported.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'

/** Empty when the file is missing or holds no record. */
export function readRecord(folder: string, name: string): Record<string, unknown> {
  try {
    const json: unknown = JSON.parse(readFileSync(join(folder, name), 'utf8'))
    return isPlainObject(json) ? json : {}
  } catch {
    return {}
  }
}

/** Null deletes the file. */
export function writeRecord(folder: string, name: string, record: object | null): void {
  try {
    if (!record) return rmSync(join(folder, name), { force: true })
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, name), JSON.stringify(record))
  } catch {
    // The next start does without it.
  }
}
