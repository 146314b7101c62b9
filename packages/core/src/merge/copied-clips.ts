// Somebody edits a clip or its notes while somebody else cuts the clip in two, or consolidates its end with other clips.
// The new clip has copies of what is edited, so the edit is repeated there: that may be where it is heard.
import { deriveId, envelopeId, nearlyEqual, textOf, valuesEqual } from '../base/index.ts'
import type { Doc, DocChange, DocNode, DocOp, Props, SetOp } from '../document/index.ts'
import { isArrangementClip } from '../words/index.ts'
import { cutClips, withoutCopies, zeroOf } from './cut-clips.ts'
import type { Cut } from './cut-clips.ts'
import { SAME_BEAT } from './arranged-clips.ts'

export interface CopiedClip extends Pick<Cut, 'clip' | 'piece'> {
  /** How many beats later the notes are in the new clip: 0 in what was cut off. */
  by: number
}

/** What holds for all of a clip, and not for its edges. */
const SETTINGS =
  /^(?:name|color|muted|looping|gain|pitch\w+|warping|warpMode|warps|ws:.+|ram|velocityAmount|sig\w+|groove\w*|bank|subBank|program|scale\..+|info)$/

export const isClipSetting = (key: string): boolean => SETTINGS.test(key)

/** What nobody hears. */
export const isClipLabel = (key: string): boolean => key === 'name' || key === 'color'

export function settingsFor(
  { id }: Pick<DocNode, 'id'>,
  { props }: SetOp,
  isMeant = isClipSetting,
): SetOp[] {
  const settings = Object.entries(props).filter(([key]) => isMeant(key))
  return settings.length > 0 ? [{ op: 'set', id, props: Object.fromEntries(settings) }] : []
}

/**
 * Gives the new clip what others have set of the one that it copies, `before`, unless its person has set that, too. Live
 * gives a joined clip its track's colour.
 */
export function settingsInCopy(
  doc: Pick<Doc, 'get'>,
  copy: DocNode,
  before: DocNode,
  op: SetOp,
  isMeant = isClipSetting,
): SetOp[] {
  const track = doc.get(copy.parent!)
  const isCopied = (key: string): boolean =>
    [null, '', before.props[key], track?.props[key]].some((value) =>
      valuesEqual(value ?? null, copy.props[key] ?? null),
    )
  return settingsFor(copy, op, (key) => isMeant(key) && isCopied(key))
}

const later = (props: Props, by: number): Props =>
  'start' in props ? { ...props, start: Number(props.start) + by } : props

type Nodes = Pick<Doc, 'get' | 'children'>

/** Finds the copies of notes in the new clip of `doc`. */
export function copiesIn(
  { piece, by }: CopiedClip,
  doc: Nodes,
): (note: DocNode) => DocNode | undefined {
  let byPitch: Map<unknown, DocNode[]> | undefined
  return (note) => {
    byPitch ??= Map.groupBy(doc.children(piece.id, 'note'), ({ props }) => props.pitch)
    const props = later(note.props, by)
    const isSame = (one: DocNode, key: string): boolean =>
      nearlyEqual(Number(one.props[key]), Number(props[key]), SAME_BEAT)
    return byPitch.get(props.pitch)?.find((one) => isSame(one, 'start') && isSame(one, 'duration'))
  }
}

