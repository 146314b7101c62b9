// The checks say line by line what works with this Live, and what helps where something doesn't.
import { isPlainObject } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'

export interface CheckReporter {
  ok(text: string): void
  warn(text: string, ...fixes: string[]): void
  fail(text: string, ...fixes: string[]): void
}

export type Native = Welcome['native']

/** The services of the script's native part, which comes to each system one service at a time. */
export const HELPER_SERVICES = {
  presence: { id: 1, name: 'outlines, name tags and borders' },
  automation: { id: 2, name: 'arrangement automation' },
  fades: { id: 3, name: 'clip fades and the Sample box' },
  devices: { id: 4, name: 'device settings and presets' },
  undo: { id: 5, name: 'Ctrl+Z for your own changes' },
} as const

export type HelperService = keyof typeof HELPER_SERVICES

/** `forHelper` finds lines by these words. */
export const PART_OUTDATED = 'part of Vantoro in Live is out of date'
export const NO_DEVICES = "Vantoro in Live can't save and load devices in this Live"
export const OR_CANNOT = ", or can't do them in this Live"

export const updateFix = (fixInstall: string): string => `${fixInstall}, then restart Live`
export const RESTART_FIX = 'Restart Live'

export function systemName(platform: unknown): string {
  if (platform === 'mac') return 'this Mac'
  return platform === 'windows' ? 'this computer' : 'this system'
}

/** Undefined for a helper that doesn't list them: it has them all. */
export const servicesOf = (native: Native): Record<string, unknown>[] | undefined =>
  Array.isArray(native?.services) ? native.services.filter(isPlainObject) : undefined

export const helperHasService = (native: Native, service: HelperService): boolean =>
  servicesOf(native)?.some(({ id }) => id === HELPER_SERVICES[service].id) ?? true

/** What a helper that lists its services lacks isn't out of date, and no update brings it. */
export function forHelper(reporter: CheckReporter, native: Native): CheckReporter {
  if (!servicesOf(native)) return reporter
  const system = systemName(native?.platform)
  const reworded = (text: string): string =>
    text
      .replace(PART_OUTDATED, `Vantoro doesn't do it on ${system} yet`)
      .replace(NO_DEVICES, `Vantoro doesn't save and load devices on ${system} yet`)
      .replace(OR_CANNOT, '')
  return {
    ok: (text) => reporter.ok(text),
    warn: (text, ...fixes) =>
      reporter.warn(reworded(text), ...(reworded(text) === text ? fixes : [])),
    fail: (text, ...fixes) => reporter.fail(reworded(text), ...fixes),
  }
}
