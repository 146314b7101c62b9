// The structured values of a merge conflict's record. Its operations are validated when someone decides
// for them and they are applied.
import { isPlainObject, isValidId } from '../base/index.ts'
import { LIMITS, OP_KINDS } from './limits.ts'

const MAX_KEYS = 4096
const LONGEST_KEY = 128
const opKinds: ReadonlySet<unknown> = new Set(OP_KINDS)

export function checkOpList(value: unknown): string | null {
  if (!Array.isArray(value)) return 'must be a list of operations'
  if (value.length > LIMITS.maxOpsPerBatch) return 'too many operations'
  for (const op of value as unknown[]) {
    if (!isPlainObject(op)) return 'operation expected'
    if (!opKinds.has(op['op'])) return 'unknown operation'
    if (!isValidId(op['id'])) return 'operation id invalid'
  }
  return null
}

export function checkKeyList(value: unknown): string | null {
  if (!Array.isArray(value) || value.length > MAX_KEYS) return 'must be a list of property names'
  const isKey = (key: unknown): boolean => typeof key === 'string' && key.length <= LONGEST_KEY
  return value.every(isKey) ? null : 'property name invalid'
}
