// One side has joined clips into a new one, which plays the same. What others have written in them meanwhile belongs into
// that. But where others have put them elsewhere, cut them or given them other settings, the clips are there again, with
// what was written in the new one.
import { deriveId, valuesEqual } from '../base/index.ts'
import { diffDocs } from '../document/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { clipSpan, laneOf } from '../words/index.ts'
import { SAME_BEAT, arrangedClips, endOf, lengthOf, near, startOf } from './arranged-clips.ts'
import { NO_TIME } from './both-times.ts'
import type { Moves } from './both-times.ts'
import { partOf } from './clip-part.ts'
import { beside, rounded } from './clip-pieces.ts'
import type { Beats, Piece } from './clip-pieces.ts'
import {
  editInCopy,
  editsOf,
  isClipLabel,
  isClipSetting,
  settingsFor,
  settingsInCopy,
} from './copied-clips.ts'
import { zeroOf } from './cut-clips.ts'
import type { MovedTime } from './followed-time.ts'
import { piecesIn } from './found-pieces.ts'
import { copyOps, createOpOf, recreateOps } from './recreate.ts'
import type { Work } from './types.ts'

interface Side {
  doc: Doc
  time: MovedTime
  piecesOf: (clip: DocNode) => Piece[]
}

/** Some beats of a clip that are in a joined one now. */
interface JoinedPart {
  /** The clip as it was, but where it would begin now. */
  clip: DocNode
  beats: Beats
}

interface Join {
  /** As it was joined. */
  clip: DocNode
  parts: JoinedPart[]
  /** Apart, the clips would lack that it was slid since, or what else is in it. */
  staysJoined: boolean
}

const soundOf = ({ props }: DocNode, clip: DocNode): string =>
  [props.pitch, props.velocity, Number(props.start) + zeroOf(clip)].map(rounded).join()

const soundsIn = (doc: Doc, clip: DocNode): Set<string> =>
  new Set(doc.children(clip.id, 'note').map((note) => soundOf(note, clip)))

const isIn = ({ props }: DocNode, { clip, beats }: JoinedPart): boolean => {
  const beat = Number(props.start) - Number(clip.props.startMarker ?? 0)
  return beat > beats.from - SAME_BEAT && beat < beats.to - SAME_BEAT
}

const heardIn = (base: Doc, part: JoinedPart): DocNode[] =>
  base.children(part.clip.id, 'note').filter((note) => isIn(note, part))

/** What of the clips on its track the new one may have. */
function partsIn(
  base: Doc,
  { doc, time, piecesOf }: Side,
  joined: DocNode,
  clips: readonly DocNode[],
): JoinedPart[] {
  const [from, to] = clipSpan(joined)
  const sounds = soundsIn(doc, joined)
  const partAt = (clip: DocNode, start: number): JoinedPart | [] => {
    const beats = { from: Math.max(0, from - start), to: Math.min(lengthOf(clip), to - start) }
    const isGone = piecesOf(clip).every(
      (piece) => Math.min(piece.to, beats.to) - Math.max(piece.from, beats.from) < SAME_BEAT,
    )
    return beats.to - beats.from > SAME_BEAT && laneOf(clip) === laneOf(joined) && isGone
      ? { clip: { ...clip, props: { ...clip.props, start } }, beats }
      : []
  }
  const unknownIn = (part: JoinedPart): number =>
    heardIn(base, part).filter((note) => !sounds.has(soundOf(note, part.clip))).length
  return clips.flatMap((clip): JoinedPart | [] => {
    // Its end may have been joined after time was deleted over its beginning.
    const starts = [time.nearestTo(startOf(clip)), time.nearestTo(endOf(clip)) - lengthOf(clip)]
    const found = starts.flatMap((start) => partAt(clip, start))
    return found.sort((a, b) => unknownIn(a) - unknownIn(b))[0] ?? []
  })
}

