// app.json in the data folder. The engine starts without it, but never writes over settings that it
// couldn't read.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isPlainObject, withoutAbsent } from '@vantoro/core'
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
export async function loadAppConfig(folder = configDir(), timed?: Timed): Promise<AppConfig> {
  // One that is only held for a moment must not count as empty: the person's choices would not hold.
  const value = await readJsonToReplace(join(folder, FILE), timed).catch(() => undefined)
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

/**
 * Merges the keys into the file's settings, saves them and returns the result. `lastKnown` takes the
 * place of a file that is there but yields no record.
 */
export const updateAppConfig = (
  patch: AppConfigPatch | ((now: AppConfig) => AppConfigPatch),
  folder?: string,
  timed?: Timed,
  lastKnown?: () => AppConfig | undefined,
): Promise<AppConfig> =>
  changeAppConfig(
    (now) => withoutAbsent({ ...now, ...(typeof patch === 'function' ? patch(now) : patch) }),
    folder,
    timed,
    lastKnown,
  )

/** By folder. */
const lastChanges = new Map<string, Promise<unknown>>()

/** One change at a time; a failed one fails its caller only. */
function changeAppConfig(
  change: (now: AppConfig) => AppConfig,
  folder = configDir(),
  timed?: Timed,
  lastKnown?: () => AppConfig | undefined,
): Promise<AppConfig> {
  const lastChange = lastChanges.get(folder) ?? Promise.resolve()
  const saved = lastChange.then(async () => {
    const changed = change(await storedConfig(folder, timed, lastKnown?.()))
    await writeJsonAtomic(join(folder, FILE), changed, timed)
    return changed
  })
  lastChanges.set(
    folder,
    saved.catch(() => {}),
  )
  return saved
}

/** Without `known`, a file that isn't JSON counts as empty and one that can't be read throws. */
async function storedConfig(folder: string, timed?: Timed, known?: AppConfig): Promise<AppConfig> {
  const file = join(folder, FILE)
  const value = await readJsonToReplace(file, timed).catch((error: unknown) => {
    if (!known) throw error
    return known
  })
  if (known && !isPlainObject(value) && existsSync(file)) return known
  return sanitize(
    value === undefined ? await readJsonToReplace(join(folder, LEGACY_FILE), timed) : value,
  )
}
