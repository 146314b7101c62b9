// Formats sizes and missing disk space for the person.
import { GiB, KiB, MiB } from './space-rules.ts'

const whole = (bytes: number, unit: number): string => String(Math.round(bytes / unit))
const tenths = (bytes: number, unit: number): string =>
  (Math.round((10 * bytes) / unit) / 10).toFixed(1)

export function sizeText(bytes: number): string {
  const size = Math.max(0, bytes)
  if (size >= 10 * GiB) return `${whole(size, GiB)} GB`
  if (size >= GiB) return `${tenths(size, GiB)} GB`
  if (size >= 10 * MiB) return `${whole(size, MiB)} MB`
  if (size >= MiB) return `${tenths(size, MiB)} MB`
  if (size >= KiB) return `${whole(size, KiB)} KB`
  return `${size} bytes`
}

/** Up to a step that suits the size, so that a number on the screen doesn't run with every byte. */
export function roundNeed(bytes: number): number {
  const need = Math.max(0, bytes)
  const step = stepOf(need)
  return Math.ceil(Math.ceil(need / step) * step)
}

function stepOf(need: number): number {
  if (need > 10 * GiB) return GiB
  if (need > 990 * MiB) return GiB / 10
  return need > 100 * MiB ? 10 * MiB : MiB
}

export function needText(bytes: number): string {
  const need = roundNeed(bytes)
  if (need >= 10 * GiB) return `${whole(need, GiB)} GB`
  if (need >= GiB) return `${tenths(need, GiB)} GB`
  return `${whole(need, MiB)} MB`
}

/** Why a file waits for space on its disk, without a full stop. */
export function waitText(
  disk: string,
  need: number,
  file?: { name: string; size: number },
): string {
  const what = file ? ` for “${file.name}” (${sizeText(file.size)})` : ''
  const remedy =
    need > 0
      ? `free up ${needText(need)} and it comes by itself`
      : "it comes by itself once there's room"
  return `Not enough space on ${disk}${what}: ${remedy}`
}
