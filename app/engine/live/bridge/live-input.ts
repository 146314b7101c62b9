// What the script reports about the person's mouse and keyboard.
import { isPlainObject } from '@vantoro/core'

/** Unless `says` is true, nothing is known of `busy` and `held`. */
export interface LiveInput {
  says: boolean
  /** The person works in Live now. */
  busy: boolean
  /** A mouse button or a key is held down. */
  held: boolean
  /** Live's window is in front. */
  front: boolean
}

export function parseInput(value: unknown): LiveInput | null {
  if (!isPlainObject(value) || typeof value.says !== 'boolean') return null
  const { says, busy, held, front } = value
  return { says, busy: busy === true, held: held === true, front: front === true }
}
