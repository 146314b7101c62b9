// How a family of keys is written down and how a key is matched with it.
import type { KeyFamily, KeyTable, ValueSpec } from './types.ts'

/** The keys of `prefix` whose rest matches the whole pattern. */
export function family(prefix: string, pattern: string, spec: ValueSpec): KeyFamily {
  const whole = new RegExp(`^(?:${pattern})$`)
  return { prefix, suffix: (rest) => whole.test(rest), spec }
}

/** One family for each name of the table. */
export const namedFamilies = (prefix: string, table: KeyTable): KeyFamily[] =>
  Object.entries(table).map(([name, spec]) => ({ prefix, suffix: (rest) => rest === name, spec }))

export const belongsTo = ({ prefix, suffix }: KeyFamily, key: string): boolean =>
  key.startsWith(prefix) && suffix(key.slice(prefix.length))
