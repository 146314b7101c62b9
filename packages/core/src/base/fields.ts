// Reads the fields of a message or a file that came from outside. A value of the wrong type counts as
// the empty one of the type that was expected.
import { isPlainObject } from './json.ts'

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** The strings of a list; other entries are left out. */
export const textsOf = (value: unknown): string[] =>
  listOf(value).filter((entry) => typeof entry === 'string')

export const fieldsOf = (value: unknown): Record<string, unknown> =>
  isPlainObject(value) ? value : {}

export const numberOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' ? value : fallback
