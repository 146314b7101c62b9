// Live copies clips as it shows them, where their person cuts one in two or joins several. What others have done to them by
// then, and a busy Live shows only seconds later, belongs in the new clip too.
import {
  copiesIn,
  editInCopy,
  isArrangementClip,
  isClipLabel,
  isClipSetting,
  isNativeEnvelope,
  pointsOf,
  settingsFor,
  settingsInCopy,
  textOf,
  zeroOf,
} from '@vantoro/core'
import type { Doc, DocNode, DocOp, Json, Props, SetOp } from '@vantoro/core'
import { SAME_BEAT, samePoints, sameValue } from '../../context/index.ts'
import { liveClipEnvelopesReady } from '../../live/index.ts'
import type { LiveChanges, LiveNode } from '../../live/index.ts'
import { ownPoints } from '../../sets/index.ts'
import type { CaptureScope } from '../scope.ts'

/** A clip that the person has just cut or deleted, as Live showed it until then. */
export interface ShownClip {
  clip: DocNode
  notes: ReadonlyMap<string, DocNode>
  path: Json | undefined
  /** What others have done to it since. */
  edits: readonly DocOp[]
}

const asNode = (scope: CaptureScope, live: LiveNode, props: Props): DocNode =>
  ({
    ...live,
    id: scope.docIdOf(live),
    parent: scope.ctx.ids.toDoc(live.parent),
    props: { ...props },
  }) as DocNode

function changesOf({ id, props }: DocNode, shown: DocNode): SetOp[] {
  const changed = Object.entries(props).filter(
    ([key, value]) => key in shown.props && !sameValue(value, shown.props[key], key),
  )
  return changed.length > 0 ? [{ op: 'set', id, props: Object.fromEntries(changed) }] : []
}

function isDrawn({ ctx }: CaptureScope, clip: DocNode, envelope: DocNode): boolean {
  const isNative = isNativeEnvelope(clip.props.view, textOf(envelope.props.target))
  // This Live never tells of it.
  if (isNative && !liveClipEnvelopesReady(ctx.bridge.welcome)) return true
  const live = ctx.shadow.get(ctx.ids.liveIdOf(envelope)) as DocNode | undefined
  const points = live ? pointsOf(live) : (ctx.pointsInLive(envelope.id) ?? [])
  return samePoints(ownPoints(points), ownPoints(pointsOf(envelope)))
}

function shownClip(scope: CaptureScope, live: LiveNode, now: DocNode): ShownClip {
  const { ctx, doc } = scope
  const clip = asNode(scope, live, scope.docProps(live))
  const inside = ctx.shadow.children(live.id, 'note').map((note) => asNode(scope, note, note.props))
  const notes = new Map(inside.map((note) => [note.id, note]))
  const written = doc.children(now.id, 'note').flatMap((note): DocOp[] => {
    const shown = notes.get(note.id)
    return shown ? changesOf(note, shown) : [{ op: 'create', ...note } as DocOp]
  })
  const removed = inside
    .filter(({ id }) => !doc.has(id))
    .map(({ id }): DocOp => ({ op: 'delete', id }))
  const drawn = doc
    .children(now.id, 'envelope')
    .flatMap((one) => (isDrawn(scope, now, one) ? [] : ({ op: 'create', ...one } as DocOp)))
  const edits = [...changesOf(now, clip), ...written, ...removed, ...drawn]
  return { clip, notes, path: live.props._path, edits }
}

/**
 * The clips that the person deletes or that the new ones may copy. Reads the mirror before it has Live's report. What is
 * gone comes first: its rest is a new clip.
 */
