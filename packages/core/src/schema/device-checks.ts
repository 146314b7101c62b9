// The structured values of devices: their parameters, their Configure list and single settings.
import { isPlainObject } from '../base/index.ts'

const CONFIGURE_MAX = 200

const MAX_PARAMS = 16_384
const LONGEST_PARAM_NAME = 256
const PARAM_ID = /^-?(?:0|[1-9][0-9]{0,9})$/

/** The device's parameters as Live lists them: {n: name, min, max} and more that isn't validated. */
export function checkParamInfoList(value: unknown): string | null {
  if (!Array.isArray(value)) return 'params must be an array'
  if (value.length > MAX_PARAMS) return 'too many params'
  for (const param of value as unknown[]) {
    if (!isPlainObject(param)) return 'param must be an object'
    const { n, min, max } = param
    if (typeof n !== 'string' || n.length > LONGEST_PARAM_NAME) return 'param name invalid'
    // JSON text can hold 1e999, which is read as infinite and sent on as null: peers would refuse it.
    if (!Number.isFinite(min) || !Number.isFinite(max) || (min as number) > (max as number)) {
      return 'param range invalid'
    }
  }
  return null
}

/** The ids of the parameters that a plug-in shows, with single spaces between them. */
export function checkConfigure(value: unknown): string | null {
  if (typeof value !== 'string') return 'the Configure list is a string of ids'
  if (value === '') return null
  const ids = value.split(' ')
  if (ids.length > CONFIGURE_MAX) return `at most ${CONFIGURE_MAX} ids`
  return ids.every((id) => PARAM_ID.test(id)) ? null : 'each id is a whole number'
}

export function checkSetting(value: unknown): string | null {
  return typeof value === 'boolean' || typeof value === 'string' || Number.isFinite(value)
    ? null
    : 'must be a number or an on/off'
}
