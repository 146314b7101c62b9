// The size limit of JSON values. It counts the UTF-16 code units of the value's compact text.

const LONGEST_NUMBER = 25
const LONGEST_ESCAPE = 6
const LONGEST_WORD = 5

export function jsonFits(value: unknown, max: number): boolean {
  // Nearly every value is far below its limit: a walk that never counts too little proves that for a
  // fraction of what writing the text costs.
  return spareRoom(value, max) >= 0 || JSON.stringify(value).length <= max
}

/** What is surely left of `room` behind the value's text; below 0 when that can't be told. */
function spareRoom(value: unknown, room: number): number {
  if (typeof value === 'number') return room - LONGEST_NUMBER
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