export function clipsAsShown(
  scope: CaptureScope,
  { deletes, upserts }: LiveChanges,
  made: readonly LiveNode[],
): ShownClip[] {
  const tracks = new Set(made.map(({ parent }) => parent))
  const cut = upserts.flatMap(({ id, parent, props }) =>
    'length' in props && tracks.has(parent) ? id : [],
  )
  return [...deletes, ...cut].flatMap((id): ShownClip | [] => {
    const live = scope.ctx.shadow.get(id)
    const now = live && scope.nodeOf(live)
    return now?.type === 'clip' ? shownClip(scope, live!, now) : []
  })
}

/**
 * What the person hasn't seen of a clip that they delete is taken back first. By that, whoever did it hears that it is lost.
 * A clip's settings are missed only where another one is in its place.
 */
export function takenBack({ clip, edits }: ShownClip, isReplaced: boolean): DocOp[] {
  return edits.flatMap((op): DocOp[] => {
    if (op.op === 'delete') return []
    if (op.op !== 'set' || op.id !== clip.id) return [{ op: 'delete', id: op.id }]
    const shown = Object.keys(op.props).map((key) => [key, clip.props[key]!])
    return isReplaced ? settingsFor(clip, { ...op, props: Object.fromEntries(shown) }) : []
  })
}

const isHeard = ({ props }: DocNode, note: Props): boolean => {
  const beat = Number(note.start) - Number(props.startMarker ?? 0)
  return beat > -SAME_BEAT && beat < Number(props.length) - SAME_BEAT
}

const isEnvelope = (op: DocOp): boolean => op.op === 'create' && op.type === 'envelope'

/** What others have done to the clip, as it is done in the new one. Null if that has nothing of it. */
function editsInCopy(
  doc: Doc,
  piece: DocNode,
  live: LiveNode,
  { clip, notes, path, edits }: ShownClip,
): { isCutOff: boolean; ops: DocOp[] } | null {
  const isCutOff = Number(live.props.startMarker) > Number(clip.props.startMarker)
  const copied = { clip, piece, by: isCutOff ? 0 : zeroOf(clip) - zeroOf(live as DocNode) }
  const nodes = { get: (id: string) => notes.get(id), children: doc.children.bind(doc) }
  const isCopied =
    notes.size > 0
      ? [...notes.values()].some(copiesIn(copied, nodes))
      : isCutOff && live.props._path === path
  if (!isCopied) return null
  const editIn = editInCopy(copied, nodes)
  const isSetting = isCutOff ? isClipSetting : isClipLabel
  const ops = edits.flatMap((op) => {
    if (op.op === 'set' && op.id === clip.id) {
      // One that has taken the place of all of it goes to where others have dragged it.
      const isWhole = !('length' in op.props) && piece.props.length === clip.props.length
      const isMeant = (key: string): boolean => isSetting(key) || (isWhole && key === 'start')
      return settingsInCopy(doc, piece, clip, op, isMeant)
    }
    const isSilent = op.op === 'create' && !isCutOff && !isHeard(clip, op.props)
    return isSilent ? [] : editIn(op)
  })
  return { isCutOff, ops }
}

/** Once the session has the new clips. */
export function repeatUnshown(
  scope: CaptureScope,
  made: readonly LiveNode[],
  shown: readonly ShownClip[],
): void {
  // No copy gets envelopes here. To compare all takes seconds where hundreds are replaced at once.
  if (shown.every(({ edits }) => edits.every(isEnvelope))) return
  for (const { id } of made) {
    const live = scope.ctx.shadow.get(id)
    const piece = live && scope.nodeOf(live)
    if (!isArrangementClip(piece)) continue
    const copies = shown
      .filter(({ clip }) => clip.parent === piece.parent && !clip.props.scene)
      .flatMap((one) => editsInCopy(scope.doc, piece, live!, one) ?? [])
    // Of equal loops, it is the rest of one.
    const cutOff = copies.find(({ isCutOff }) => isCutOff)
    for (const op of (cutOff ? [cutOff] : copies).flatMap(({ ops }) => ops)) {
      scope.ctx.submit(op)
      scope.giveBack(op.id)
    }
  }
}
