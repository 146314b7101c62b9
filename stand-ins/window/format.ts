// Times, sizes and lists in words.

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

export function ago(at: number): string {
  const age = Date.now() - at
  if (age < MINUTE) return 'just now'
  if (age < HOUR) return `${Math.floor(age / MINUTE)} min ago`
  if (age < DAY) return `${Math.floor(age / HOUR)} h ago`
  if (age < 2 * DAY) return 'yesterday'
  return new Date(at).toLocaleDateString('en', { day: 'numeric', month: 'short' })
}

export function size(bytes: number): string {
  if (bytes < 1e6) return `${Math.ceil(bytes / 1e3)} kB`
  return bytes < 1e9 ? `${(bytes / 1e6).toFixed(1)} MB` : `${(bytes / 1e9).toFixed(2)} GB`
}

export const listed = (names: readonly string[]): string => new Intl.ListFormat('en').format(names)

export const setName = (name: string | undefined): string => (name ? `“${name}”` : 'your Set')
