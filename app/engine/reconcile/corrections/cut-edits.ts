// Somebody edits a clip or its notes while somebody else cuts the clip in two, or consolidates its end with other clips,
// and hasn't seen that yet. The new clip has copies of what is edited, so the edit is repeated there: that may be where
// it is heard.
import { deriveId, isArrangementClip } from '@vantoro/core'
import type { Doc, DocChange, DocNode, DocOp, Props, SetOp, SyncChange } from '@vantoro/core'
import { cutClips, sameValue, zeroOf } from '../../context/index.ts'
import type { Cut, SyncContext } from '../../context/index.ts'
import { unconfirmedClips } from './crossed-time.ts'
import type { LiveSight } from './crossed-time.ts'

const IDENTITY = ['pitch', 'start', 'duration'] as const

interface Copied extends Pick<Cut, 'clip' | 'piece'> {
  /** How many beats later the notes are in the new clip: 0 in what was cut off. */
  by: number
}

/** What holds for all of a clip. */
const SETTINGS: ReadonlySet<string> = new Set([
  'name',
  'color',
  'muted',
  'gain',
  'pitchCoarse',
  'pitchFine',
  'warpMode',
])

function settingsFor({ id }: DocNode, { props }: SetOp): DocOp[] {
  const settings = Object.entries(props).filter(([key]) => SETTINGS.has(key))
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

const opOf = (change: DocChange): DocOp | [] => {
  if (change.kind === 'create') return { op: 'create', ...change.node } as DocOp
  if (change.kind === 'delete') return { op: 'delete', id: change.node.id }
  if (change.kind !== 'set' || change.value === undefined) return []
  return { op: 'set', id: change.id, props: { [change.key]: change.value } }
}

export class CutEdits {
  private readonly client: SyncContext['client']
  private readonly sight: LiveSight
  /** What this Live has yet to show. */
  private unseen: Copied[] = []

  constructor({ client }: Pick<SyncContext, 'client'>, sight: LiveSight) {
    this.client = client
    this.sight = sight
  }

  onDocChange(event: SyncChange): void {
    const { client, sight } = this
    if (event.origin === 'remote') {
      // Notes that somebody edits keep others from cutting their clip.
      const settings = event.committed.filter((one) => one.kind === 'set' && SETTINGS.has(one.key))
      if (settings.length > 0)
        this.repeat(settings.flatMap(opOf), copiedNotes(unconfirmedClips(client), client.doc))
      const cuts = copiedNotes(event.committed, client.confirmedDoc)
      if (cuts.length === 0) return
      this.unseen = [...this.unseen.filter(({ clip }) => sight.isBehind(clip.id)), ...cuts]
      this.repeat(client.unconfirmedEdits(), cuts)
    } else if (event.origin === 'local' && event.kind === 'edit' && this.unseen.length > 0) {
      this.unseen = this.unseen.filter(({ clip }) => sight.isBehind(clip.id))
      this.repeat(event.changes.flatMap(opOf), this.unseen)
    }
  }

  private repeat(edits: readonly DocOp[], copied: readonly Copied[]): void {
    const { confirmedDoc } = this.client
    const ops = copied.flatMap((one) =>
      edits.flatMap((op): DocOp[] => {
        const { clip, piece, by } = one
        if (op.op === 'create') {
          if (op.type !== 'note' || op.parent !== clip.id) return []
          const props = later(op.props, by)
          return [{ ...op, id: deriveId(op.id, piece.id), parent: piece.id, props }]
        }
        if (op.op === 'set' && op.id === clip.id) return by === 0 ? settingsFor(piece, op) : []
        const note = confirmedDoc.get(op.id)
        if (note?.type !== 'note' || note.parent !== clip.id) return []
        const there = copyOf(note, one, confirmedDoc)
        if (!there) return []
        return [{ ...op, id: there.id, ...(op.op === 'set' && { props: later(op.props, by) }) }]
      }),
    )
    if (ops.length > 0) this.sight.submitSoon(ops)
  }
}
