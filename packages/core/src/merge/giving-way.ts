// Both sides put a clip at one place. One that plays only what was heard there before, as a joined one does, or what was
// cut off another, gives way to what somebody has put there since. Of any other the session's will lie in a take lane,
// and what the person's leaves free of it goes on playing.
import { deriveId, valuesEqual } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { clipSpan, laneOf, spansOverlap } from '../words/index.ts'
import type { Span } from '../words/index.ts'
import { partsBeside } from './clip-part.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips, isWhole, near } from './followed-time.ts'
import { copyOps } from './recreate.ts'
import type { Conflict } from './types.ts'

const isOver = (one: DocNode, other: DocNode): boolean =>
  one.id !== other.id &&
  laneOf(one) === laneOf(other) &&
  spansOverlap(clipSpan(one), clipSpan(other))

/** Its notes in that time, each with its beat in the song. */
function notesIn(doc: Doc, clip: DocNode, [from, to]: Span): { sound: string; beat: number }[] {
  return doc
    .children(clip.id, 'note')
    .map(({ props: { pitch, velocity, start } }) => ({
      sound: JSON.stringify([pitch, velocity]),
      beat: Number(start) + zeroOf(clip),
    }))
    .filter(({ beat }) => beat >= from && beat < to)
}

/** Whether its track had all that is heard of it at those beats. Of what others have covered, `base` has the notes. */
function wasHeard(base: Doc, doc: Doc, clip: DocNode): boolean {
  const span = clipSpan(clip)
  const before = base
    .children(clip.parent!, 'clip')
    .filter((one) => spansOverlap(clipSpan(one), span))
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
    before.flatMap((one) => notesIn(base, one, span)),
    ({ sound }) => sound,
  )
  return notesIn(doc, clip, span).every(({ sound, beat }) =>
    notes.get(sound)?.some((note) => near(note.beat, beat)),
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
  const isOld = (clip: DocNode): boolean => isPlaced(clip, base) && wasHeard(base, merged, clip)
  const onTrack = Map.groupBy(clips, ({ parent }) => parent)
  const done = new Set<string>()
  const pairs = clips
    .filter((clip) => isPlaced(clip, session))
    .flatMap((clip) => {
      done.add(clip.id)
      const others = onTrack.get(clip.parent)!
      return others
        .filter((other) => !done.has(other.id) && isOver(other, clip))
        .flatMap((other) => {
          const old = [clip, other].filter(isOld)
          // Of two such it is the one that was there.
          const under = old.find(({ id }) => base.has(id)) ?? old[0] ?? other
          if (old.length === 0 && isPlaced(other, session)) return []
          return isWhole(under) ? [] : { under, over: under === clip ? other : clip }
        })
    })
  return [...Map.groupBy(pairs, ({ under }) => under)].flatMap(([under, covered]): DocOp[] => {
    const over = covered.map((pair) => pair.over)
    const parts = partsBeside(under, over)
    const rest = isOld(under) ? parts.slice(1) : parts
    const copies = rest.flatMap((part) =>
      copyOps(merged, under, deriveId(under.id, 'beside', JSON.stringify(part.start)), part),
    )
    if (!isOld(under)) return copies
    const [first] = parts
    const { id } = under
    return [...copies, first ? { op: 'set', id, props: first } : { op: 'delete', id }]
  })
}
