// One side inserted or deleted time while the other made clips behind it: those go where they were meant, with the
// clips around them.
import { SONG_ID } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { isArrangementClip } from '../words/index.ts'

export const arrangedClips = (doc: Doc): DocNode[] =>
  doc
    .children(SONG_ID, 'track')
    .flatMap(({ id }) => doc.children(id, 'clip'))
    .filter(isArrangementClip)

const startIn = (doc: Doc, id: string): number => Number(doc.get(id)?.props.start)

/** Where the clips that only `made` has belong in `moved`, by id: none for those that stay where they are. */
export function followedStarts(base: Doc, made: Doc, moved: Doc): Map<string, number> {
  const starts = new Map<string, number>()
  const clips = arrangedClips(made)
  const own = clips.filter(({ id }) => !base.has(id) && !moved.has(id))
  if (own.length === 0) return starts
  const known = clips
    .filter(({ id, props }) => moved.has(id) && startIn(base, id) === props.start)
    .map(({ id, props }) => ({
      start: Number(props.start),
      by: startIn(moved, id) - Number(props.start),
    }))
    .sort((a, b) => a.start - b.start)
  // Clips that were dragged have others behind them that stayed.
  const stayed = known.findLast(({ by }) => by === 0)?.start ?? -Infinity
  for (const { id, props } of own) {
    const start = Number(props.start)
    if (start <= stayed) continue
    const next = known.findIndex((one) => one.start > start)
    const before = known.at(next < 0 ? -1 : next - 1)
    const other = known.at(next < 0 ? -2 : next)
    if (next !== 0 && before && before.by !== 0 && before.by === other?.by)
      starts.set(id, start + before.by)
  }
  return starts
}
