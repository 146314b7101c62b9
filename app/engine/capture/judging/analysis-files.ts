// Live analyses an audio file that it has just loaded and writes the result beside it, as "<file>.asd".
// That file's date is the only sign that new warp markers are Live's work.
import { readdirSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode } from '@vantoro/core'

const EXTENSION = '.asd'
export const NOT_ANALYSED = 'ENOENT'

/** When the newest analysis of these samples was written, or why that isn't known. */
export function analysedAt(samplePaths: readonly string[]): number | string {
  const times: number[] = []
  let failure = 'no path'
  for (const path of samplePaths) {
    try {
      times.push(statSync(path + EXTENSION).mtimeMs)
    } catch (error) {
      failure = String(errorCode(error))
    }
  }
  return times.length > 0 ? Math.max(...times) : failure
}

/** Whether Live is known to write analysis files where these samples lie. */
export const writesAnalysisFiles = (samplePaths: readonly string[]): boolean =>
  samplePaths.some((path) => {
    try {
      return readdirSync(dirname(path)).some((name) => name.toLowerCase().endsWith(EXTENSION))
    } catch {
      return false
    }
  })
