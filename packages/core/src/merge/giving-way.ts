// Both sides put a clip at one place. One that plays only what was heard there before, as a joined one does, or what was
// cut off another, gives way to what somebody has put there since. So does one that was put into time which others have
// deleted, but all of that is in a take lane then. Of any other the session's will lie in one, and what the person's leaves
// free of it goes on playing.
import { deriveId, textOf, valuesEqual } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { clipSpan, laneOf, spansOverlap, takeLaneMove } from '../words/index.ts'
import type { Span } from '../words/index.ts'
import { partsBeside } from './clip-part.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips, near } from './arranged-clips.ts'
import { isWhole } from './followed-time.ts'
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
export function wasHeard(base: Doc, doc: Doc, clip: DocNode): boolean {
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

/** What a merge has put into a take lane. */
export interface MovedToLane {
  track: string
  lane: string
  /** Whether the person made it. */
  mine: boolean
}

interface Merged {
  base: Doc
  session: Doc
  /** The session with the person's work. */
  merged: Doc
  /** Clips that the person is to decide about stay as they are. */
  conflicts: readonly Conflict[]
  inDeletedTime: readonly string[]
  makerOf: (clip: string) => string | null
}

export function givingWay({ base, session, merged, conflicts, inDeletedTime, makerOf }: Merged): {
  ops: DocOp[]
  movedToLanes: MovedToLane[]
} {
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
  /** The session sees to those by itself: the earlier one will lie in a take lane. */
  const wereOver = (...pair: DocNode[]): boolean => {
    const [one, other] = pair.map(({ id }) => session.get(id))
    return one !== undefined && one.parent === other?.parent && isOver(one, other)
  }
  const isInDeletedTime = ({ id }: DocNode): boolean => inDeletedTime.includes(id)
  // Where equal loops lay, one that somebody has dragged there plays the same, and is no part of them.
  const isDragged = (clip: DocNode): boolean => {
    const before = base.get(clip.id)
    return before !== undefined && !near(zeroOf(before), zeroOf(clip))
  }
  const isOld = (clip: DocNode): boolean =>
    isInDeletedTime(clip) ||
    (isPlaced(clip, base) && !isDragged(clip) && wasHeard(base, merged, clip))
  const onTrack = Map.groupBy(clips, ({ parent }) => parent)
  const done = new Set<string>()
  const pairs = clips
    .filter((clip) => isPlaced(clip, session))
    .flatMap((clip) => {
      done.add(clip.id)
      const others = onTrack.get(clip.parent)!
      return others
        .filter((other) => !done.has(other.id) && isOver(other, clip) && !wereOver(other, clip))
        .flatMap((other) => {
          const old = [clip, other].filter(isOld)
          // Of two such it is the one that was there.
          const under = old.find(({ id }) => base.has(id)) ?? old[0] ?? other
          if (old.length === 0 && isPlaced(other, session)) return []
          return isWhole(under) ? [] : { under, over: under === clip ? other : clip }
        })
    })
  const movedToLanes: MovedToLane[] = []
  const ops = [...Map.groupBy(pairs, ({ under }) => under)].flatMap(([under, covered]): DocOp[] => {
    const over = covered.map((pair) => pair.over)
    const parts = partsBeside(under, over)
    const rest = isOld(under) ? parts.slice(1) : parts
    const copies = rest.flatMap((part) =>
      copyOps(merged, under, deriveId(under.id, 'beside', JSON.stringify(part.start)), part),
    )
    if (!isOld(under)) return copies
    const [first] = parts
    const { id } = under
    const left: DocOp = first ? { op: 'set', id, props: first } : { op: 'delete', id }
    if (!isInDeletedTime(under)) return [...copies, left]
    const maker = makerOf(id)
    const lane = maker === null ? 'Take' : `${maker}'s take`
    const track = textOf(merged.get(under.parent!)!.props.name)
    movedToLanes.push({ track, lane, mine: !session.has(id) })
    // The clip itself stays as far as it is heard.
    const inLane = takeLaneMove(merged, id, lane)!.filter(({ op }) => op !== 'delete')
    return [...inLane, ...copies, left]
  })
  return { ops, movedToLanes }
}
