// The parameters of a device, as one Live lists them. Another version may list them otherwise.
import { isPlainObject, nearlyEqual } from '@vantoro/core'

/** One entry of a device's `params`. */
export interface ParamInfo {
  n: string
  /** The built-in name, where the shown one differs. */
  on?: string
  min: number
  max: number
  /** It takes only whole steps. */
  q?: boolean
  items?: string[]
}

export function paramName(param: unknown): string | null {
  if (!isPlainObject(param)) return null
  const { on, n } = param
  if (typeof on === 'string' && on !== '') return on
  return typeof n === 'string' && n !== '' ? n : null
}

function isClose(a: unknown, b: unknown): boolean {
  const [one, other] = [Number.isFinite(a), Number.isFinite(b)]
  if (!one || !other) return one === other
  return nearlyEqual(a as number, b as number)
}

/** Whether a value of one parameter means the same to the other, by all that the lists tell. */
export function sameShape(a: unknown, b: unknown): boolean {
  if (!isPlainObject(a) || !isPlainObject(b)) return false
  if (!isClose(a.min, b.min) || !isClose(a.max, b.max)) return false
  if ((a.q === true) !== (b.q === true)) return false
  const lists = Array.isArray(a.items) && Array.isArray(b.items)
  return !lists || (a.items as unknown[]).length === (b.items as unknown[]).length
}

export function isSwitch(param: unknown): boolean {
  if (!isPlainObject(param) || param.q !== true || param.min !== 0 || param.max !== 1) return false
  return !Array.isArray(param.items) || param.items.length === 2
}

export const sameLayout = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length &&
  a.every((param, index) => {
    const [one, other] = [paramName(param), paramName(b[index])]
    return one === other || one === null || other === null || sameShape(param, b[index])
  })
