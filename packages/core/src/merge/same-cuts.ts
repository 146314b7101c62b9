// Both sides have cut a clip in two. At the same beat, one of them perhaps by inserting time there, that is one cut, so
// the person's new clip takes the place of the session's. At different beats it becomes three. What one side has dragged
// away stays there.
import { compareText, nearlyEqual, valuesEqual } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { clipSpan, isArrangementClip, spansOverlap } from '../words/index.ts'
import { isClipSetting } from './copied-clips.ts'
import { fromOf, toOf, withoutCopies, zeroOf } from './cut-clips.ts'
import { SAME_BEAT, arrangedClips, isTrimmed, movedTime } from './followed-time.ts'

export interface SameCuts {
  /** Deletes the session's new clips, or ends its clips at the person's cut. */
  inSession: DocOp[]
  /** Gives the person's what was changed of the session's. */
  inMine: DocOp[]
  /** Puts the person's where they belong, as the session is now, and ends them at its cuts. */
  inMerge: DocOp[]
}

/** As far as two Lives agree on them. */
export const rounded = (value: unknown): unknown =>
  typeof value === 'number' ? Number(value.toFixed(4)) : value

/** What a clip plays, and how it is automated. */
export function contentsOf(doc: Doc, { id, props: { file } }: DocNode): (string | null)[] {
  const contents = [...doc.children(id, 'note'), ...doc.children(id, 'envelope')].map(({ props }) =>
    JSON.stringify(
      Object.entries(props)
        .filter(([, value]) => value !== null)
        .sort(([a], [b]) => compareText(a, b)),
      (_, value) => rounded(value),
    ),
  )
  return [isFileRef(file) ? file.sha256 : null, ...contents.sort()]
}

/** Whether somebody has only changed which part of its contents the clip plays. */
export function isSlid(base: Doc, doc: Doc, clip: DocNode): boolean {
  const now = doc.get(clip.id)
  return (
    now !== undefined &&
    nearlyEqual(Number(now.props.length), Number(clip.props.length)) &&
    !nearlyEqual(fromOf(now), fromOf(clip)) &&
    !nearlyEqual(zeroOf(now), zeroOf(clip)) &&
    // Where it was cropped or joined, these begin anew.
    new Set(contentsOf(base, clip)).isSubsetOf(new Set(contentsOf(doc, now)))
  )
}

/** The clip from whose end the new one came. */
function cutClip(base: Doc, doc: Doc, piece: DocNode): DocNode | undefined {
  const from = fromOf(piece)
  // Something was recorded over the clip's middle, or cut out there.
  const isBehind = (one: DocNode): boolean => {
    const before = base.get(one.id)!
    if (toOf(one) > from || toOf(piece) > toOf(before) + SAME_BEAT) return false
    if (nearlyEqual(zeroOf(one), zeroOf(piece))) return true
    const isEnd = nearlyEqual(toOf(piece), toOf(before))
    return isEnd && valuesEqual(contentsOf(doc, piece), contentsOf(base, before))
  }
  const cut = doc
    .children(piece.parent!, 'clip')
    .filter(
      (one) =>
        isArrangementClip(one) &&
        base.has(one.id) &&
        (nearlyEqual(toOf(one), from) || isBehind(one)),
    )
  if (cut.length === 0) return undefined
  // Or it is what deleted time has left of another clip.
  const gone = base
    .children(piece.parent!, 'clip')
    .filter((one) => isArrangementClip(one) && !doc.has(one.id) && fromOf(one) < from)
  const clips = [...cut, ...gone]
  if (clips.length === 1) return clips[0]
  const inPiece = new Set(contentsOf(doc, piece))
  const alike = new Map(
    clips.map((one) => [one, contentsOf(base, one).filter((part) => inPiece.has(part)).length]),
  )
  const shift = (one: DocNode): number => Math.abs(zeroOf(piece) - zeroOf(one))
  const [clip] = clips.sort((a, b) => alike.get(b)! - alike.get(a)! || shift(a) - shift(b))
  return cut.find((one) => one === clip)
}

/** New clips by what they are of which clip. */
const byCut = (base: Doc, doc: Doc, made: DocNode[]): Map<string, DocNode[]> =>
  Map.groupBy(made, (piece) => {
    const { startMarker, length, take } = piece.props
    const clip = cutClip(base, doc, piece)?.id ?? piece.id
    return JSON.stringify([clip, rounded(startMarker), rounded(length), take ?? null])
  })

