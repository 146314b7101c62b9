// Rules for values of a settings file that a person, an older version or another program may have
// changed: each returns the cleaned value, or undefined.
import { isPlainObject } from '@vantoro/core'

export type Rule<T> = (value: unknown) => T | undefined
export type Rules<T> = { [Key in keyof T]-?: Rule<Exclude<T[Key], undefined>> }

export const flag: Rule<boolean> = (value) => (typeof value === 'boolean' ? value : undefined)

export const finite: Rule<number> = (value) =>
  Number.isFinite(value) ? (value as number) : undefined

export const text =
  (longest = Infinity, shortest = 0): Rule<string> =>
  (value) =>
    typeof value === 'string' && value.length <= longest && value.length >= shortest
      ? value
      : undefined

export const matching =
  (pattern: RegExp): Rule<string> =>
  (value) =>
    typeof value === 'string' && pattern.test(value) ? value : undefined

export const oneOf =
  <T extends string>(...values: T[]): Rule<T> =>
  (value) =>
    values.find((known) => known === value)

/** A whole number of at least `least`; one above `most` becomes `most`. */
export const whole =
  (least: number, most: number): Rule<number> =>
  (value) =>
    Number.isInteger(value) && (value as number) >= least
      ? Math.min(value as number, most)
      : undefined

/** The good entries of a list, at most `most` of them. */
export const listOf =
  <T>(rule: Rule<T>, most: number): Rule<T[]> =>
  (value) => {
    if (!Array.isArray(value)) return undefined
    const kept = value.map(rule).filter((entry) => entry !== undefined)
    return kept.slice(0, most)
  }

export const notBlank =
  (rule: Rule<string>): Rule<string> =>
  (value) =>
    typeof value === 'string' && value.trim() !== '' ? rule(value) : undefined

/** The good fields of a record, in the order of the rules. */
export function pick<T extends object>(rules: Rules<T>, record: Record<string, unknown>): T {
  const kept: Record<string, unknown> = {}
  for (const [key, rule] of Object.entries<Rule<unknown>>(rules)) {
    const value = Object.hasOwn(record, key) ? rule(record[key]) : undefined
    if (value !== undefined) kept[key] = value
  }
  return kept as T
}

/** A record that counts only when each of the `required` fields is good. */
export const recordOf =
  <T extends object>(rules: Rules<T>, required: readonly (keyof T)[] = []): Rule<T> =>
  (value) => {
    if (!isPlainObject(value)) return undefined
    const kept = pick(rules, value)
    return required.every((key) => Object.hasOwn(kept, key)) ? kept : undefined
  }
