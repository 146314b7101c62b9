// Comparing the data of Max devices. A patch may write what it was given back in a form of its own, so
// data that reads as JSON is compared by its values.
import { crc32 } from 'node:zlib'
import { isPlainObject, nearlyEqual, parseJson } from '@vantoro/core'
import { textProp } from '../../../context/index.ts'
import type { LiveNode } from '../../../live/index.ts'

/** Undefined unless the bytes are the text of a JSON object. */
function blobValues(bytes: Buffer): unknown {
  const text = bytes.toString('utf8', 0, bytes.findLastIndex((byte) => byte !== 0) + 1).trim()
  return text.startsWith('{') ? parseJson(text) : undefined
}

export const sameBlob = (a: Buffer, b: Buffer): boolean =>
  a.equals(b) || blobValuesApart(a, b) === 0

/** Null when either isn't JSON. */
export function blobValuesApart(a: Buffer, b: Buffer): number | null {
  const [first, second] = [blobValues(a), blobValues(b)]
  if (first === undefined || second === undefined) return null
  try {
    return leavesApart(first, second)
  } catch {
    // Nested deeper than the stack goes.
    return null
  }
}

function leavesOf(value: unknown): number {
  if (typeof value !== 'object' || value === null) return 1
  return Math.max(
    1,
    Object.values(value).reduce<number>((sum, member) => sum + leavesOf(member), 0),
  )
}

function leavesApart(a: unknown, b: unknown): number {
  if ((Array.isArray(a) && Array.isArray(b)) || (isPlainObject(a) && isPlainObject(b))) {
    const others = new Map<string, unknown>(Object.entries(b))
    let apart = 0
    for (const [key, member] of Object.entries(a)) {
      apart += others.has(key) ? leavesApart(member, others.get(key)) : leavesOf(member)
      others.delete(key)
    }
    for (const member of others.values()) apart += leavesOf(member)
    return apart
  }
  const same = typeof a === 'number' && typeof b === 'number' ? nearlyEqual(a, b) : a === b
  return same ? 0 : Math.max(leavesOf(a), leavesOf(b))
}

/** The bytes of the blob with this word, when Live's report carries them. */
export function givenBytes(live: LiveNode, word: string): Buffer | null {
  const data = textProp(live, '_blobdata')
  if (word === '' || !data?.startsWith(`${word} `)) return null
  const bytes = Buffer.from(data.slice(word.length + 1), 'hex')
  return bytes.length === Number(word.split(':')[1]) ? bytes : null
}

/** What Live reports of a slot that holds these bytes. */
export const wordOfBytes = (bytes: Buffer): string =>
  `${crc32(bytes).toString(16).padStart(8, '0')}:${bytes.length}`

export const crcOf = (word: string | undefined): number | null =>
  word !== undefined && /^[0-9a-f]{8}:\d+$/.test(word) ? parseInt(word.slice(0, 8), 16) : null
