// What a gesture brings that exists nowhere else. That is kept, whoever edits the clips around it.
import {
  type CreateOp,
  type DocNode,
  type DocOp,
  isArrangementClip,
  isFileRef,
} from '@vantoro/core'
import {
  type Gesture,
  contentsIn,
  contentsOf,
  isNewClip,
  noteText,
  sets,
  tracksOf,
} from './gesture.ts'

/** What a split, duplicated or inserted stretch of the song consists of. */
const STRETCH: ReadonlySet<string> = new Set(['clip', 'note', 'envelope', 'lane', 'locator'])

const shifts = (op: DocOp): boolean => sets(op, 'start') && !sets(op, 'length')

/** Whether it shifts or replaces clips, as no recording does: what it makes is a copy of what was there. */
function onlyCopies({ ops }: Gesture): boolean {
  // What others have just done to a note is done in its new copy, too.
  const made = new Set(ops.flatMap((op) => (op.op === 'create' ? op.id : [])))
  return ops.some((op) => !made.has(op.id) && (op.op === 'delete' || shifts(op)))
}

/** The notes that the person also wrote, but for those for which they have made their clip longer. */
export function notesBeside({ ops, doc, movesTime }: Gesture): ReadonlySet<DocOp> {
  const notes = ops.filter((op) => op.op === 'create' && op.type === 'note') as CreateOp[]
  const clips = new Set(ops.filter(isNewClip).map(({ id }) => id))
  const textOf = (note: CreateOp): string => JSON.stringify([noteText(note), note.props.start])
  const copies = new Set(notes.filter(({ parent }) => clips.has(parent)).map(textOf))
  const sized = new Set(ops.flatMap((op) => (sets(op, 'length') ? op.id : [])))
  // Where they cut the clip just after, the new one has copies of them.
  const isBeside = (note: CreateOp): boolean =>
    doc.has(note.parent) && (movesTime || !sized.has(note.parent) || copies.has(textOf(note)))
  return new Set(notes.filter(isBeside))
}

/**
 * Whether it writes notes that the session hasn't got yet. A copied clip's are there already, or were until just
 * now: `formerContents` gives those of a clip.
 */
export function bringsNewNotes(
  gesture: Gesture,
  formerContents: (clip: string) => Iterable<string>,
): boolean {
  const { ops, doc } = gesture
  const created = ops.filter((op) => op.op === 'create')
  const ids = new Set(created.map(({ id }) => id))
  const written = notesBeside(gesture)
  const isCopied = (op: CreateOp): boolean =>
    STRETCH.has(op.type) && (op.type !== 'note' || ids.has(op.parent) || written.has(op))
  if (!created.every(isCopied)) return true
  if (onlyCopies(gesture)) return false
  const inside = Map.groupBy(created, ({ parent }) => parent)
  // Somebody may have dragged them to another track.
  const named = ops.flatMap(({ id }) => doc.get(id) ?? []).filter(({ type }) => type === 'clip')
  return Map.groupBy(created.filter(isNewClip), ({ parent }) => parent)
    .entries()
    .some(([track, clips]) => {
      const there = [...doc.children(track, 'clip'), ...named]
      // Of a clip that somebody has just deleted too.
      const former = [...ops, ...there].flatMap(({ id }) => [...formerContents(id)])
      const own = created.filter((op) => written.has(op)).map(noteText)
      const known = new Set([...there.flatMap((clip) => contentsIn(doc, clip)), ...former, ...own])
      return clips.some(
        ({ id, props }) => !contentsOf(props, inside.get(id) ?? []).every((one) => known.has(one)),
      )
    })
}

/**
 * Whether it writes into the Arrangement what launched clips have played there: the session has those, but nobody plays
 * them like that again. A piece of an older clip may be a copy of a launched one, too.
 */
