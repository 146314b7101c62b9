// Readers for what Live's script sends: nothing is trusted before its type is checked.
import { isPlainObject, setOwn, textsOf } from '@vantoro/core'

/** One line of the bridge. */
export type Message = Record<string, unknown>

export const numberOf = (value: unknown): number => (typeof value === 'number' ? value : 0)

export type OrderLists = Record<string, string[]>

export function orderLists(value: unknown): OrderLists {
  const lists: OrderLists = {}
  if (!isPlainObject(value)) return lists
  for (const [key, list] of Object.entries(value)) setOwn(lists, key, textsOf(list))
  return lists
}
