// Keys and targets name a device's parameter by its index in the device's list.
import { MODULATION_SUFFIX, isPlainObject, setOwn } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { paramName } from './param-info.ts'
import type { ParamMap } from './param-map.ts'

export type Direction = 'toDoc' | 'toLive'

/** The value of a parameter, or the switch with which one peer keeps its own. */
export const PARAM_KEY = /^(p:|ov:p:)(\d+)$/
const PARAM_TARGET = /^([^:]+):(\d+)(:mod)?$/
const NO_DEVICES: ReadonlySet<unknown> = new Set(['mixer', 'clip', 'midi', 'song'])

export function paramKeyIndex(key: string): number | undefined {
  const index = PARAM_KEY.exec(key)?.[2]
  return index === undefined ? undefined : Number(index)
}

export interface ParamTarget {
  device: string
  index: number
  rest: '' | typeof MODULATION_SUFFIX
}

/** The parameter that an automation or mapping target addresses. */
export function paramTarget(target: string): ParamTarget | undefined {
  const [, device, index, rest] = PARAM_TARGET.exec(target) ?? []
  if (device === undefined || NO_DEVICES.has(device)) return undefined
  return { device, index: Number(index), rest: rest === undefined ? '' : MODULATION_SUFFIX }
}

/** Renumbers the parameter keys. Those without a place on the other side are dropped and listed. */
export function translateParamKeys(
  props: Props,
  map: ParamMap,
  direction: Direction,
  dropped?: string[],
): Props {
  if (map.identity) return props
  const translated: Props = {}
  for (const [key, value] of Object.entries(props)) {
    const [, prefix, index] = PARAM_KEY.exec(key) ?? []
    if (prefix === undefined) {
      setOwn(translated, key, value)
      continue
    }
    const there = map[direction](Number(index))
    if (there < 0) dropped?.push(key)
    else translated[prefix + there] = value
  }
  return translated
}

interface Mode {
  prop: string
  names: ReadonlySet<unknown>
}

/** In a mode of the device, these parameters show what another setting makes of them. */
const NOT_A_KNOB_WHILE: ReadonlyMap<unknown, Mode> = new Map([
  ['Delay', { prop: 'x:compatibility_mode', names: new Set(['L Time', 'R Time']) }],
])

export function notAKnobNow(props: Props, key: string): boolean {
  const mode = NOT_A_KNOB_WHILE.get(props.className)
  if (!mode || !props[mode.prop] || !key.startsWith('p:')) return false
  const index = paramKeyIndex(key)
  const { params } = props
  return Array.isArray(params) && index !== undefined && mode.names.has(paramName(params[index]))
}

/** Parameters that Live lists only once the device has loaded. */
const LISTED_ONCE_LOADED: ReadonlyMap<unknown, RegExp> = new Map([
  ['OriginalSimpler', /^[PF]e (?:Init|Peak|End|[ADR] Slope|Mode|Loop|Retrig|R < Vel)$/],
])

export const listedOnceLoaded = (deviceClass: unknown, name: string): boolean =>
  LISTED_ONCE_LOADED.get(deviceClass)?.test(name) === true

/** Whether the props are of a rack, whose list is its own and not its Live's. */
export const isRackClass = (deviceClass: unknown): boolean =>
  typeof deviceClass === 'string' && deviceClass.endsWith('GroupDevice')

export const paramsOf = (props: unknown): unknown[] | null =>
  isPlainObject(props) && Array.isArray(props.params) ? props.params : null