function joinsIn(base: Doc, side: Side, other: Doc): Join[] {
  const { doc, piecesOf } = side
  const isMidi = ({ props }: DocNode): boolean => props.kind === 'midi'
  const made = arrangedClips(doc).filter(
    (clip) => isMidi(clip) && !base.has(clip.id) && !other.has(clip.id),
  )
  if (made.length === 0) return []
  const before = arrangedClips(base).filter(isMidi)
  const pieces = new Set(before.flatMap((clip) => piecesOf(clip).map((piece) => piece.clip.id)))
  const onTrack = Map.groupBy(before, ({ parent }) => parent)
  return made.flatMap((clip): Join | [] => {
    if (pieces.has(clip.id)) return []
    const parts = partsIn(base, side, clip, onTrack.get(clip.parent) ?? [])
    const heardOf = (part: JoinedPart): string[] =>
      heardIn(base, part).map((note) => soundOf(note, part.clip))
    const heard = parts.flatMap(heardOf)
    const knownIn = (one: DocNode): number => {
      const sounds = soundsIn(doc, one)
      return heard.filter((sound) => sounds.has(sound)).length
    }
    const unslid = { ...clip, props: { ...clip.props, startMarker: 0 } }
    const isSlid = knownIn(unslid) > knownIn(clip)
    const joined = isSlid ? unslid : clip
    if (2 * knownIn(joined) <= heard.length) return []
    const sounds = soundsIn(doc, joined)
    // Others were deleted before, and something else had come there.
    const there = parts.filter((part) => {
      const all = heardOf(part)
      return all.length === 0 || all.some((sound) => sounds.has(sound))
    })
    return { clip: joined, parts: there, staysJoined: isSlid || there.length < parts.length }
  })
}

/** Whether somebody has done more to a clip than to write in it, or on it. */
function isRearranged(base: Doc, { id }: DocNode, { time, piecesOf }: Side): boolean {
  const clip = base.get(id)!
  const pieces = piecesOf(clip)
  const isOther = ({ clip: piece, from }: Piece): boolean =>
    piece.parent !== clip.parent ||
    !near(startOf(piece), time.nearestTo(startOf(clip) + from)) ||
    Object.keys({ ...clip.props, ...piece.props }).some(
      (key) =>
        isClipSetting(key) &&
        !isClipLabel(key) &&
        !valuesEqual(clip.props[key] ?? null, piece.props[key] ?? null),
    )
  return (
    pieces.some(isOther) ||
    beside({ from: 0, to: Number(clip.props.length) }, pieces).some(
      ({ from, to }) => time.placeOf(startOf(clip) + (from + to) / 2) !== null,
    )
  )
}

/** A part of the joined clip as a clip of its own, or together with what its side still has beside it. */
function partApart(base: Doc, { doc, piecesOf }: Side, joined: DocNode, part: JoinedPart): DocOp[] {
  const { clip, beats } = part
  const start = startOf(clip)
  const left = piecesOf(base.get(clip.id)!).find(
    (piece) =>
      near(startOf(piece.clip) - piece.from, start) &&
      (near(piece.to, beats.from) || near(piece.from, beats.to)),
  )
  const { from, to } = left
    ? { from: Math.min(left.from, beats.from), to: Math.max(left.to, beats.to) }
    : beats
  const props = partOf(clip, [start + from, start + to])
  if (left) return [{ op: 'set', id: left.clip.id, props }]
  const id = doc.has(clip.id) ? deriveId(joined.id, clip.id) : clip.id
  const made = id === clip.id ? recreateOps(base, id) : copyOps(base, clip, id, {})
  return [...made.filter(({ op }) => op === 'create'), { op: 'set', id, props }]
}

/** Takes the joined clip apart again. */
function apart(base: Doc, side: Side, { clip, parts }: Join): DocOp[] {
  const doc = side.doc.clone()
  const notes = doc.children(clip.id, 'note')
  const sounds = soundsIn(doc, clip)
  const ops: DocOp[] = [{ op: 'delete', id: clip.id }]
  for (const part of parts) {
    const restored = partApart(base, side, clip, part)
    ops.push(...restored)
    for (const op of restored) doc.apply(op)
    const now = doc.get(restored.at(-1)!.id)!
    const there = doc.children(now.id, 'note').filter((note) => isIn(note, part))
    const before = new Set(there.map((note) => soundOf(note, now)))
    const joined = new Set(heardIn(base, part).map((note) => soundOf(note, part.clip)))
    for (const note of there) {
      const sound = soundOf(note, now)
      if (joined.has(sound) && !sounds.has(sound)) ops.push({ op: 'delete', id: note.id })
    }
    for (const note of notes) {
      const start = Number(note.props.start) + zeroOf(clip) - zeroOf(now)
      const written = { ...note, props: { ...note.props, start } }
      if (before.has(soundOf(note, clip)) || !isIn(written, part)) continue
      ops.push({ ...createOpOf(written), id: deriveId(now.id, note.id), parent: now.id })
    }
  }
  return ops
}

