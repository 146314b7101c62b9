// The size limit of JSON values. It counts the UTF-16 code units of the value's compact text.

const LONGEST_ESCAPE = 6
const LONGEST_WORD = 5

export function jsonFits(value: unknown, max: number): boolean {
  // Nearly every value is far below its limit: a walk that never counts too little proves that for a
  // fraction of what writing the text costs.
  return spareRoom(value, max) >= 0 || JSON.stringify(value).length <= max
}

/** What is surely left of `room` behind the value's text; below 0 when that can't be told. */
function spareRoom(value: unknown, room: number): number {
  if (typeof value === 'number') return room - numberAtMost(value)
  if (typeof value === 'string') return room - quotedAtMost(value)
  if (typeof value !== 'object' || value === null) return room - LONGEST_WORD
  let left = room - 2
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length && left >= 0; i++) left = spareRoom(value[i], left - 1)
    return left
  }
  for (const key of Object.keys(value)) {
    if (left < 0) break
    left = spareRoom((value as Record<string, unknown>)[key], left - quotedAtMost(key) - 2)
  }
  return left
}

const quotedAtMost = (text: string): number => text.length * LONGEST_ESCAPE + 2

// Seventeen digits, sign and point; very small and very large numbers have zeros or an exponent too.
// A full automation list only just fits its limit, so this bound must be a close one.
function numberAtMost(number: number): number {
  const size = Math.abs(number)
  return size >= 0.1 && size < 1e15 ? 20 : 25
}
