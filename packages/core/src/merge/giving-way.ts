// Both sides put a clip at one place. One that plays only what was heard there before, as a joined one does, or what was
// cut off another, gives way to what somebody has put there since. Of any other the session's will lie in a take lane,
// and what the person's leaves free of it goes on playing.
import { deriveId, valuesEqual } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { clipSpan, laneOf, spansOverlap } from '../words/index.ts'
import { cutOps, partsBeside } from './clip-part.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips, near } from './followed-time.ts'
import { copyOps } from './recreate.ts'
import type { Conflict } from './types.ts'

const isOver = (one: DocNode, other: DocNode): boolean =>
  one.id !== other.id &&
  laneOf(one) === laneOf(other) &&
  spansOverlap(clipSpan(one), clipSpan(other))

/** What is heard of its notes in that time, each with its beat in the song. */
function notesIn(doc: Doc, clip: DocNode, within: DocNode): { pitch: unknown; beat: number }[] {
  const [from, to] = clipSpan(clip)
  const [start, end] = clipSpan(within)
  return doc
    .children(clip.id, 'note')
    .map(({ props }) => ({ pitch: props.pitch, beat: Number(props.start) + zeroOf(clip) }))
    .filter(({ beat }) => beat >= Math.max(from, start) && beat < Math.min(to, end))
}

/** Whether its track had all that is heard of it at those beats. */
function wasHeard(base: Doc, doc: Doc, clip: DocNode): boolean {
  const before = base
    .children(clip.parent!, 'clip')
    .filter((one) => spansOverlap(clipSpan(one), clipSpan(clip)))
  const { kind, file } = clip.props
  if (kind === 'audio')
    return before.some(
      (one) =>
        isFileRef(file) &&
        isFileRef(one.props.file) &&
        one.props.file.sha256 === file.sha256 &&
        near(zeroOf(one), zeroOf(clip)),
    )
  const notes = Map.groupBy(
    before.flatMap((one) => notesIn(base, one, clip)),
    ({ pitch }) => pitch,
  )
  return notesIn(doc, clip, clip).every(({ pitch, beat }) =>
    notes.get(pitch)?.some((note) => near(note.beat, beat)),
  )
}

/** `merged` is the session with the person's work. Clips that the person is to decide about stay as they are. */
export function givingWay(
  base: Doc,
  session: Doc,
  merged: Doc,
  conflicts: readonly Conflict[],
): DocOp[] {
  const asked = new Set(conflicts.flatMap(({ mine }) => mine.map(({ id }) => id)))
  const clips = arrangedClips(merged).filter(({ id }) => !asked.has(id))
  const isPlaced = (clip: DocNode, doc: Doc): boolean => {
    const before = doc.get(clip.id)
    return (
      !before ||
      before.parent !== clip.parent ||
      !valuesEqual([...clipSpan(before)], [...clipSpan(clip)])
    )
  }
  const onTrack = Map.groupBy(clips, ({ parent }) => parent)
  const done = new Set<string>()
  return clips
    .filter((clip) => isPlaced(clip, session))
    .flatMap((clip) => {
      done.add(clip.id)
      const others = onTrack
        .get(clip.parent)!
        .filter((one) => !done.has(one.id) && isOver(one, clip))
      return others.flatMap((other): DocOp[] => {
        const old = [clip, other].filter(
          (one) => isPlaced(one, base) && wasHeard(base, merged, one),
        )
        // Of two such it is the one that was there.
        const under = old.find(({ id }) => base.has(id)) ?? old[0]
        if (!under) {
          // Whose sound is yet to be shared is whole.
          const isWhole = other.props.kind === 'audio' && !isFileRef(other.props.file)
          if (isWhole || isPlaced(other, session)) return []
          return partsBeside(other, clip).flatMap((part) =>
            copyOps(merged, other, deriveId(other.id, 'beside', JSON.stringify(part.start)), part),
          )
        }
        const over = under === clip ? other : clip
        const ops = cutOps(merged, under, over, deriveId(under.id, 'behind', over.id))
        return ops.length > 0 ? ops : [{ op: 'delete', id: under.id }]
      })
    })
}
