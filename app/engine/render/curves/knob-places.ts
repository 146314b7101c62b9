// Which knob of which plug-in an automation target moves, and where a value lies in that knob's range.
import { clamp, isFiniteNumber, isPlainObject } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { numberOr } from '../base/numbers.ts'
import type { ChainPlugin } from '../chains/types.ts'
import type { InnerTargets, KnobPlace } from './types.ts'

/** The plug-in's own ids of the parameters that Live lists for it, from index 1 on. */
function configureOf(device: DocNode | undefined): number[] | undefined {
  const text = textProp(device, 'x:configure')?.trim()
  if (text === undefined) return undefined
  const ids = text === '' ? [] : text.split(' ').map(Number)
  return ids.every(Number.isInteger) ? ids : undefined
}

function parameterOf(
  doc: Doc,
  target: string,
  plugins: readonly ChainPlugin[],
): KnobPlace | undefined {
  const [, deviceId = '', digits] = /^([^:]*):(\d+)$/.exec(target) ?? []
  const at = plugins.findIndex((plugin) => plugin.deviceId === deviceId)
  if (at < 0) return undefined
  const index = Number(digits)
  const device = doc.get(deviceId)
  const params = device?.props.params
  const entry = Array.isArray(params) ? params[index] : undefined
  const { min, max, q } = isPlainObject(entry) ? entry : {}
  const id = index === 0 ? 'on' : configureOf(device)?.[index - 1]
  return { at, id, min: numberOr(min, 0), max: numberOr(max, 1), stepped: q === true }
}

/** A rack's macro may move several knobs. */
export function placedOf(
  doc: Doc,
  target: string,
  plugins: readonly ChainPlugin[],
  inner?: InnerTargets,
): KnobPlace[] {
  const hits = inner?.of(target)
  if (!hits) {
    const place = parameterOf(doc, target, plugins)
    return place ? [place] : []
  }
  return hits.flatMap((hit): KnobPlace[] => {
    const at = plugins.findIndex(({ deviceId }) => deviceId === hit.deviceId)
    if (at < 0) return []
    if ('why' in hit) return [{ at, id: undefined, min: 0, max: 1, stepped: false, why: hit.why }]
    const { id, on, max, kind, from } = hit
    return [{ at, id: on ? 'on' : id, min: 0, max, stepped: kind !== 'f', ...(from && { from }) }]
  })
}

/** From 0 to 1. */
export function placedValue({ min, max, from }: KnobPlace, stored: number): number {
  const value = from ? from[0] + ((from[1] - from[0]) * stored) / 127 : stored
  return clamp(max > min ? (value - min) / (max - min) : value, 0, 1)
}

/** Where the knob stands while nothing moves it, from 0 to 1. */
export function knobValue(doc: Doc, target: string, place: KnobPlace): number | undefined {
  const colon = target.lastIndexOf(':')
  const value = doc.get(target.slice(0, colon))?.props[`p:${target.slice(colon + 1)}`]
  return isFiniteNumber(value) ? placedValue({ ...place, from: undefined }, value) : undefined
}
