// One line for each figure, with its goal and with a plain lower bound from the same run.

export const MISSED = 'MISSED'

interface Comparison {
  atMost?: number | undefined
  atLeast?: number | undefined
  /** What the figure is to be read against, since machines differ. */
  beside?: string
}

export function amount(value: number, unit = 'ms'): string {
  const digits = value < 1000 ? { maximumSignificantDigits: 3 } : { maximumFractionDigits: 0 }
  return `${value.toLocaleString('en', digits)} ${unit}`
}

export function report(
  what: string,
  value: number,
  unit: string,
  { atMost, atLeast, beside }: Comparison = {},
): void {
  const goal = (bound: string, limit: number, met: boolean): string =>
    `[goal: ${bound} ${amount(limit, unit)}, ${met ? 'met' : MISSED}]`
  const parts = [`${what}: ${amount(value, unit)}`]
  if (atMost !== undefined) parts.push(goal('at most', atMost, value <= atMost))
  if (atLeast !== undefined) parts.push(goal('at least', atLeast, value >= atLeast))
  if (beside) parts.push(`(${beside})`)
  console.log(`  ${parts.join('  ')}`)
}
