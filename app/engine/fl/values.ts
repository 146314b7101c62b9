// JSON values as FL's script and other peers send them: nothing here trusts their shape.
import { isPlainObject } from '@vantoro/core'
import type { Json, JsonObject } from '@vantoro/core'

/** A value that may be absent. */
export type Value = Json | undefined

const MAX_DEPTH = 64

export const clone = <T>(value: T): T => structuredClone(value)

export const same = (a: unknown, b: unknown): boolean =>
  JSON.stringify(a ?? null) === JSON.stringify(b ?? null)

/** Unlike `String`, never fails on a record with a field named "toString". */
export const textOf = (value: unknown): string =>
  typeof value === 'string' ? value : value == null ? '' : JSON.stringify(value)

/** For values that came out of `JSON.parse`. */
export const isRecord = (value: unknown): value is JsonObject => isPlainObject(value)
export const recordOf = (value: unknown): JsonObject => (isRecord(value) ? value : {})
export const listOf = (value: Value): Json[] => (Array.isArray(value) ? value : [])

export const fieldOf = (record: JsonObject | undefined, key: string): Value =>
  record && Object.hasOwn(record, key) ? record[key] : undefined

/** Whether the value survives being copied and written as JSON again. */
export function isSound(value: unknown, depth = MAX_DEPTH): boolean {
  if (typeof value === 'number') return Number.isFinite(value)
  if (typeof value !== 'object' || value === null) return true
  return depth > 0 && Object.values(value).every((inner) => isSound(inner, depth - 1))
}
