// Somebody edits a clip or its notes while somebody else cuts or consolidates it, and hasn't seen that yet: the edit is
// repeated in the new clip.
import {
  copiedClips,
  editInCopy,
  editsOf,
  envelopeInCopy,
  isArrangementClip,
  isClipSetting,
  withoutCopies,
} from '@vantoro/core'
import type {
  Clock,
  CopiedClip,
  CreateOp,
  Doc,
  DocChange,
  DocNode,
  DocOp,
  SyncChange,
} from '@vantoro/core'
import { docBefore, sameValue } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { unconfirmedClips, unconfirmedDeletes } from './unconfirmed-clips.ts'
import type { LiveSight } from './live-sight.ts'

/** Nobody sees sooner that a clip was cut. Live also tells of drawn envelopes a moment after everything else. */
const UNSEEN_MS = 350
/** Until the session has the envelopes that Live copied into what was cut off. */
const DRAWN_MS = 400
const LOOK_MS = 50

const trimsEnd = (op: DocOp): boolean =>
  op.op === 'set' && 'length' in op.props && !('start' in op.props)

const hasNote = (doc: Doc, { parent, props }: CreateOp): boolean =>
  doc
    .children(parent, 'note')
    .some((one) => ['pitch', 'start'].every((key) => sameValue(one.props[key], props[key], key)))

export class CutEdits {
  private readonly client: SyncContext['client']
  private readonly submit: SyncContext['submit']
  private readonly clock: Clock
  private readonly sight: LiveSight
  /** What this Live has yet to show, or has just shown. */
  private readonly unseen = new Set<CopiedClip>()
  /** What others have just edited: the person may be cutting the clip without it. */
  private readonly edits = new Set<DocOp[]>()
  private submitting: string | null = null

  constructor(
    { client, submit }: Pick<SyncContext, 'client' | 'submit'>,
    clock: Clock,
    sight: LiveSight,
  ) {
    this.client = client
    this.submit = submit
    this.clock = clock
    this.sight = sight
  }

  onDocChange(event: SyncChange): void {
    const { client, clock, unseen, edits } = this
    if (event.origin === 'remote') {
      const { confirmedDoc } = client
      const theirs = editsOf(
        event.committed.filter((one) => this.isOfWhole(one)),
        confirmedDoc,
      )
      if (theirs.length > 0) {
        edits.add(theirs)
        clock.after(UNSEEN_MS, () => edits.delete(theirs))
        this.repeatInOwn(theirs)
      }
      this.copyNotes(event.committed)
      const cuts = copiedClips(event.committed, confirmedDoc)
      for (const cut of cuts) this.noteUnseen(cut)
      this.deleteWhole(cuts.filter(({ by }) => by === 0))
      this.repeat(client.unconfirmedEdits(), cuts)
    } else if (event.origin === 'local' && event.kind === 'edit') {
      if (unseen.size > 0) this.repeat(editsOf(event.changes, client.doc), [...unseen])
      const makesClip = event.changes.some(
        (change) => change.kind === 'create' && isArrangementClip(change.node),
      )
      // The rest of the gesture follows.
      if (makesClip && edits.size > 0) clock.after(0, () => this.repeatInOwn([...edits].flat()))
    }
  }

  /** The clip that the person has made or deleted, for which the app cuts or deletes others at this instant. */
  get cutsFor(): string | null {
    return this.submitting
  }

  submitFor(clip: string, ops: readonly DocOp[], kind: 'decision' | 'edit' = 'decision'): void {
    this.submitting = clip
    for (const op of ops) this.submit(op, kind)
    this.submitting = null
  }

  /** What others have just cut off the clip. */
  piecesOf(clip: string): string[] {
    return [...this.unseen].flatMap((cut) => (cut.clip.id === clip ? cut.piece.id : []))
  }

  /** What others have just cut off any clip. */
  cuts(): CopiedClip[] {
    return [...this.unseen]
  }

  /** Whether others have just cut the clip in two, or off another one. */
  isCut(id: string): boolean {
    return this.unseen
      .values()
      .some(({ clip, piece, by }) => by === 0 && [clip.id, piece.id].includes(id))
  }

