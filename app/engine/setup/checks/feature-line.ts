// What the checks of single features have in common. Each gives the lines that it has to say.
import { hasFeature } from '../../live/index.ts'
import type { ScriptFeature, Welcome } from '../../live/index.ts'
import { PART_OUTDATED } from './reporter.ts'

export interface Line {
  status: 'ok' | 'warn'
  text: string
  fix?: 'update' | 'restart'
}

export type FeatureCheck = (welcome: Welcome) => Line | Line[] | undefined

export const ok = (text: string): Line => ({ status: 'ok', text })
/** Nothing that the person does helps. */
export const limited = (text: string): Line => ({ status: 'warn', text })
export const needsUpdate = (text: string): Line => ({ status: 'warn', text, fix: 'update' })
export const needsRestart = (text: string): Line => ({ status: 'warn', text, fix: 'restart' })

/** The script doesn't offer the feature. */
export const scriptOld = (what: string): Line =>
  needsUpdate(`${what}: Vantoro in Live is out of date.`)
/** The script offers it, and its native part doesn't. */
export const partOld = (what: string): Line => needsUpdate(`${what}: ${PART_OUTDATED}`)

export const nativeReady = (welcome: Welcome): boolean => welcome.native?.state === 'ready'
export const devicesReady = (welcome: Welcome): boolean => welcome.devices?.state === 'ready'

/** A flag is on only when it is exactly true. */
export const deviceFlag = (welcome: Welcome, flag: string): boolean =>
  welcome.devices?.[flag] === true

/** The check says nothing unless the native part is ready, and the script offers these features. */
export const whenReady =
  (features: ScriptFeature[], check: FeatureCheck): FeatureCheck =>
  (welcome) =>
    nativeReady(welcome) && features.every((feature) => hasFeature(welcome, feature))
      ? check(welcome)
      : undefined
