// What the comparisons' thread can be asked about two Set files.
import { compareSets } from '../../sets/index.ts'
import { compareSetToFile } from './compare-files.ts'

export const COMPARISONS = {
  /** Whether a copy of Live's open Set is exactly the Set's file. */
  unsaved: compareSetToFile,
  resync: compareSets,
}

export type Kind = keyof typeof COMPARISONS

export interface ComparisonJob<K extends Kind = Kind> {
  kind: K
  here: string
  there: string
}

export type ComparisonResult<K extends Kind = Kind> = ReturnType<(typeof COMPARISONS)[K]>

export interface WorkerAnswer {
  result?: ComparisonResult
  error?: string
}
