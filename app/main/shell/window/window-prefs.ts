// window.json in the user-data folder. Losing it costs nothing, so no failure is reported.
import { isPlainObject } from '@vantoro/core'
import type { Bounds } from '../desktop.ts'
import { readRecord, writeRecord } from '../small-files.ts'

const FILE = 'window.json'

export interface WindowPrefs {
  bounds?: Bounds
  moveDeclined?: true
  trayHintShown?: true
}

function boundsOf(value: unknown): Bounds | undefined {
  if (!isPlainObject(value)) return undefined
  const { x, y, width, height } = value
  const bounds = { x, y, width, height }
  return Object.values(bounds).every(Number.isFinite) ? (bounds as Bounds) : undefined
}

export function loadPrefs(folder: string): WindowPrefs {
  const prefs = readRecord(folder, FILE)
  const bounds = boundsOf(prefs.bounds)
  return {
    ...(bounds && { bounds }),
    ...(prefs.moveDeclined === true && { moveDeclined: true }),
    ...(prefs.trayHintShown === true && { trayHintShown: true }),
  }
}

export function savePrefs(folder: string, changed: WindowPrefs): void {
  writeRecord(folder, FILE, { ...readRecord(folder, FILE), ...changed })
}
