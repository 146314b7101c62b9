// Reads of a running plug-in's state. One that is still loading gives other bytes each time, so a read
// counts only when the next one agrees with it.
import { pause } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { StateWatch, calm, componentOf } from '../../../return/index.ts'
import type { OpenInstance } from './lent-instance.ts'

const REREAD_MS = 200
const MOST_REREADS = 3
const MOST_BASELINE_READS = 6

const readState = async (open: OpenInstance): Promise<Buffer> => open.host().getState(open.inst, 0)

/** Two reads as the host gave them, which agree unless the plug-in never calmed down. */
export async function calmReads(open: OpenInstance, clock: Clock): Promise<[Buffer, Buffer]> {
  let [first, second] = [await readState(open), await readState(open)]
  for (let i = 0; i < MOST_REREADS && !calm(componentOf(first), componentOf(second)); i++) {
    await pause(clock, REREAD_MS)
    first = second
    second = await readState(open)
  }
  return [first, second]
}

/** A watch on the state as it is now; without a basis when it couldn't be read. */
export async function baseline(open: OpenInstance, clock: Clock): Promise<StateWatch> {
  const reads: Buffer[] = []
  for (let calmPairs = 0; calmPairs < 2 && reads.length < MOST_BASELINE_READS;) {
    const read = await readState(open).then(componentOf, () => undefined)
    if (!read) break
    const before = reads.at(-1)
    reads.push(read)
    if (!before) continue
    calmPairs = calm(before, read) ? calmPairs + 1 : 0
    if (calmPairs === 0) await pause(clock, REREAD_MS)
  }

  const watch = new StateWatch()
  if (reads.length > 0) watch.reset(reads.at(-1)!)
  reads.slice(1).forEach((read, i) => watch.learnPair(reads[i]!, read))
  return watch
}
