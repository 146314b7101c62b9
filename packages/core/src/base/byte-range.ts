// HTTP's Range header, as the relay's downloads and the window's videos serve it.

/**
 * Inclusive positions. Null stands for the whole file, also when the header says something that isn't one
 * plain range; "unsatisfiable" for a range outside the file.
 */
export function byteRange(
  header: string | null | undefined,
  size: number,
): { start: number; end: number } | null | 'unsatisfiable' {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (from === '' && to === '') return null
  const last = size - 1
  // Without a start the number counts from the end.
  const start = from === '' ? Math.max(0, size - Number(to)) : Number(from)
  const end = from === '' || to === '' ? last : Math.min(Number(to), last)
  return start > end ? 'unsatisfiable' : { start, end }
}
