// Live's responses, as the rest of the engine sees them.
import type { LiveFocus, LiveSnapshot } from './live-records.ts'
import type { LiveSet } from './welcome.ts'

export interface WholeSnapshot extends LiveSnapshot {
  focus: LiveFocus | null
  set?: LiveSet
}

/** What Live can do with Set files. */
export interface AlsInfo {
  /** Write a copy of the open Set. */
  docsave: boolean
  /** Put tracks of another Set file in place, and several in one go. */
  alsLoad: boolean
  alsBatch: boolean
  alsDevices?: true
  saveAs?: true
  gen?: number
  state?: string
  /** The Set's tracks in their flat order, null where the script knows none. */
  flat?: (string | null)[]
}

export interface ResyncedTracks {
  ok: boolean
  replaced: unknown[]
  failed: unknown[]
  undoSteps?: number
  code?: string
  reason?: string
}

export type PluginFormat = 'vst2' | 'vst3'
export interface LivePlugins {
  vst3: number | null
  vst2: number | null
  scanning: boolean
  /** False where all of Live's switches for the format are off. */
  gates: Record<PluginFormat, boolean> | null
  opened: PluginFormat[]
  player?: { installed: boolean; fx: boolean; tap?: boolean }
}

export interface UndoneStep {
  done: boolean
  code?: string
  text?: string
}
export interface UndoKeysState {
  state: string
  [field: string]: unknown
}
