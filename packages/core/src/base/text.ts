// Small text helpers that every layer needs.

export const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

/** "1 clip", "2 clips". */
export const plural = (count: number, noun: string): string =>
  `${count} ${noun}${count === 1 ? '' : 's'}`

/** By code unit, so that every computer sorts alike. */
export const compareText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** In powers of 1000, and never less than "1 KB". */
export function decimalSizeText(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`
  if (bytes >= 1e6) return `${(bytes / 1e6).toFixed(1)} MB`
  return `${Math.max(1, Math.round(bytes / 1000))} KB`
}
