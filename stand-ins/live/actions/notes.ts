/*
 * Applies one batch of note edits to a MIDI clip: removals first, then changes, then additions.
 * Removals and changes touch only notes whose parent is this clip, and the return value lists just
 * the notes that were added.
 */
import { startProps } from '../set/keys.ts'
import { Refusal } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

export interface NoteChanges {
  add?: readonly { id?: string; props: Props }[]
  modify?: readonly { id: string; props: Props }[]
  remove?: readonly string[]
}

/** Notes that are already gone are skipped. */
export function changeNotes(set: OpenSet, clip: LiveObject, changes: NoteChanges): LiveObject[] {
  if (clip.props.kind !== 'midi') throw new Refusal('failed', 'An audio clip has no notes')
  set.ask({ do: 'notes', clip })
  const here = (id: string): LiveObject | undefined => {
    const note = set.tree.get(id)
    return note?.type === 'note' && note.parent === clip.id ? note : undefined
  }
  for (const id of changes.remove ?? []) if (here(id)) set.tree.remove(id)
  for (const { id, props } of changes.modify ?? []) {
    const note = here(id)
    if (note) set.put(note, props)
  }
  const added: LiveObject[] = []
  for (const { id = set.options.newId(12), props } of changes.add ?? []) {
    // An id that the tree already holds, for whatever object, is passed over and left out of the
    // result.
    if (set.tree.has(id)) continue
    const note = set.tree.add({
      id,
      type: 'note',
      parent: clip.id,
      props: { pitch: 60, start: 0, duration: 1, ...startProps('note') },
    })
    set.put(note, props)
    added.push(note)
  }
  return added
}
