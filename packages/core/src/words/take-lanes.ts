// Arrangement clips of one track may lie over each other: in each lane the later one wins. These
// rules say which clips lose, and move a clip into a take lane of its own so that it is kept.
import { SONG_ID, cloneValue, deriveId, envelopeId, keyBetween } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'

/** What lies no further apart is at the same beat: clips that only touch don't overlap. */
export const SAME_BEAT = 1e-6

/** In beats. */
export type Span = readonly [start: number, end: number]

/** The greater the number, the later the clip. */
export type Lateness = (clipId: string) => number | null | undefined

export const isArrangementClip = (node: DocNode | null | undefined): node is DocNode =>
  node?.type === 'clip' && node.props.view === 'arrangement'

/** The clip's take lane, or "" for the track's main lane. */
export const laneOf = (clip: Pick<DocNode, 'props'>): string =>
  typeof clip.props.take === 'string' ? clip.props.take : ''

export function clipSpan(clip: Pick<DocNode, 'props'>): Span {
  const start = Number(clip.props.start ?? 0)
  const length = Number(clip.props.length ?? 0)
  return [start, start + (Number.isFinite(length) ? length : 0)]
}

export const spansOverlap = (a: Span, b: Span): boolean =>
  a[0] < b[1] - SAME_BEAT && b[0] < a[1] - SAME_BEAT

interface Take {
  id: string
  span: Span
}

/** The arrangement clips that lie under a later one, on one track or on all. */
export function laneLosers(doc: Doc, trackId?: string | null, lateness?: Lateness): Set<string> {
  const losers = new Set<string>()
  const tracks = trackId ? [trackId] : doc.children(SONG_ID, 'track').map((track) => track.id)
  for (const track of tracks) {
    const clips = doc.children(track, 'clip').filter(isArrangementClip)
    for (const lane of Map.groupBy(clips, laneOf).values()) {
      for (const takes of clashes(lane)) addLosers(takes, lateness, losers)
    }
  }
  return losers
}

/** The lane's clips in groups of which none overlaps another: most clips stand alone. */
function clashes(lane: DocNode[]): Take[][] {
  const takes = lane
    .map((clip) => ({ id: clip.id, span: clipSpan(clip) }))
    .toSorted((a, b) => a.span[0] - b.span[0])
  const groups: Take[][] = []
  let end = -Infinity
  for (const take of takes) {
    if (take.span[0] < end - SAME_BEAT) groups.at(-1)!.push(take)
    else groups.push([take])
    end = Math.max(end, take.span[1])
  }
  return groups.filter((group) => group.length > 1)
}

function addLosers(takes: Take[], lateness: Lateness | undefined, losers: Set<string>): void {
  const ranked = takes
    .map((take) => ({ ...take, late: lateness?.(take.id) ?? 0 }))
    .toSorted((a, b) => {
      if (a.late !== b.late) return a.late > b.late ? -1 : 1
      return a.id > b.id ? -1 : 1
    })
  const won: Span[] = []
  for (const { id, span } of ranked) {
    if (won.some((other) => spansOverlap(span, other))) losers.add(id)
    else won.push(span)
  }
}

/** The clips of its lane that a clip lies under. */
export function laneWinners(doc: Doc, clip: DocNode, losers: ReadonlySet<string>): DocNode[] {
  if (!isArrangementClip(clip) || clip.parent === null) return []
  const span = clipSpan(clip)
  return doc
    .children(clip.parent, 'clip')
    .filter(
      (other) =>
        other.id !== clip.id &&
        isArrangementClip(other) &&
        laneOf(other) === laneOf(clip) &&
        !losers.has(other.id) &&
        spansOverlap(clipSpan(other), span),
    )
}

/** The new nodes of a clip's move into a take lane: everyone who makes it makes the same. */
export const takeLaneIds = (clipId: string): { take: string; clip: string } => ({
  take: deriveId(clipId, 'take-lane'),
  clip: deriveId(clipId, 'in-take-lane'),
})

/** Of what is in a clip: its id once the clip is in a take lane, as `clip`. */
function childId(
  { id, type, props }: Pick<DocNode, 'id' | 'type' | 'props'>,
  clip: string,
): string {
  const { target } = props
  return type === 'envelope' && typeof target === 'string'
    ? envelopeId(clip, target)
    : deriveId(id, 'in-take-lane')
}

/**
 * What somebody has done to a clip or in it, where that is in a take lane by now; null when it isn't. `node` is what the
 * operation is on, as it was. The clip itself stays, as it may be deleted only because another one was put over it.
 */
export function inTakeLane(
  doc: Doc,
  op: DocOp,
  node?: Pick<DocNode, 'id' | 'type' | 'parent' | 'props'>,
): DocOp | null {
  if (op.op === 'move' || doc.has(op.op === 'create' ? op.parent : op.id)) return null
  if (op.op === 'create') {
    const { clip } = takeLaneIds(op.parent)
    return doc.has(clip) ? { ...op, id: childId(op, clip), parent: clip } : null
  }
  const clip = takeLaneIds(node?.parent ?? '').clip
  const there = doc.get(node?.type === 'envelope' ? childId(node, clip) : takeLaneIds(op.id).clip)
  return !there || (op.op === 'delete' && there.type === 'clip') ? null : { ...op, id: there.id }
}

/** Moves an arrangement clip into a new take lane below the track's others. */
export function takeLaneMove(doc: Doc, clipId: string, name: string): DocOp[] | null {
  const clip = doc.get(clipId)
  if (!isArrangementClip(clip) || clip.parent === null) return null
  const track = clip.parent
  const ids = takeLaneIds(clipId)
  const order = keyBetween(doc.children(track, 'take').at(-1)?.order ?? null, null)
  const contents = doc.children(clipId).map((child): DocOp => ({
    op: 'create',
    id: childId(child, ids.clip),
    type: child.type,
    parent: ids.clip,
    ...(child.order === null ? {} : { order: child.order }),
    props: cloneValue(child.props),
  }))
  return [
    { op: 'create', id: ids.take, type: 'take', parent: track, order, props: { name } },
    {
      op: 'create',
      id: ids.clip,
      type: 'clip',
      parent: track,
      props: { ...cloneValue(clip.props), take: ids.take },
    },
    ...contents,
    // Last: it takes the clip's own notes and envelopes with it.
    { op: 'delete', id: clipId },
  ]
}