export function recordsLaunched(
  { ops, doc }: Gesture,
  formerContents: (clip: string) => Iterable<string>,
): boolean {
  if (ops.some((op) => doc.has(op.id) && shifts(op))) return false
  const created = ops.filter((op) => op.op === 'create')
  const inside = Map.groupBy(created, ({ parent }) => parent)
  const changed = ops.flatMap(({ id }) => doc.get(id) ?? []).filter(isArrangementClip)
  return created.filter(isNewClip).some(({ id, parent, props }) => {
    const isCopyOf = (clips: readonly DocNode[]): boolean => {
      const namesakes = clips.filter((clip) => clip.props.name === props.name)
      const former = namesakes.flatMap((clip) => [...formerContents(clip.id)])
      const known = new Set([...namesakes.flatMap((clip) => contentsIn(doc, clip)), ...former])
      return contentsOf(props, inside.get(id) ?? []).every((one) => known.has(one))
    }
    const launched = doc.children(parent, 'clip').filter((clip) => clip.props.view === 'session')
    return props.view === 'arrangement' && isCopyOf(launched) && !isCopyOf(changed)
  })
}

/** The takes that are being recorded, from their start to their end, and sound whose file has no name yet. */
export function newSounds(gesture: Gesture): Set<string> {
  const { ops, doc } = gesture
  const areCopies = onlyCopies(gesture)
  const filled = new Set(ops.map((op) => op.op === 'create' && op.parent))
  const isNew = (op: DocOp): boolean => {
    // A consolidated clip also begins without a file.
    if (isNewClip(op)) return !areCopies && !isFileRef(op.props.file) && !filled.has(op.id)
    // Whoever moves time takes others' takes along, or leaves them where they are.
    const props = op.op === 'set' && !shifts(op) ? doc.get(op.id)?.props : undefined
    return props?.kind === 'audio' && !isFileRef(props.file)
  }
  return new Set(ops.filter(isNew).map(({ id }) => id))
}

/**
 * The clips, with their notes, that somebody draws on other tracks while Live still reports an edit: nothing else is
 * done there, and they are neither pieces nor copies of other clips. A take that is dragged is also made anew on its
 * track, but that is one gesture, to which `tracks` belong too. `former` is what others have just changed or deleted,
 * and `isRenamed` says whether they have renamed a clip.
 */
export function clipsDrawnApart(
  { ops, doc }: Gesture,
  tracks: ReadonlySet<string>,
  former: ReadonlySet<string>,
  isRenamed: (clip: { id: string }) => boolean,
): ReadonlySet<DocOp> {
  const created = ops.filter((op) => op.op === 'create')
  const made = Map.groupBy(created, ({ parent }) => parent)
  const clips = created.filter(isNewClip)
  const deleted = ops.flatMap(({ op, id }) => (op === 'delete' && doc.get(id)) || [])
  const rest = ops.filter((op) => !isNewClip(op))
  const edited = tracks.union(tracksOf(rest, doc))
  const alone = clips.filter(({ parent, props }) => props.kind === 'midi' && !edited.has(parent))
  /** Where clips are moved or cut: what is deleted there gives way to them. */
  const arranged = tracksOf(
    rest.filter(({ op }) => op !== 'delete'),
    doc,
  )
  const isDrawn = (clip: CreateOp): boolean => {
    const isNamesake = (other: Pick<CreateOp, 'id' | 'props'>): boolean =>
      other.id !== clip.id && (other.props.name === clip.props.name || isRenamed(other))
    const there = [
      ...ops.flatMap(({ id }) => doc.get(id) ?? []),
      ...doc.children(clip.parent, 'clip'),
    ]
    const replaced = deleted.filter(
      (node) =>
        isNamesake(node) ||
        (!arranged.has(node.parent!) && !clips.some(({ props }) => props.name === node.props.name)),
    )
    const others = [
      // Clips that are consolidated in it, or are gone already.
      replaced.flatMap((node) => contentsIn(doc, node)),
      ...there.filter(isNamesake).map((node) => contentsIn(doc, node)),
      ...clips.filter(isNamesake).map(({ id, props }) => contentsOf(props, made.get(id) ?? [])),
    ]
    const notes = contentsOf(clip.props, made.get(clip.id) ?? [])
    return !others.some((contents) =>
      notes.every((note) => former.has(note) || contents.includes(note)),
    )
  }
  return new Set(alone.filter(isDrawn).flatMap((clip) => [clip, ...(made.get(clip.id) ?? [])]))
}
