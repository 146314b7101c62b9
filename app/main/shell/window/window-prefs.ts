// window.json in the user-data folder. Losing it costs nothing, so no failure is reported.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import type { Bounds } from '../desktop.ts'

const FILE = 'window.json'

export interface WindowPrefs {
  bounds?: Bounds
  moveDeclined?: true
  trayHintShown?: true
}

function stored(folder: string): Record<string, unknown> {
  try {
    const json: unknown = JSON.parse(readFileSync(join(folder, FILE), 'utf8'))
    return isPlainObject(json) ? json : {}
  } catch {
    return {}
  }
}

function boundsOf(value: unknown): Bounds | undefined {
  if (!isPlainObject(value)) return undefined
  const { x, y, width, height } = value
  const bounds = { x, y, width, height }
  return Object.values(bounds).every(Number.isFinite) ? (bounds as Bounds) : undefined
}

export function loadPrefs(folder: string): WindowPrefs {
  const prefs = stored(folder)
  const bounds = boundsOf(prefs.bounds)
  return {
    ...(bounds && { bounds }),
    ...(prefs.moveDeclined === true && { moveDeclined: true }),
    ...(prefs.trayHintShown === true && { trayHintShown: true }),
  }
}

export function savePrefs(folder: string, changed: WindowPrefs): void {
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, FILE), JSON.stringify({ ...stored(folder), ...changed }))
  } catch {
    // The window opens at its default place next time.
  }
}
