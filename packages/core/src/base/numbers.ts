// Small number helpers that every layer needs.

export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

export const clamp = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value))
