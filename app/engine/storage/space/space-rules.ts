// How much of a disk the app may use.

export const KiB = 1024
export const MiB = 1024 * KiB
export const GiB = 1024 * MiB

/** What stays free on every disk. */
const FLOOR = 256 * MiB
/** What a full disk must regain above the floor, so that its level doesn't flicker. */
const MARGIN = 256 * MiB

export type Level = 'ok' | 'full'

export const levelOf = (free: number, before: Level): Level =>
  free < (before === 'full' ? FLOOR + MARGIN : FLOOR) ? 'full' : 'ok'

export const shortfall = (free: number, size: number): number =>
  Math.max(0, Math.max(0, size) + FLOOR - free)

export const fits = (free: number, size: number): boolean => shortfall(free, size) === 0