  /** Whoever deletes a clip that others have just cut means both parts, and who trims it to that beat means the end. */
  private deleteWhole(cuts: readonly CopiedClip[]): void {
    const { client, clock } = this
    const edits = client.unconfirmedEdits()
    const isDeleted = ({ clip }: CopiedClip): boolean =>
      edits.some(({ op, id }) => op === 'delete' && id === clip.id)
    const isTrimmed = ({ clip: { id, props } }: Pick<CopiedClip, 'clip'>): boolean =>
      edits.some((op) => op.op === 'set' && op.id === id && op.props.length === props.length)
    const meant = cuts.filter((cut) => isDeleted(cut) || isTrimmed(cut))
    // Or they put another clip there, such as a consolidated one, which the session may refuse.
    if (meant.length === 0 || !edits.every((op) => op.op === 'delete' || trimsEnd(op))) return
    const pieces = withoutCopies(meant, client.confirmedDoc)
    clock.after(DRAWN_MS, () => {
      const { confirmedDoc } = client
      for (const { clip, piece } of pieces) {
        // The session may have refused that it is deleted.
        const stays = confirmedDoc.has(clip.id) && !isTrimmed({ clip })
        if (!stays && confirmedDoc.has(piece.id))
          this.submitFor(clip.id, [{ op: 'delete', id: piece.id }])
      }
    })
  }

  private noteUnseen(cut: CopiedClip): void {
    const { clock, sight, unseen } = this
    unseen.add(cut)
    clock.after(UNSEEN_MS, () => {
      unseen.delete(cut)
      if (sight.isBehind(cut.clip.id) || sight.isStretched(cut.clip.id)) this.noteUnseen(cut)
    })
  }

  private nodeOf(change: DocChange): DocNode | undefined {
    return 'node' in change ? change.node : this.client.confirmedDoc.get(change.id)
  }

  /** Notes that somebody edits keep others from cutting their clip. */
  private isOfWhole(change: DocChange): boolean {
    const node = this.nodeOf(change)
    if (node?.type === 'clip') return change.kind === 'set' && isClipSetting(change.key)
    return node?.type === 'envelope'
  }

  /** The session takes a cut without others' notes only if the person has written some in the new clip at once. */
  private copyNotes(committed: readonly DocChange[]): void {
    const { client } = this
    const edits = editsOf(
      committed.filter((one) => this.nodeOf(one)?.type === 'note'),
      client.confirmedDoc,
    )
    const makesClip = client
      .unconfirmedEdits()
      .some((op) => op.op === 'create' && op.type === 'clip')
    if (edits.length === 0 || !makesClip) return
    // The new clip has the notes as they were.
    const before = docBefore(committed, client.doc)
    // A clip that they drew over the end has only their own.
    const pieces = this.ownCopies(before).filter(({ by }) => by === 0)
    this.submitOnceTaken(pieces.flatMap((one) => edits.flatMap(editInCopy(one, before))))
  }

  private submitOnceTaken(edits: readonly DocOp[]): void {
    const { doc, confirmedDoc } = this.client
    const editedNode = (op: DocOp): string => (op.op === 'create' ? op.parent : op.id)
    const lacking = edits.filter(
      (op) => doc.has(editedNode(op)) && !(op.op === 'create' && hasNote(doc, op)),
    )
    if (lacking.length === 0) return
    if (lacking.every((op) => confirmedDoc.has(editedNode(op)))) this.sight.submitSoon(lacking)
    else this.clock.after(LOOK_MS, () => this.submitOnceTaken(lacking))
  }

  private repeatInOwn(edits: readonly DocOp[]): void {
    this.repeat(edits, this.ownCopies())
  }

  /** What the person has cut or consolidated, and the session is yet to answer. */
  private ownCopies(doc = this.client.doc): CopiedClip[] {
    const { client } = this
    // Of equal loops, the one that is gone may have left the piece.
    const changes = [...unconfirmedClips(client), ...unconfirmedDeletes(client)]
    return copiedClips(changes, doc)
  }

  private repeat(edits: readonly DocOp[], copied: readonly CopiedClip[]): void {
    if (edits.length === 0 || copied.length === 0) return
    const { client, clock, sight } = this
    const inPieces = (editIn: (one: CopiedClip) => (op: DocOp) => DocOp[]): DocOp[] =>
      copied.flatMap((one) => edits.flatMap(editIn(one)))
    const ops = inPieces((one) => editInCopy(one, client.confirmedDoc))
    if (ops.length > 0) sight.submitSoon(ops)
    clock.after(DRAWN_MS, () => {
      const drawn = inPieces((one) => envelopeInCopy(one, client.doc))
      if (drawn.length > 0) sight.submitSoon(drawn)
    })
  }
}
