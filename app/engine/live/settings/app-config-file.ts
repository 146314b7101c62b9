// app.json in the data folder. The engine starts without it, but never writes over settings that it
// couldn't read.
import { join } from 'node:path'
import { newId } from '@vantoro/core'
import type { Computer } from '../computer.ts'
import { readJson, readJsonToReplace, writeJsonAtomic } from '../files/index.ts'
import type { Timed } from '../files/index.ts'
import { sanitize } from './app-config.ts'
import type { AppConfig } from './app-config.ts'
import { configDir } from './data-folder.ts'

const FILE = 'app.json'
/** The settings of older versions: read while there are no newer ones, never written. */
const LEGACY_FILE = 'agent.json'

/** Keys to replace; one given as undefined is removed. */
export type AppConfigPatch = { [Key in keyof AppConfig]?: AppConfig[Key] | undefined }

/** The settings to start with. Never fails; to change them, use `updateAppConfig`. */
export async function loadAppConfig(folder = configDir()): Promise<AppConfig> {
  const value = await readJson(join(folder, FILE))
  return sanitize(value === undefined ? await readJson(join(folder, LEGACY_FILE)) : value)
}

/** Writes the record whole, in place of all that the file holds. */
export async function saveAppConfig(
  config: AppConfig,
  folder?: string,
  timed?: Timed,
): Promise<void> {
  await changeAppConfig(() => config, folder, timed)
}

/** Merges the keys into the file's settings, saves them and returns the result. */
export const updateAppConfig = (
  patch: AppConfigPatch,
  folder?: string,
  timed?: Timed,
): Promise<AppConfig> =>
  changeAppConfig((config) => withoutAbsent({ ...config, ...patch }), folder, timed)

/** This installation's id among its peers, made and saved on first use. */
export async function ensurePeerId(
  folder?: string,
  computer?: Pick<Computer, 'clock' | 'newId'>,
): Promise<string> {
  const { peer } = await loadAppConfig(folder)
  if (peer) return peer
  const made = (computer?.newId ?? newId)()
  const config = await changeAppConfig(
    (now) => (now.peer ? now : { ...now, peer: made }),
    folder,
    computer,
  )
  return config.peer ?? made
}

/** By folder. */
const lastChanges = new Map<string, Promise<unknown>>()

/** One change at a time; a failed one fails its caller only. */
function changeAppConfig(
  change: (now: AppConfig) => AppConfig,
  folder = configDir(),
  timed?: Timed,
): Promise<AppConfig> {
  const lastChange = lastChanges.get(folder) ?? Promise.resolve()
  const saved = lastChange.then(async () => {
    const now = await storedConfig(folder, timed)
    const changed = change(now)
    if (changed !== now) await writeJsonAtomic(join(folder, FILE), changed, timed)
    return changed
  })
  lastChanges.set(
    folder,
    saved.catch(() => {}),
  )
  return saved
}

/** Only a file that is missing or isn't JSON counts as empty: any other failure throws. */
async function storedConfig(folder: string, timed?: Timed): Promise<AppConfig> {
  const value = await readJsonToReplace(join(folder, FILE), timed)
  return sanitize(
    value === undefined ? await readJsonToReplace(join(folder, LEGACY_FILE), timed) : value,
  )
}

function withoutAbsent(patched: AppConfigPatch): AppConfig {
  const kept = Object.entries(patched).filter(([, value]) => value !== undefined)
  return Object.fromEntries(kept) as AppConfig
}