/** Whether the piece was taken away from its clip: it neither lies where it was, nor went with others or with time. */
export function isDragged(base: Doc, doc: Doc, clip: DocNode, piece: DocNode): boolean {
  const by = zeroOf(piece) - zeroOf(clip)
  const isBesideOthers = arrangedClips(doc).some((one) => {
    const before = base.get(one.id)
    const isStill = !before || one === piece || isTrimmed(before, one)
    return !isStill && nearlyEqual(Number(one.props.start) - Number(before.props.start), by)
  })
  if (isBesideOthers || nearlyEqual(by, 0)) return false
  // Behind it more time may have come, so that no clip went as far.
  const time = movedTime(base, doc)
  const place = time && time.tracks.size > 1 && time.placeOf(zeroOf(clip) + fromOf(piece))
  return typeof place !== 'number' || !nearlyEqual(place, Number(piece.props.start))
}

/** Whether it has something of what the other one plays. */
const plays = (one: DocNode, other: DocNode): boolean =>
  Math.min(toOf(one), toOf(other)) > Math.max(fromOf(one), fromOf(other)) + SAME_BEAT

/** Ends a clip at a place in what it plays. */
const upTo = ({ id, props }: DocNode, to: number): DocOp => ({
  op: 'set',
  id,
  props: { length: to - Number(props.startMarker) },
})

interface Side {
  doc: Doc
  /** The clip that this side has cut, or trimmed. */
  clip: DocNode
  /** What it cut off the clip, and of that the clip's end. */
  parts: DocNode[]
  end: DocNode | undefined
  /** Whether it has put that elsewhere. */
  isDragged: boolean
}

/**
 * Ends a side's parts where the other side has cut the clip, or deleted the rest. Null if something that somebody has
 * done inside would no longer be heard.
 */
function endedAt(base: Doc, side: Side, other: Side): DocOp[] | null {
  const { doc, clip, parts, end } = side
  const to = toOf(other.clip)
  const former = base.get(clip.id)!
  const contents = contentsOf(base, former)
  const isAsCut = (one: DocNode): boolean => valuesEqual(contentsOf(doc, one), contents)
  const ops: DocOp[] = []
  if (toOf(clip) > to + SAME_BEAT) {
    if (!other.end && !isAsCut(clip)) return null
    ops.push(upTo(clip, to))
  }
  for (const part of parts) {
    // Those before its end may be copies, too. The other side may have cut out what lies there, or cut it as well.
    const isInOthers = other.end && other.parts.some((one) => plays(one, part))
    if (part !== end && (isInOthers || isDragged(base, doc, former, part))) continue
    const isOthers = other.end && fromOf(other.end) < fromOf(part) + SAME_BEAT
    if (toOf(part) < to + SAME_BEAT || isOthers) continue
    if (!isAsCut(part)) return null
    if (fromOf(part) < to - SAME_BEAT) {
      ops.push(upTo(part, to))
      continue
    }
    if (part === end && side.isDragged && !other.end) continue
    const isOwnWork = settingsIn(former, part, clip).length > 0
    // Others may lie there by now, as where time was deleted.
    const isFree = !other.doc
      .children(part.parent!, 'clip')
      .some((one) => isArrangementClip(one) && spansOverlap(clipSpan(one), clipSpan(part)))
    if (isOwnWork && isFree) return null
    ops.push({ op: 'delete', id: part.id })
  }
  return ops
}

/** Null if the clip is gone, or has its end twice. */
function sideOf(base: Doc, doc: Doc, clip: DocNode, parts: DocNode[] = []): Side | null {
  const [end, another] = parts.filter((one) => nearlyEqual(toOf(one), toOf(clip)))
  const now = doc.get(clip.id)
  if (!now || another) return null
  const isElsewhere = end !== undefined && isDragged(base, doc, clip, end)
  return { doc, clip: now, parts, end, isDragged: isElsewhere }
}

/** Puts a clip of one side where the other side has dragged that part, or `later` behind it. */
function putAt(base: Doc, doc: Doc, clip: DocNode, dragged: DocNode, later = 0): DocOp[] {
  const { id, parent } = clip
  const start = placeIn(base, doc, Number(dragged.props.start)) + later
  return [
    ...(parent === dragged.parent ? [] : [{ op: 'move', id, parent: dragged.parent! } as const]),
    { op: 'set', id, props: { start } },
  ]
}

const placeIn = (base: Doc, doc: Doc, beat: number): number =>
  movedTime(base, doc)?.nearestTo(beat) ?? beat

/** What was dragged away from the clip takes along what the other side has cut off behind it. */
function along(base: Doc, { doc: from, end: first }: Side, { doc, clip, end }: Side): DocOp[] {
  if (!first || !end || !valuesEqual(contentsOf(from, first), contentsOf(base, clip))) return []
  const isWhole = nearlyEqual(zeroOf(clip), zeroOf(end))
  const former = isWhole
    ? zeroOf(clip) + fromOf(first)
    : placeIn(base, doc, zeroOf(base.get(clip.id)!) + fromOf(first))
  return putAt(base, doc, end, first, Number(end.props.start) - former)
}

