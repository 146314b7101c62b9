// Notes are counted by clip, never reported one by one: "added 12 notes to “Intro”".
import type { Doc } from '../document/index.ts'
import type { ChangeLine, NoteVerb } from './line-list.ts'
import { label } from './node-labels.ts'

/**
 * The order of these keys is also the order of a clip's lines, since NoteTallies.lines walks them:
 * added, edited, removed.
 */
const WAYS: Readonly<Record<NoteVerb, string>> = { added: 'to', edited: 'in', removed: 'from' }

export const noteLine = (verb: NoteVerb, count: number, where: string): string =>
  `${verb} ${count} ${count === 1 ? 'note' : 'notes'} ${WAYS[verb]} ${where}`

type Tally = Record<NoteVerb, Set<string>>

/**
 * Sorts the notes of each clip by what happened to them. Sets hold ids, so a note edited five
 * times counts once.
 */
export class NoteTallies {
  private readonly byClip = new Map<string, Tally>()

  add(note: string, clip: string | null): void {
    this.of(clip).added.add(note)
  }

  edit(note: string, clip: string | null): void {
    const tally = this.of(clip)
    // An edit of a note that the same changes added is part of adding it.
    if (!tally.added.has(note)) tally.edited.add(note)
  }

  remove(note: string, clip: string | null): void {
    const tally = this.of(clip)
    // A note that came and went isn't reported.
    if (tally.added.delete(note)) return
    // A note edited and then removed is reported as removed only.
    tally.edited.delete(note)
    tally.removed.add(note)
  }

  lines(doc: Doc): ChangeLine[] {
    const lines: ChangeLine[] = []
    for (const [clip, tally] of this.byClip) {
      // Read when the lines are made, so a clip renamed meanwhile appears under its name in the
      // given document.
      const where = label(doc.get(clip), doc)
      for (const verb of Object.keys(WAYS) as NoteVerb[]) {
        const ids = [...tally[verb]]
        if (ids.length === 0) continue
        // The key differs by verb but the subject doesn't, which lets the lines of one clip be
        // grouped.
        lines.push({
          text: noteLine(verb, ids.length, where),
          key: `notes:${clip}:${verb}`,
          subject: `notes:${clip}`,
          notes: { verb, ids, where },
        })
      }
    }
    return lines
  }

  private of(clip: string | null): Tally {
    // Notes without a clip share one tally under "?".
    const id = clip ?? '?'
    let tally = this.byClip.get(id)
    if (!tally) {
      tally = { added: new Set(), edited: new Set(), removed: new Set() }
      this.byClip.set(id, tally)
    }
    return tally
  }
}
