// Both sides have cut a clip in two. At the same beat, one of them perhaps by inserting time there, that is one cut, so
// the person's new clip takes the place of the session's. At different beats it becomes three.
import { compareText, nearlyEqual, valuesEqual } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { clipSpan, isArrangementClip, spansOverlap } from '../words/index.ts'
import { isClipSetting } from './copied-clips.ts'
import { withoutCopies, zeroOf } from './cut-clips.ts'
import { SAME_BEAT, arrangedClips, movedTime } from './followed-time.ts'

export interface SameCuts {
  /** Deletes the session's new clips, or ends its clips at the person's cut. */
  inSession: DocOp[]
  /** Gives the person's what was changed of the session's. */
  inMine: DocOp[]
  /** Puts the person's where they belong, as the session is now, and ends them at its cuts. */
  inMerge: DocOp[]
}

/** As far as two Lives agree on them. */
const rounded = (value: unknown): unknown =>
  typeof value === 'number' ? Number(value.toFixed(4)) : value

const fromOf = ({ props }: DocNode): number => Number(props.startMarker)
const toOf = ({ props }: DocNode): number => Number(props.startMarker) + Number(props.length)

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

/** The clip from whose end the new one came. */
function cutClip(base: Doc, doc: Doc, piece: DocNode): DocNode | undefined {
  const from = fromOf(piece)
  // What was recorded over the clip's middle may lie between.
  const isBehind = (one: DocNode): boolean =>
    toOf(one) < from &&
    nearlyEqual(zeroOf(one), zeroOf(piece)) &&
    toOf(piece) < toOf(base.get(one.id)!) + SAME_BEAT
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

/** Whether the piece lies behind its clip still, or went with others or with time: else it may be a copy, put elsewhere. */
function wentAlong(base: Doc, doc: Doc, clip: DocNode, piece: DocNode): boolean {
  const isBesideOthers = arrangedClips(doc).some(({ id, props }) => {
    const by = Number(props.start) - Number(base.get(id)?.props.start)
    return nearlyEqual(by, zeroOf(piece) - zeroOf(clip))
  })
  if (isBesideOthers) return true
  // Behind it more time may have come, so that no clip went as far.
  const time = movedTime(base, doc)
  const place = time && time.tracks.size > 1 && time.placeOf(zeroOf(clip) + fromOf(piece))
  return typeof place === 'number' && nearlyEqual(place, Number(piece.props.start))
}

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
}

/**
 * Ends a side's parts where the other side has cut the clip, or deleted the rest. Null if something that somebody has
 * done inside would no longer be heard.
 */
function endedAt(base: Doc, { doc, clip, parts, end }: Side, other: Side): DocOp[] | null {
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
    // Those before its end may be copies, too.
    if (part !== end && (other.end || !wentAlong(base, doc, former, part))) continue
    if (toOf(part) < to + SAME_BEAT || (other.end && fromOf(other.end) < fromOf(part))) continue
    if (!isAsCut(part)) return null
    if (fromOf(part) < to - SAME_BEAT) {
      ops.push(upTo(part, to))
      continue
    }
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
function sideOf(doc: Doc, clip: DocNode, parts: DocNode[] = []): Side | null {
  const [end, another] = parts.filter((one) => nearlyEqual(toOf(one), toOf(clip)))
  const now = doc.get(clip.id)
  return now && !another ? { doc, clip: now, parts, end } : null
}

/** What somebody has set for one part of the clip, and nobody for the other. */
function settingsIn(clip: DocNode, from: DocNode, to: DocNode): DocOp[] {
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
    const made = arrangedClips(doc).filter(({ id }) => !base.has(id) && !other.has(id))
    const cut = made.map((piece) => ({ piece, clip: cutClip(base, doc, piece) ?? piece }))
    return withoutCopies(cut, base).map(({ piece }) => piece)
  }
  const own = madeIn(mine, session)
  const others = madeIn(session, mine)
  const isTogether = (clip: DocNode, piece: DocNode, there: DocNode): boolean =>
    nearlyEqual(zeroOf(piece), zeroOf(there)) ||
    (wentAlong(base, mine, clip, piece) && wentAlong(base, session, clip, there))
  const [ownParts, theirParts] = [byClip(base, mine, own), byClip(base, session, others)]
  for (const clip of new Set([...ownParts.keys(), ...theirParts.keys()])) {
    const ours = clip && sideOf(mine, clip, ownParts.get(clip))
    const theirs = clip && sideOf(session, clip, theirParts.get(clip))
    if (!ours || !theirs) continue
    const [{ clip: here, end: piece }, { clip: now, end: there }] = [ours, theirs]
    if (!piece && !there) continue
    if (Math.max(toOf(here), toOf(now)) > toOf(clip) - SAME_BEAT) continue
    if (piece && there) {
      if (nearlyEqual(fromOf(piece), fromOf(there)) || !isTogether(clip, piece, there)) continue
    } else if (!wentAlong(base, piece ? mine : session, clip, (piece ?? there)!)) continue
    const [inMine, inTheirs] = [endedAt(base, ours, theirs), endedAt(base, theirs, ours)]
    if (!inMine || !inTheirs) continue
    // One side may have covered its beginning and the other the rest.
    const isCovered =
      Math.max(fromOf(here), fromOf(now)) > Math.min(toOf(here), toOf(now)) - SAME_BEAT
    const left = (ops: DocOp[]): DocOp[] =>
      isCovered ? [...ops.filter(({ id }) => id !== clip.id), { op: 'delete', id: clip.id }] : ops
    cuts.inMerge.push(...left(inMine))
    cuts.inSession.push(...left(inTheirs))
    if (!piece || !there) continue
    if (fromOf(piece) < fromOf(there)) cuts.inSession.push(...settingsIn(clip, piece, there))
    else cuts.inMine.push(...settingsIn(clip, there, piece))
  }
  if (own.length === 0 || others.length === 0) return cuts
  const theirs = byCut(base, session, others)
  for (const [what, [piece]] of byCut(base, mine, own)) {
    const [there] = theirs.get(what) ?? []
    const clip = there && base.get(cutClip(base, session, there)!.id)
    if (!piece || !clip) continue
    if (!isTogether(clip, piece, there)) continue
    // What somebody has done inside it since stays theirs.
    if (!valuesEqual(contentsOf(session, there), contentsOf(base, clip))) continue
    cuts.inMine.push(...settingsIn(clip, there, piece))
    cuts.inSession.push({ op: 'delete', id: there.id })
    const hasMoved = !nearlyEqual(zeroOf(piece), zeroOf(clip))
    const { start } = (hasMoved ? piece : there).props
    cuts.inMerge.push({ op: 'set', id: piece.id, props: { start: Number(start) } })
  }
  return cuts
}
