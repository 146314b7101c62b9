// What a batch does to clips, notes and automation in time is one gesture of its person: they cut a clip in
// two, insert time, record a take.
import {
  type CreateOp,
  type Doc,
  type DocNode,
  type DocOp,
  type Props,
  SONG_ID,
  isFileRef,
} from '@vantoro/core'

/**
 * Where something lies in time, and what it plays there, is one thing: half of a trim would play the clip at
 * the wrong beat, and a loop set by two people could end before it starts.
 */
export const PLACE_KEYS: ReadonlySet<string> = new Set([
  'start',
  'length',
  'time',
  'startMarker',
  'endMarker',
  'loopStart',
  'loopEnd',
  'warps',
])

export const isNewClip = (op: DocOp): op is CreateOp => op.op === 'create' && op.type === 'clip'

/** Everything else that is moved has a place in an order. */
export const movesClip = (op: DocOp): boolean => op.op === 'move' && op.order == null

export const sets = (op: DocOp, key: string): boolean =>
  op.op === 'set' && Object.hasOwn(op.props, key)

const arranges = (op: DocOp): boolean =>
  isNewClip(op) ||
  movesClip(op) ||
  (op.op === 'set' && Object.keys(op.props).some((key) => PLACE_KEYS.has(key)))

/** Where the clips and lanes lie, and where they go: none for what is gone. */
export const tracksOf = (ops: readonly DocOp[], doc: Doc): Set<string> =>
  new Set(
    ops.flatMap((op) => [doc.get(op.id)?.parent ?? [], 'parent' in op ? op.parent : []].flat()),
  )

/** Without its beat, which a consolidated clip changes. */
export const noteText = ({ props: { pitch, duration, velocity } }: { props: Props }): string =>
  JSON.stringify([pitch, duration, velocity])

/** What a clip plays: its file, or its notes. */
export const contentsOf = ({ file }: Props, notes: readonly { props: Props }[]): string[] =>
  isFileRef(file) ? [file.sha256] : notes.map(noteText)

export const contentsIn = (doc: Doc, { id, props }: DocNode): string[] =>
  contentsOf(props, doc.children(id, 'note'))

/** Read before the batch is applied. */
export class Gesture {
  readonly ops: readonly DocOp[]
  readonly doc: Doc
  /** Whether what it deletes gives way to something, as when time is deleted or clips are consolidated. */
  readonly arranges: boolean
  /** The notes that it changes or deletes, as they were, and what the clips played that it deletes. */
  readonly former: ReadonlyMap<string, readonly string[]>
  /** It moves several clips, as inserted and deleted time does. */
  readonly movesTime: boolean
  /** What it moves. */
  readonly moved: readonly DocOp[]
  readonly copies: boolean
  private readonly deleted: ReadonlySet<string>
  private readonly cut: ReadonlySet<string>
  private readonly toSlots: readonly DocOp[]
  private rooms: Map<string, DocOp> | undefined

  constructor(ops: readonly DocOp[], doc: Doc) {
    this.ops = ops
    this.doc = doc
    this.arranges = ops.some(arranges)
    this.moved = ops.filter((op) => sets(op, 'start') && doc.get(op.id)?.type !== 'note')
    this.movesTime = this.moved.length > 1
    this.copies = ops.some(isNewClip)
    this.deleted = new Set(ops.flatMap(({ op, id }) => (op === 'delete' ? id : [])))
    this.cut = new Set([...this.deleted, ...ops.flatMap((op) => (sets(op, 'length') ? op.id : []))])
    this.toSlots = ops.filter((op) => sets(op, 'scene'))
    const former = new Map<string, readonly string[]>()
    for (const { op, id } of ops) {
      const node = doc.get(id)
      if (node?.type === 'note') former.set(id, [noteText(node)])
      else if (node?.type === 'clip' && op === 'delete') former.set(id, contentsIn(doc, node))
    }
    this.former = former
  }

  /** Whether the operation is a part of it. What is gone already may play on in another clip. */
  includes(op: DocOp): boolean {
    // Clips that aren't warped are longer or shorter in another tempo.
    if (op.id === SONG_ID && sets(op, 'tempo')) return this.arranges
    if (op.op === 'delete') return this.arranges || !this.doc.has(op.id)
    // A Session clip lies in a slot, and not in time. Dragged onto another, it replaces that for nothing if it is gone.
    if (isNewClip(op) && op.props.view === 'session') return false
    return op.op === 'splice' || arranges(op) || (sets(op, 'scene') && !this.doc.has(op.id))
  }

  /** Whether it deletes the node: what it sets there goes with that. */
  deletes(id: string): boolean {
    return this.deleted.has(id)
  }

  /** What drags another clip of the track into the slot of the one that the operation deletes. */
  replacementFor({ op, id }: DocOp): DocOp | undefined {
    const clip = op === 'delete' ? this.doc.get(id) : undefined
    return this.toSlots.find(
      (one) =>
        one.op === 'set' &&
        one.props.scene === clip?.props.scene &&
        this.doc.get(one.id)?.parent === clip?.parent,
    )
  }

  /** Whether other clips are cut or deleted for this one. */
  cutsFor(id: string): boolean {
    return this.cut.size > Number(this.cut.has(id))
  }

  /** The cut that makes room for a new clip, to which the operation belongs: also what copies the rest behind that. */
  roomFor({ id }: DocOp): DocOp | undefined {
    return (this.rooms ??= this.findRooms()).get(id)
  }

  private findRooms(): Map<string, DocOp> {
    const { doc, ops } = this
    const rooms = new Map<string, DocOp>()
    if (!this.copies) return rooms
    const inside = Map.groupBy(
      ops.filter((op) => op.op === 'create'),
      ({ parent }) => parent,
    )
    const made = Map.groupBy(ops.filter(isNewClip), ({ parent }) => parent)
    for (const cut of ops) {
      const clip = this.cut.has(cut.id) && doc.get(cut.id)
      if (!clip || clip.type !== 'clip') continue
      const onTrack = made.get(clip.parent!) ?? []
      const contents = contentsIn(doc, clip)
      const copies = onTrack.filter(({ id, props }) => {
        const others = new Set(contentsOf(props, inside.get(id) ?? []))
        return contents.every((one) => others.has(one))
      })
      if (copies.length === onTrack.length) continue
      rooms.set(cut.id, cut)
      for (const { id } of copies)
        for (const copy of [id, ...(inside.get(id) ?? []).map((one) => one.id)])
          rooms.set(copy, cut)
    }
    return rooms
  }

  /** Whether notes that others write there meanwhile are lost: the copy of a clip that is cut in two lacks them. */
  losesNotes(op: DocOp): boolean {
    if (op.op === 'delete') return this.copies || this.doc.has(op.id)
    return this.copies && sets(op, 'length')
  }

  /** Whether the clip may go on in a new one, which lacks what others change of it meanwhile. */
  replaces(op: DocOp): boolean {
    return op.op === 'delete' && this.copies
  }

  /** Whether the clip that is dragged over others is gone, so that nothing would be left of either. */
  cutsForNothing(op: DocOp): boolean {
    return op.op !== 'delete' && !this.doc.has(op.id) && this.cutsFor(op.id)
  }
}