/**
 * What the other side has written in the parts, or on them, as it is in the joined clip. `edits`: all that it did.
 * `labels`: the names and colours of which the joined clip was given others.
 */
function editsInJoined(
  base: Doc,
  { doc }: Side,
  other: Doc,
  edits: readonly DocOp[],
  { clip: joined, parts }: Join,
): Record<'inJoined' | 'inBase' | 'labels', DocOp[]> {
  const inBase: DocOp[] = []
  const labels: DocOp[] = []
  // Live may have named it after any of them.
  const isOwnLabel = (key: string): boolean =>
    isClipLabel(key) &&
    parts.every(({ clip }) => !valuesEqual(clip.props[key] ?? null, joined.props[key] ?? null))
  const inJoined = parts.flatMap((part) => {
    const { clip } = part
    const by = zeroOf(clip) - zeroOf(joined)
    // Whoever joined the clip hasn't deleted what was written in it.
    const isGone = !doc.has(clip.id)
    const editIn = editInCopy({ clip, piece: joined, by }, doc, base)
    return edits.flatMap((op): DocOp[] => {
      if (op.op === 'set' && op.id === clip.id) {
        if (isGone) inBase.push(...settingsFor(clip, op, isClipLabel))
        const copied = settingsInCopy(doc, joined, base.get(clip.id)!, op, isClipLabel)
        if (isGone && copied.length === 0) labels.push(...settingsFor(joined, op, isOwnLabel))
        return copied
      }
      const note = op.op === 'create' ? other.get(op.id) : base.get(op.id)
      if (note?.parent !== clip.id || !isIn(note, part)) return []
      if (isGone) inBase.push(op)
      return editIn(op)
    })
  })
  return { inJoined, inBase, labels }
}

/**
 * The joined clips that only `other` has, as if `doc` had them with its own `labels`: then both sides have named or coloured
 * one clip, and the person decides.
 */
export function labelledClips(doc: Doc, other: Doc, labels: readonly DocOp[]): DocOp[] {
  return [...Map.groupBy(labels, ({ id }) => id)].flatMap(([id, given]): DocOp[] => {
    const clip = other.get(id)
    return clip && !doc.has(id) && doc.has(clip.parent!) ? [createOpOf(clip), ...given] : []
  })
}

/**
 * Gives what the documents have then, and the `labels` for `labelledClips`. `asked`: the clips about which the person is to
 * decide: what others have cut or put elsewhere, and can't be taken out of a joined one.
 */
export function joinedClips(
  { base, mine }: Work,
  session: Doc,
  moves: Moves | null,
): Record<'inBase' | 'inMine' | 'inSession' | 'labels', DocOp[]> & { asked: Set<string> } {
  const inBase: DocOp[] = []
  const labels: DocOp[] = []
  const asked = new Set<string>()
  const side = (doc: Doc, time = NO_TIME): Side => ({ doc, time, piecesOf: piecesIn(base, doc) })
  const [ours, theirs] = [side(mine, moves?.ours.time), side(session, moves?.theirs.time)]
  const joinedIn = (joining: Side, other: Side): DocOp[] => {
    const joins = joinsIn(base, joining, other.doc)
    if (joins.length === 0) return []
    const written = editsOf(diffDocs(base, other.doc), other.doc)
    return joins.flatMap((join) => {
      const rearranged = join.parts.filter(({ clip }) => isRearranged(base, clip, other))
      if (rearranged.length > 0) {
        if (!join.staysJoined) return apart(base, joining, join)
        for (const { clip } of rearranged) asked.add(clip.id)
        return []
      }
      const edits = editsInJoined(base, joining, other.doc, written, join)
      inBase.push(...edits.inBase)
      labels.push(...edits.labels)
      return edits.inJoined
    })
  }
  return {
    inBase,
    inMine: joinedIn(ours, theirs),
    inSession: joinedIn(theirs, ours),
    labels,
    asked,
  }
}
