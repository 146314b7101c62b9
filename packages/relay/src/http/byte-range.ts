// The part of a file that a download asks for.
import type { ByteRange } from '../files/index.ts'

/**
 * Null stands for the whole file, also when the header says something that isn't one plain range;
 * "unsatisfiable" for a range outside the file.
 */
export function byteRange(
  header: string | undefined,
  size: number,
): ByteRange | null | 'unsatisfiable' {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (from === '' && to === '') return null
  const last = size - 1
  // Without a start the number counts from the end.
  const start = from === '' ? Math.max(0, size - Number(to)) : Number(from)
  const end = from === '' || to === '' ? last : Math.min(Number(to), last)
  return start > last || end < start ? 'unsatisfiable' : { start, end }
}