/** What somebody has set for one part of the clip, and nobody for the other. */
export function settingsIn(clip: DocNode, from: DocNode, to: DocNode): DocOp[] {
  const isAsCut = (node: DocNode, key: string): boolean =>
    valuesEqual(node.props[key] ?? null, clip.props[key] ?? null)
  const changed = Object.entries(from.props).filter(
    ([key]) => isClipSetting(key) && !isAsCut(from, key) && isAsCut(to, key),
  )
  return changed.length > 0 ? [{ op: 'set', id: to.id, props: Object.fromEntries(changed) }] : []
}

/** What was cut off clips, by those. */
const byClip = (base: Doc, doc: Doc, made: DocNode[]): Map<DocNode | undefined, DocNode[]> =>
  Map.groupBy(made, (piece) => base.get(cutClip(base, doc, piece)?.id ?? ''))

export function sameCuts(base: Doc, mine: Doc, session: Doc): SameCuts {
  const cuts: SameCuts = { inSession: [], inMine: [], inMerge: [] }
  const madeIn = (doc: Doc, other: Doc): DocNode[] => {
    const made = arrangedClips(doc).filter(({ id }) => !base.has(id))
    const cut = made.map((piece) => ({ piece, clip: cutClip(base, doc, piece) ?? piece }))
    const pieces = withoutCopies(cut, base).map(({ piece }) => piece)
    return pieces.filter(({ id }) => !other.has(id))
  }
  const own = madeIn(mine, session)
  const others = madeIn(session, mine)
  const [ownParts, theirParts] = [byClip(base, mine, own), byClip(base, session, others)]
  for (const clip of new Set([...ownParts.keys(), ...theirParts.keys()])) {
    const ours = clip && sideOf(base, mine, clip, ownParts.get(clip))
    const theirs = clip && sideOf(base, session, clip, theirParts.get(clip))
    if (!ours || !theirs) continue
    const [{ clip: here, end: piece }, { clip: now, end: there }] = [ours, theirs]
    if (!piece && !there) continue
    if ([mine, session].some((doc) => isSlid(base, doc, clip))) continue
    if (Math.max(toOf(here), toOf(now)) > toOf(clip) - SAME_BEAT) continue
    const [inMine, inTheirs] = [endedAt(base, ours, theirs), endedAt(base, theirs, ours)]
    if (!inMine || !inTheirs) continue
    // One side may have covered its beginning and the other the rest.
    const isCovered =
      Math.max(fromOf(here), fromOf(now)) > Math.min(toOf(here), toOf(now)) - SAME_BEAT
    const left = (ops: DocOp[]): DocOp[] =>
      isCovered ? [...ops.filter(({ id }) => id !== clip.id), { op: 'delete', id: clip.id }] : ops
    cuts.inMerge.push(...left(inMine))
    cuts.inSession.push(...left(inTheirs))
    if (!piece || !there || nearlyEqual(fromOf(piece), fromOf(there))) continue
    const isFirst = fromOf(piece) < fromOf(there)
    const [first, second] = isFirst ? [ours, theirs] : [theirs, ours]
    const following = first.isDragged && !second.isDragged ? along(base, first, second) : []
    if (isFirst) cuts.inSession.push(...settingsIn(clip, piece, there), ...following)
    else {
      cuts.inMine.push(...settingsIn(clip, there, piece))
      cuts.inMerge.push(...following)
    }
  }
  if (own.length === 0 || others.length === 0) return cuts
  const theirs = byCut(base, session, others)
  for (const [what, [piece]] of byCut(base, mine, own)) {
    const [there] = theirs.get(what) ?? []
    const clip = there && base.get(cutClip(base, session, there)!.id)
    if (!piece || !clip) continue
    const isElsewhere = isDragged(base, mine, clip, piece)
    const areElsewhere = isDragged(base, session, clip, there)
    if (isElsewhere && areElsewhere && !nearlyEqual(zeroOf(piece), zeroOf(there))) continue
    const isAsCut = (doc: Doc, one: DocNode): boolean =>
      valuesEqual(contentsOf(doc, one), contentsOf(base, clip))
    // What somebody has done inside it since stays theirs.
    if (!isAsCut(session, there)) {
      if (!isAsCut(mine, piece)) continue
      cuts.inSession.push(...settingsIn(clip, piece, there))
      if (isElsewhere && !areElsewhere) cuts.inSession.push(...putAt(base, session, there, piece))
      cuts.inMerge.push({ op: 'delete', id: piece.id })
      continue
    }
    cuts.inMine.push(...settingsIn(clip, there, piece))
    cuts.inSession.push({ op: 'delete', id: there.id })
    if (isElsewhere && !areElsewhere) continue
    if (areElsewhere && !isElsewhere) {
      cuts.inMerge.push(...putAt(base, mine, piece, there))
      continue
    }
    const hasMoved = !nearlyEqual(zeroOf(piece), zeroOf(clip))
    const { start } = (hasMoved ? piece : there).props
    cuts.inMerge.push({ op: 'set', id: piece.id, props: { start: Number(start) } })
  }
  return cuts
}
