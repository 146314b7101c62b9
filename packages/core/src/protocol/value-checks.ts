// The small checks that messages, presence and peer records share.
import { isValidId } from '../base/index.ts'

/** The farthest position in beats that presence may name. */
const MAX_BEAT = 10_000_000

export function isOneOf<T>(values: readonly T[], value: unknown): value is T {
  return (values as readonly unknown[]).includes(value)
}

export function isMatch(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value)
}

/** A whole number from 0 to `max`. */
export function isCount(value: unknown, max = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= max
}

/** A time in milliseconds on the relay's clock, or absent. */
export function isStamp(value: unknown): value is number | undefined {
  return value === undefined || isCount(value)
}

/** A position in beats. */
export function isBeat(value: unknown): value is number {
  return typeof value === 'number' && Math.abs(value) <= MAX_BEAT
}

export function isIdList(value: unknown, max: number): value is string[] {
  return Array.isArray(value) && value.length <= max && value.every(isValidId)
}
