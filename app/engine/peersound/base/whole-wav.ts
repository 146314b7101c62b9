// Live and the Player are only ever given complete sound files.
import { finishedWavLength } from '../../storage/index.ts'

/** False also for a file that isn't there, or can't be read. */
export const isWholeWav = (path: string): Promise<boolean> =>
  finishedWavLength(path).then(
    (length) => length !== null,
    () => false,
  )
