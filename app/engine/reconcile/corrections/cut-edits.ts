// Somebody edits a clip or its notes while somebody else cuts the clip in two, or consolidates its end with other clips,
// and hasn't seen that yet. The new clip has copies of what is edited, so the edit is repeated there: that may be where
// it is heard.
import { deriveId, envelopeId, isArrangementClip, textOf } from '@vantoro/core'
import type { Clock, Doc, DocChange, DocNode, DocOp, Props, SetOp, SyncChange } from '@vantoro/core'
import { cutClips, sameValue, zeroOf } from '../../context/index.ts'
import type { Cut, SyncContext } from '../../context/index.ts'
import { unconfirmedClips } from './crossed-time.ts'
import type { LiveSight } from './crossed-time.ts'

/** Nobody sees sooner that a clip was cut. Live also tells of drawn envelopes a moment after everything else. */
const UNSEEN_MS = 350
/** Until the session has the envelopes that Live copied into what was cut off. */
const DRAWN_MS = 400

const IDENTITY = ['pitch', 'start', 'duration'] as const

interface Copied extends Pick<Cut, 'clip' | 'piece'> {
  /** How many beats later the notes are in the new clip: 0 in what was cut off. */
  by: number
}

/** What holds for all of a clip, and not for its edges. */
const SETTINGS =
  /^(?:name|color|muted|looping|gain|pitch\w+|warping|warpMode|ws:.+|ram|velocityAmount|sig\w+|groove\w*|bank|subBank|program|scale\..+|info)$/

function settingsFor({ id }: DocNode, { props }: SetOp): DocOp[] {
  const settings = Object.entries(props).filter(([key]) => SETTINGS.test(key))
  return settings.length > 0 ? [{ op: 'set', id, props: Object.fromEntries(settings) }] : []
}

const later = (props: Props, by: number): Props =>
  'start' in props ? { ...props, start: Number(props.start) + by } : props

function copyOf(note: DocNode, { piece, by }: Copied, doc: Doc): DocNode | undefined {
  const props = later(note.props, by)
  return doc
    .children(piece.id, 'note')
    .find((one) => IDENTITY.every((key) => sameValue(one.props[key], props[key], key)))
}

/** A consolidated clip has the notes where they were heard. Any other that covers the end of a clip has its own. */
function consolidatedEnds(changes: readonly DocChange[], doc: Doc): Copied[] {
  const made = changes.flatMap((change) => (change.kind === 'create' ? change.node.id : []))
  const clips = made.flatMap((id) => doc.get(id) ?? []).filter(isArrangementClip)
  return changes.flatMap((change): Copied[] => {
    const clip = change.kind === 'set' && change.key === 'length' && doc.get(change.id)
    if (!clip) return []
    const end = Number(clip.props.start) + Number(clip.props.length)
    const piece = clips.find(
      ({ parent, props }) => parent === clip.parent && sameValue(props.start, end, 'start'),
    )
    if (!piece) return []
    const copied = { clip, piece, by: zeroOf(clip) - zeroOf(piece) }
    return doc.children(clip.id, 'note').some((note) => copyOf(note, copied, doc)) ? [copied] : []
  })
}

function copiedNotes(changes: readonly DocChange[], doc: Doc): Copied[] {
  const cuts = cutClips(changes, doc).map((cut) => ({ ...cut, by: 0 }))
  const pieces = new Set(cuts.map(({ piece }) => piece.id))
  return [...cuts, ...consolidatedEnds(changes, doc).filter(({ piece }) => !pieces.has(piece.id))]
}