/** A consolidated clip has the notes where they were heard. Any other that covers the end of a clip has its own. */
function consolidatedEnds(
  changes: readonly DocChange[],
  doc: Doc,
  cuts: readonly CopiedClip[],
): CopiedClip[] {
  const made = changes.flatMap((change) => (change.kind === 'create' ? change.node.id : []))
  const clips = made.flatMap((id) => doc.get(id) ?? []).filter(isArrangementClip)
  const cut = changes
    .flatMap((change) => (change.kind === 'set' && change.key === 'length' ? change.id : []))
    .flatMap((id) => doc.get(id) ?? [])
    .map((clip) => ({ clip, last: clip }))
  // It may have been split before.
  return [...cut, ...cuts.map(({ clip, piece }) => ({ clip, last: piece }))].flatMap(
    ({ clip, last }): CopiedClip[] => {
      const end = Number(last.props.start) + Number(last.props.length)
      const piece = clips.find(
        ({ parent, props }) =>
          parent === last.parent && nearlyEqual(Number(props.start), end, SAME_BEAT),
      )
      if (!piece) return []
      const copied = { clip, piece, by: zeroOf(last) - zeroOf(piece) }
      return doc.children(last.id, 'note').some(copiesIn(copied, doc)) ? [copied] : []
    },
  )
}

/** The clips that a part was cut off, or whose end is in a consolidated one. */
export function copiedClips(changes: readonly DocChange[], doc: Doc): CopiedClip[] {
  const cuts = withoutCopies(cutClips(changes, doc), doc).map((cut) => ({ ...cut, by: 0 }))
  const pieces = new Set(cuts.map(({ piece }) => piece.id))
  const joined = consolidatedEnds(changes, doc, cuts)
  return [...cuts, ...joined.filter(({ piece }) => !pieces.has(piece.id))]
}

export function editsOf(changes: readonly DocChange[], doc: Doc): DocOp[] {
  return changes.flatMap((change): DocOp | [] => {
    if (change.kind === 'create') return { op: 'create', ...change.node } as DocOp
    if (change.kind === 'delete') {
      const { id, parent } = change.node
      // What went with its clip isn't edited.
      return parent !== null && doc.has(parent) ? { op: 'delete', id } : []
    }
    if (change.kind === 'splice') {
      const { id, from, to, points } = change
      return { op: 'splice', id, from, to, points }
    }
    if (change.kind !== 'set' || change.value === undefined) return []
    return { op: 'set', id: change.id, props: { [change.key]: change.value } }
  })
}

/** Gives the edit of a clip or its notes as it is done in the new clip of `doc`. `before` has the clip if `doc` doesn't. */
export function editInCopy(copied: CopiedClip, doc: Nodes, before = doc): (op: DocOp) => DocOp[] {
  const { clip, piece, by } = copied
  const copyOf = copiesIn(copied, doc)
  return (op) => {
    if (op.op === 'create') {
      if (op.type !== 'note' || op.parent !== clip.id) return []
      const props = later(op.props, by)
      return [{ ...op, id: deriveId(op.id, piece.id), parent: piece.id, props }]
    }
    if (op.op === 'set' && op.id === clip.id) return by === 0 ? settingsFor(piece, op) : []
    const note = doc.get(op.id) ?? before.get(op.id)
    if (note?.type !== 'note' || note.parent !== clip.id) return []
    const there = copyOf(note)
    if (!there) return []
    return [{ ...op, id: there.id, ...(op.op === 'set' && { props: later(op.props, by) }) }]
  }
}

/** The same of the clip's envelopes. `edited` has what was drawn on a new one since. */
export function envelopeInCopy(
  { clip, piece, by }: CopiedClip,
  doc: Doc,
  edited = doc,
): (op: DocOp) => DocOp[] {
  if (by !== 0 || !doc.has(piece.id)) return () => []
  const idIn = (one: DocNode, { target }: Props): string => envelopeId(one.id, textOf(target))
  const envelopes = doc.children(piece.id, 'envelope')
  const copies = new Map(envelopes.map(({ id, props }) => [idIn(clip, props), id]))
  return (op) => {
    if (op.op !== 'create') {
      const id = copies.get(op.id)
      return id === undefined ? [] : [{ ...op, id }]
    }
    const props = op.parent === clip.id && op.type === 'envelope' && edited.get(op.id)?.props
    const id = props && idIn(piece, props)
    return id && !doc.has(id) ? [{ ...op, id, parent: piece.id, props }] : []
  }
}
