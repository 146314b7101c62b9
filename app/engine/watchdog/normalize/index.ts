// Copies of devices and clips as comparable members. Pure: nothing here touches Live or a file.
import { atOnce } from '@vantoro/core'
import { inTurns } from '../../context/index.ts'
import { clipSteps } from './clip.ts'
import { deviceSteps } from './device.ts'
import type { NormalizeOptions, WatchNorm } from './members.ts'

export { copyForHere } from './clip-copy.ts'
export { devicesIn, diffMembers, lineOf } from './members.ts'
export type { WatchDiff, WatchMember, WatchNorm } from './members.ts'

const SMALL_XML = 200_000

/** Lets the event loop run while a large copy is read. */
export async function normalizeInSlices(
  type: string,
  xml: string,
  options: NormalizeOptions = {},
): Promise<WatchNorm | null> {
  const steps = (type === 'clip' ? clipSteps : deviceSteps)(xml, options)
  return xml.length < SMALL_XML ? atOnce(steps) : inTurns(steps)
}
