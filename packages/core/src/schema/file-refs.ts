// Files named by their content, and the test of a relative path that every system can store.
import { isPlainObject } from '../base/index.ts'
import type { FileRef } from './types.ts'

export const SHA256_RE = /^[0-9a-f]{64}$/
export const MAX_PRESET_FILES = 512

const LONGEST_NAME = 255
// The last range is every character below the space.
const FORBIDDEN_CHARACTER = /[<>:"|?*]|[^ -\uffff]/
// Windows opens a device under these names, whatever the extension.
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[0-9]|lpt[0-9])(?:\.|$)/i

export function isFileRef(value: unknown): value is FileRef {
  if (!isPlainObject(value)) return false
  const { sha256, name, size } = value
  return (
    typeof sha256 === 'string' &&
    SHA256_RE.test(sha256) &&
    typeof name === 'string' &&
    name.length >= 1 &&
    name.length <= LONGEST_NAME &&
    Number.isInteger(size) &&
    (size as number) >= 0
  )
}

export const checkFileRef = (value: unknown): string | null =>
  isFileRef(value) ? null : 'invalid file reference'

export function checkPresetFiles(value: unknown): string | null {
  if (!Array.isArray(value)) return 'presetFiles must be an array'
  if (value.length > MAX_PRESET_FILES) return 'too many preset files'
  return value.every(isFileRef) ? null : 'invalid file reference'
}

/** Whether a relative path stays inside its folder and can be written on every system. */
export function storePlaceOk(path: unknown, max = 1024): path is string {
  if (typeof path !== 'string' || path.length < 1 || path.length > max) return false
  return path.split(/[/\\]/).every(isSafePart)
}

function isSafePart(part: string): boolean {
  return (
    part.length >= 1 &&
    part.length <= LONGEST_NAME &&
    // This refuses "." and ".." too.
    !part.endsWith('.') &&
    !part.endsWith(' ') &&
    !FORBIDDEN_CHARACTER.test(part) &&
    !DEVICE_NAME.test(part)
  )
}
