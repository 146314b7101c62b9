// Readers for what Live's script sends: nothing is trusted before its type is checked.
import { isPlainObject, setOwn } from '@vantoro/core'

/** One line of the bridge. */
export type Message = Record<string, unknown>

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
export const numberOf = (value: unknown): number => (typeof value === 'number' ? value : 0)

/** The texts of a list; anything but a list holds none. */
export const strings = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []

export type OrderLists = Record<string, string[]>

export function orderLists(value: unknown): OrderLists {
  const lists: OrderLists = {}
  if (!isPlainObject(value)) return lists
  for (const [key, list] of Object.entries(value)) setOwn(lists, key, strings(list))
  return lists
}
