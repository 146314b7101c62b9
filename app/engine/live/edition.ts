// Live's edition, as the Remote Script reports it: what it can hold and what it lacks.
import { isPlainObject } from '@vantoro/core'
import type { LiveEdition as LiveProduct } from '@vantoro/core'

export const PRODUCTS: readonly LiveProduct[] = ['lite', 'intro', 'standard', 'suite']
const EDITION_LIMITS = ['tracks', 'returns', 'scenes', 'inputs', 'outputs'] as const
const EDITION_HAS = [
  'complexWarp',
  'video',
  'rex',
  'takeLanes',
  'linkedTracks',
  'maxForLive',
] as const

export interface LiveEdition {
  /** Learnt inside Live, or from its program's name. */
  source: 'helper' | 'name'
  product: LiveProduct | null
  limits: Record<(typeof EDITION_LIMITS)[number], number | null>
  has: Record<(typeof EDITION_HAS)[number], boolean | null>
  /** Classes of Live's devices that the edition lacks. */
  devicesOff: string[] | null
  devicesComplete: boolean
  /** Live opened the Set in its demo mode, which can't save. */
  demoSet: boolean | null
}

export function parseEdition(value: unknown): LiveEdition | null {
  if (!isPlainObject(value)) return null
  const { source, product, devicesOff, devicesComplete, demoSet } = value
  if (source !== 'helper' && source !== 'name') return null
  return {
    source,
    product: PRODUCTS.find((known) => known === product) ?? null,
    limits: eachOf(EDITION_LIMITS, value.limits, (limit) =>
      Number.isFinite(limit) && (limit as number) >= 0 ? Math.floor(limit as number) : null,
    ),
    has: eachOf(EDITION_HAS, value.has, booleanOrNull),
    devicesOff: Array.isArray(devicesOff)
      ? devicesOff.filter((name) => typeof name === 'string')
      : null,
    devicesComplete: devicesComplete === true,
    demoSet: booleanOrNull(demoSet),
  }
}

const booleanOrNull = (value: unknown): boolean | null =>
  typeof value === 'boolean' ? value : null

function eachOf<Name extends string, T>(
  names: readonly Name[],
  record: unknown,
  read: (value: unknown) => T,
): Record<Name, T> {
  const sent = isPlainObject(record) ? record : {}
  return Object.fromEntries(names.map((name) => [name, read(sent[name])])) as Record<Name, T>
}

/** Whether the script closes the message box that Live opens at an edition's limit. */
export interface LimitsBox {
  close: boolean
  can: boolean
  asked: boolean
}

export function parseLimitsBox(value: unknown): LimitsBox | null {
  if (!isPlainObject(value) || typeof value.close !== 'boolean') return null
  return { close: value.close, can: value.can === true, asked: value.asked === true }
}