function opsOf(changes: readonly DocChange[], doc: Doc): DocOp[] {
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

export class CutEdits {
  private readonly client: SyncContext['client']
  private readonly clock: Clock
  private readonly sight: LiveSight
  /** What this Live has yet to show, or has just shown. */
  private readonly unseen = new Set<Copied>()
  /** What others have just edited: the person may be cutting the clip without it. */
  private readonly edits = new Set<DocOp[]>()

  constructor({ client }: Pick<SyncContext, 'client'>, clock: Clock, sight: LiveSight) {
    this.client = client
    this.clock = clock
    this.sight = sight
  }

  onDocChange(event: SyncChange): void {
    const { client, clock, unseen, edits } = this
    if (event.origin === 'remote') {
      const { confirmedDoc } = client
      const theirs = opsOf(
        event.committed.filter((one) => this.isOfWhole(one)),
        confirmedDoc,
      )
      if (theirs.length > 0) {
        edits.add(theirs)
        clock.after(UNSEEN_MS, () => edits.delete(theirs))
        this.repeatInOwn(theirs)
      }
      const cuts = copiedNotes(event.committed, confirmedDoc)
      for (const cut of cuts) this.noteUnseen(cut)
      this.repeat(client.unconfirmedEdits(), cuts)
    } else if (event.origin === 'local' && event.kind === 'edit') {
      if (unseen.size > 0) this.repeat(opsOf(event.changes, client.doc), [...unseen])
      const makesClip = event.changes.some(
        (change) => change.kind === 'create' && isArrangementClip(change.node),
      )
      // The rest of the gesture follows.
      if (makesClip && edits.size > 0) clock.after(0, () => this.repeatInOwn([...edits].flat()))
    }
  }

  private noteUnseen(cut: Copied): void {
    const { clock, sight, unseen } = this
    unseen.add(cut)
    clock.after(UNSEEN_MS, () => {
      unseen.delete(cut)
      if (sight.isBehind(cut.clip.id)) this.noteUnseen(cut)
    })
  }

  /** Notes that somebody edits keep others from cutting their clip. */
  private isOfWhole(change: DocChange): boolean {
    const node = 'node' in change ? change.node : this.client.confirmedDoc.get(change.id)
    if (node?.type === 'clip') return change.kind === 'set' && SETTINGS.test(change.key)
    return node?.type === 'envelope'
  }

  private repeatInOwn(edits: readonly DocOp[]): void {
    this.repeat(edits, copiedNotes(unconfirmedClips(this.client), this.client.doc))
  }

  private repeat(edits: readonly DocOp[], copied: readonly Copied[]): void {
    if (edits.length === 0 || copied.length === 0) return
    const { clock, sight } = this
    const inPieces = (repeated: (one: Copied, op: DocOp) => DocOp[]): DocOp[] =>
      copied.flatMap((one) => edits.flatMap((op) => repeated(one, op)))
    const ops = inPieces((one, op) => this.editIn(one, op))
    if (ops.length > 0) sight.submitSoon(ops)
    clock.after(DRAWN_MS, () => {
      const drawn = inPieces((one, op) => this.envelopeIn(one, op))
      if (drawn.length > 0) sight.submitSoon(drawn)
    })
  }

  private editIn(copied: Copied, op: DocOp): DocOp[] {
    const { confirmedDoc } = this.client
    const { clip, piece, by } = copied
    if (op.op === 'create') {
      if (op.type !== 'note' || op.parent !== clip.id) return []
      const props = later(op.props, by)
      return [{ ...op, id: deriveId(op.id, piece.id), parent: piece.id, props }]
    }
    if (op.op === 'set' && op.id === clip.id) return by === 0 ? settingsFor(piece, op) : []
    const note = confirmedDoc.get(op.id)
    if (note?.type !== 'note' || note.parent !== clip.id) return []
    const there = copyOf(note, copied, confirmedDoc)
    if (!there) return []
    return [{ ...op, id: there.id, ...(op.op === 'set' && { props: later(op.props, by) }) }]
  }

  private envelopeIn({ clip, piece, by }: Copied, op: DocOp): DocOp[] {
    const { doc } = this.client
    if (by !== 0 || !doc.has(piece.id)) return []
    if (op.op !== 'create') {
      const there = doc
        .children(piece.id, 'envelope')
        .find(({ props }) => envelopeId(clip.id, textOf(props.target)) === op.id)
      return there ? [{ ...op, id: there.id }] : []
    }
    // It may have been drawn on since.
    const props = op.parent === clip.id && op.type === 'envelope' && doc.get(op.id)?.props
    const id = props && envelopeId(piece.id, textOf(props.target))
    return id && !doc.has(id) ? [{ ...op, id, parent: piece.id, props }] : []
  }
}
