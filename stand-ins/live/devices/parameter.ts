// How Live lists the parameters of a device, and short ways to write such a list down.

/** One entry of a device's `params`: name, built-in name where it differs, range, steps. */
export type Parameter = {
  n: string
  on?: string
  min: number
  max: number
  q?: true
  items?: string[]
}

/** A parameter with the value that a new device has. */
export interface Listed {
  info: Parameter
  value: number
}

export const knob = (n: string, min = 0, max = 1, value = min): Listed => ({
  info: { n, min, max },
  value,
})

export const toggle = (n: string, value: 0 | 1 = 0): Listed => ({
  info: { n, min: 0, max: 1, q: true, items: ['Off', 'On'] },
  value,
})

export const steps = (n: string, min: number, max: number, value = min): Listed => ({
  info: { n, min, max, q: true },
  value,
})

export const choice = (n: string, items: string, value = 0): Listed => {
  const list = items.split('|')
  return { info: { n, min: 0, max: list.length - 1, q: true, items: list }, value }
}

export const knobs = (names: string, min = 0, max = 1, value = min): Listed[] =>
  names.split('|').map((n) => knob(n, min, max, value))

export const toggles = (names: string): Listed[] => names.split('|').map((n) => toggle(n))
