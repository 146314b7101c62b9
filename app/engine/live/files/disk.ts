// Questions to the disk for which a failure simply means "nothing there".
import { readFileSync, readdirSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { dirname } from 'node:path'
import { fieldsOf } from '@vantoro/core'

export const fileExists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  )

/** Not one whose drive is only away. */
export const isDeleted = async (path: string): Promise<boolean> =>
  !(await fileExists(path)) && fileExists(dirname(path))

export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** Empty when the file is missing, can't be read or holds no JSON object. */
export function readRecordSync(path: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(readFileSync(path, 'utf8')))
  } catch {
    return {}
  }
}
