// Saving, opening and closing. What is unsaved makes Live ask, and until the person answers it does
// nothing else.
import type { Live } from '../live.ts'
import { missing } from '../set/objects.ts'

interface Leaving {
  /** What the person does about unsaved work; without it Live asks. */
  save?: boolean
}

/** False when the person cancels. */
async function leave(live: Live, { save: wanted }: Leaving): Promise<boolean> {
  if (!live.set.dirty) return true
  let keep = wanted
  if (keep === undefined) {
    const name = live.set.record.name ?? 'Untitled'
    const answer = await live.dialog.ask(`Save changes to the Live Set “${name}” before closing?`)
    if (answer === 'cancel') return false
    keep = answer === 'save'
  }
  if (keep) live.save()
  return true
}

export const save = (live: Live, { path }: { path?: string } = {}): void => live.save(path)

/** Opens a Set file, the open one again, or without a path a new Set. */
export async function open(
  live: Live,
  { path, ...leaving }: Leaving & { path?: string } = {},
): Promise<void> {
  if (await leave(live, leaving)) live.open(path)
}

export async function quit(live: Live, leaving: Leaving = {}): Promise<void> {
  if (!(await leave(live, leaving))) return
  await live.stop()
  live.onQuit()
}

/** Live is gone at once: its discovery file stays, unsaved work doesn't. */
export async function crash(live: Live): Promise<void> {
  await live.stop(false)
  live.onQuit()
}

export function answer(live: Live, { answer: text }: { answer: string }): void {
  if (!live.dialog.open) throw missing('dialog')
  live.dialog.close(text)
}
