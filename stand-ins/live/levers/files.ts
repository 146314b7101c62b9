// Saving, opening and closing. What is unsaved makes Live ask, and until the person answers it does
// nothing else.
import { blockOf, dragTrack } from '../actions/layout.ts'
import { sendsOf } from '../actions/tracks.ts'
import { Transplant } from '../actions/transplant.ts'
import type { Live } from '../live.ts'
import { missing } from '../set/objects.ts'
import { returnOfKey } from '../set/references.ts'
import { byHand } from './lever.ts'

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

/** Drags tracks out of another Set in Live's browser, by their places there. They play its samples where those lie. */
export const bring = (
  live: Live,
  { path, tracks }: { path: string; tracks: readonly number[] },
): void =>
  byHand(live, 'Insert Tracks', () => {
    const { set } = live
    const there = live.read(path)
    const transplant = new Transplant(set, there)
    const order = there.tree.order('tracks')
    for (const place of tracks) {
      const track = transplant.insert(there.get(order[place] ?? '', 'track'), null)
      // The group that it was in stays behind, and so do returns that this Set hasn't got.
      dragTrack(set, track, null, null)
      for (const one of blockOf(set, track).map((id) => set.get(id))) {
        for (const key of Object.keys(one.props))
          if (!set.tree.has(returnOfKey(key) ?? one.id)) set.tree.set(one, key, undefined)
        for (const [key, value] of Object.entries(sendsOf(set)))
          if (!(key in one.props)) set.tree.set(one, key, value)
      }
    }
    there.close()
  })
