// A lever is something that a test triggers in this Live: what a person does by hand, or what happens
// to their computer.
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Live } from '../live.ts'
import type { LiveObject } from '../set/objects.ts'

/**
 * Runs a manual edit: it counts as input, changes the Set, and makes an undo step of that name, or belongs to the step
 * that made an object.
 */
export function byHand<T>(live: Live, text: string, work: () => T, madeWith?: LiveObject): T {
  live.inputTracker.hold()
  try {
    return live.set.edit('person', text, work, madeWith)
  } finally {
    live.inputTracker.release()
  }
}

/** A new sound file in the folder of the Set's project where Live keeps its kind. */
export function writeSample(
  live: Live,
  kind: 'Recorded' | 'Processed/Consolidate' | 'Processed/Freeze',
  content: string | Uint8Array,
): string {
  const { set, install } = live
  const project = set.record.path === undefined ? install.exports : dirname(set.record.path)
  const folder = join(project, 'Samples', kind)
  mkdirSync(folder, { recursive: true })
  const path = join(folder, `${live.newId(8)}.wav`)
  writeFileSync(path, content)
  live.wrote(path)
  return path
}
