// The settings: their defaults, what app.json makes of them, and what a call may change.
import { isPlainObject } from '@vantoro/core'
import { LOCAL_HOSTING, THEMES, givenRelay, hostingOf, sanitizeHosting } from '../../live/index.ts'
import type { AppConfig, Environment } from '../../live/index.ts'
import { ServiceError } from '../base/index.ts'
import type { Params } from '../base/index.ts'
import type { Settings, SettingsPatch } from '../types/index.ts'

const MAX_PLUGIN_FOLDERS = 32
export const MAX_FOLDERS = 64
const MAX_WARM_MB = 1_048_576
const MAX_CAP_GIB = 100_000
const MAX_KEEP_DAYS = 3650

export const defaultSettings = (): Settings => ({
  theme: 'dark',
  hosting: { ...LOCAL_HOSTING },
  updates: { channel: 'stable', automatic: true },
  showSelectedTracks: true,
  applyDeviceChanges: 'pause',
  undoMine: true,
  undoKeys: true,
  hearPlugins: true,
  renderPlugins: true,
  renderWarm: true,
  renderWarmMemoryMb: 0,
  pluginPlayer: true,
  addPluginsToLive: true,
  captureDevices: true,
  pluginFolders: [],
  contentFolders: [],
  shareFolders: [],
  storage: { cap: 'auto', keepDays: 30, auto: true },
  telemetry: null,
})

export interface RuleContext {
  /** The settings that are being changed. */
  now: Settings
  env: Environment
  cleanContentFolders: ((folders: string[]) => string[]) | undefined
}

/** Gives undefined for a value that changes nothing, and throws for one that refuses the whole call. */
type Rule<Value> = (value: unknown, context: RuleContext) => Value | undefined

const flag: Rule<boolean> = (value) => (typeof value === 'boolean' ? value : undefined)

const folders = (value: unknown, most: number): string[] | undefined =>
  Array.isArray(value)
    ? value
        .filter((folder): folder is string => typeof folder === 'string' && folder.trim() !== '')
        .slice(0, most)
    : undefined

const orRefuse =
  <Value>(sentence: string, read: Rule<Value>): Rule<Value> =>
  (value, context) => {
    if (!value) return undefined
    const accepted = read(value, context)
    if (accepted === undefined) throw new ServiceError(sentence)
    return accepted
  }

const RULES: { [Key in keyof SettingsPatch]-?: Rule<Settings[Key]> } = {
  theme: orRefuse('Unknown theme.', (value) => THEMES.find((theme) => theme === value)),
  hosting: orRefuse('Unknown hosting settings.', (value, { env }) => {
    const hosting = sanitizeHosting(value)
    return hosting && hostingOf(hosting, env)
  }),
  updates: orRefuse('Unknown update settings.', (value) => {
    if (!isPlainObject(value)) return undefined
    const { channel, automatic } = value
    return (channel === 'stable' || channel === 'beta') && typeof automatic === 'boolean'
      ? { channel, automatic }
      : undefined
  }),
  storage: (value, { now }) =>
    isPlainObject(value) ? storageSettingsOf({ ...now.storage, ...value }) : undefined,
  telemetry: flag,
  showSelectedTracks: flag,
  applyDeviceChanges: (value) => (value === 'pause' || value === 'now' ? value : undefined),
  undoMine: flag,
  undoKeys: flag,
  hearPlugins: flag,
  renderPlugins: flag,
  renderWarm: flag,
  renderWarmMemoryMb: (value) => (isWhole(value, 0) ? Math.min(value, MAX_WARM_MB) : undefined),
  pluginPlayer: flag,
  addPluginsToLive: flag,
  captureDevices: flag,
  pluginFolders: (value) => folders(value, MAX_PLUGIN_FOLDERS),
  contentFolders: (value, { cleanContentFolders = (given) => given }) => {
    const given = folders(value, MAX_FOLDERS)
    return given && withoutRepeats(cleanContentFolders(given))
  },
  shareFolders: (value) => folders(value, MAX_FOLDERS),
}

/** The keys that `given` sets, with their new values. */
export function settingsIn(given: Params, context: RuleContext): Partial<Settings> {
  const entries = Object.entries(RULES).map(
    ([key, rule]) => [key, rule(given[key], context)] as const,
  )
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}

export function storedSettings(config: Readonly<AppConfig>, context: RuleContext): Settings {
  const hostingRelay = givenRelay(context.env)
  return {
    ...defaultSettings(),
    ...settingsIn(config, context),
    hosting: hostingOf(config.hosting, context.env),
    ...(hostingRelay && { hostingRelay }),
    privateSessions: null,
  }
}

function storageSettingsOf({ cap, keepDays, auto }: Params): Settings['storage'] {
  const isAmount = typeof cap === 'number' && Number.isFinite(cap) && cap >= 1
  return {
    cap: isAmount ? Math.min(Math.round(cap), MAX_CAP_GIB) : cap === 'none' ? cap : 'auto',
    keepDays: isWhole(keepDays, 1)
      ? Math.min(keepDays, MAX_KEEP_DAYS)
      : defaultSettings().storage.keepDays,
    auto: auto !== false,
  }
}

const isWhole = (value: unknown, least: number): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= least

/** Whatever their letter case. */
export const withoutRepeats = (list: string[]): string[] =>
  list.filter(
    (folder, at) => list.findIndex((other) => other.toLowerCase() === folder.toLowerCase()) === at,
  )
