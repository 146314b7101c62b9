// How values and parts of names are written: the same in every label and every line.

const MISSING = '—'

export const NOTE_NAMES: readonly string[] = 'C C# D D# E F F# G G# A A# B'.split(' ')

export const inQuotes = (text: string): string => `“${text}”`

/** A value in words. */
export function fmt(value: unknown): string {
  if (typeof value === 'string') return inQuotes(value)
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  if (typeof value !== 'number' || !Number.isFinite(value)) return MISSING
  // `toFixed` rounds an exact half away from zero; `Number` drops the zeros behind it.
  return String(Number(value.toFixed(2)))
}

/** What a table says of a key or value from outside: "constructor" is in no table. */
export function entry<T>(table: Readonly<Record<string, T>>, key: unknown): T | undefined {
  if (typeof key !== 'string' && typeof key !== 'number') return undefined
  return Object.hasOwn(table, key) ? table[key] : undefined
}

/** The name of a numbered value, or the value itself where the list has no name for it. */
export function choice(names: readonly string[], value: unknown): string {
  return (typeof value === 'number' ? names[value] : undefined) ?? fmt(value)
}

/** What stands between the words of a phrase when a name is missing: nothing, not even its space. */
export const phrase = (...parts: string[]): string => parts.filter((part) => part !== '').join(' ')

/** Returns and oscillators are lettered: 0 is A. */
export const letter = (index: number | string): string =>
  String.fromCharCode('A'.charCodeAt(0) + Number(index))

/** Keys count from 0, people from 1. */
export const ordinal = (index: number | string): number => Number(index) + 1

/** "FilterFreq" is "Filter Freq". */
export const spaced = (name: string): string => name.replace(/([a-z])([A-Z])/g, '$1 $2')
