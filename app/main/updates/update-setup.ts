// Whether this copy updates itself, from which feed, with which keys and with which preferences.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import { releaseBuild, withoutTrailingSlashes } from '../../engine/live/index.ts'
import type { Environment } from '../../engine/live/index.ts'
import { readRecord } from '../shell/index.ts'
import { parseUpdateKeys } from './signatures.ts'
import type { UpdateKeys, UpdateOs } from './signatures.ts'
import type { UpdatePreferences } from './updater-options.ts'

export type UpdateSetup =
  | { ok: true; os: UpdateOs; feedUrl: string; keys: UpdateKeys; release: boolean }
  | { ok: false; detail: string }

export interface ThisCopy {
  packaged: boolean
  platform: NodeJS.Platform
  resourcesPath: string | null
  env: Environment
}

/**
 * The checks run in order and the first that fails supplies the sentence in detail; only a copy
 * that passes them all gets a feed and keys.
 */
export function updateSetup(copy: ThisCopy, build = releaseBuild()): UpdateSetup {
  const { packaged, platform: os, resourcesPath, env } = copy
  const no = (detail: string): UpdateSetup => ({ ok: false, detail })
  if (os !== 'win32' && os !== 'darwin') return no('Vantoro updates itself on Windows and macOS.')
  if (!packaged) {
    return no(
      "This is a development build: it doesn't update itself. Installed copies of Vantoro do.",
    )
  }
  // A release build never listens to the environment: it would choose who may install programs.
  const release = build !== null
  // Trimming makes a value of nothing but spaces empty, so it counts as not set.
  const url = (release ? build.updateUrl : env.KESTRIN_UPDATE_URL)?.trim()
  const keyList = (release ? build.updateKeys : env.KESTRIN_UPDATE_KEYS)?.trim()
  if (!url || !keyList) {
    return no("This build of Vantoro has no update feed, so it doesn't update itself.")
  }
  if (!feedAllowed(url, release)) return no(`The update feed isn't an https address: ${url}`)
  let keys: UpdateKeys
  try {
    keys = parseUpdateKeys(keyList)
  } catch {
    return no("The update keys built into this copy of Vantoro aren't valid.")
  }
  // A list of nothing but commas gets this far: it isn't empty, yet parseUpdateKeys finds no entry
  // in it and doesn't throw.
  if (keys.size === 0) {
    return no("This build of Vantoro has no update keys, so it doesn't update itself.")
  }
  // The null check comes first because join throws when it isn't given a string.
  if (resourcesPath === null || !existsSync(join(resourcesPath, 'app-update.yml'))) {
    return no(
      "This copy of Vantoro wasn't installed with its installer, so it doesn't update itself. Get the installer from Vantoro's website.",
    )
  }
  return { ok: true, os, feedUrl: withoutTrailingSlashes(url), keys, release }
}

export function feedAllowed(url: string, release: boolean): boolean {
  const { protocol, hostname } = URL.parse(url) ?? {}
  if (protocol === 'https:') return true
  return !release && protocol === 'http:' && (hostname === 'localhost' || hostname === '127.0.0.1')
}

/** Read from the engine's settings file, since the engine may not run yet. */
export function savedUpdatePreferences(dataDir: string): UpdatePreferences {
  const { updates } = readRecord(dataDir, 'app.json')
  const { channel, automatic } = isPlainObject(updates) ? updates : {}
  // The two settings stand or fall together: a saved beta channel without a boolean automatic
  // gives stable and true, not a mixture.
  return (channel === 'stable' || channel === 'beta') && typeof automatic === 'boolean'
    ? { channel, automatic }
    : { channel: 'stable', automatic: true }
}
