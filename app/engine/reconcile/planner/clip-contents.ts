// The notes and envelopes of one plan. They are gathered during the walk and sent last, when their clips
// and the devices that they move are there.
import { isNativeEnvelope } from '@vantoro/core'
import type { Doc, DocNode, Point, Props } from '@vantoro/core'
import { samePoints, textProp } from '../../context/index.ts'
import { isUnmappedTarget, paramTarget } from '../../live/index.ts'
import type { EnvelopeCommand, LiveNode, NoteChange, NotesCommand } from '../../live/index.ts'
import { paramNameAt, paramsNotHere } from './param-checks.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

/** Live's interface doesn't reach the envelope: the script's own module writes it. */
export const isLeftToModule = (doc: Doc, envelope: DocNode): boolean =>
  isNativeEnvelope(doc.get(envelope.parent!)?.props.view, textProp(envelope, 'target') ?? '')

const pointsIn = ({ points }: Props): Point[] => (Array.isArray(points) ? (points as Point[]) : [])

/** The Live ids of the notes that a command adds, changes or removes. */
export const noteIdsOf = ({ add = [], modify = [], remove = [] }: NotesCommand): string[] => [
  ...add.map(({ id }) => id),
  ...modify.map(({ id }) => id),
  ...remove,
]

export class ClipContents {
  private readonly p: Planning
  /** By the clip's Live id. */
  private readonly notes = new Map<string, NotesCommand>()
  /** By the envelope's document id. */
  private readonly envelopes = new Map<string, PlannedCommand<EnvelopeCommand>>()

  constructor(p: Planning) {
    this.p = p
  }

  addNote(dn: DocNode): void {
    const { p } = this
    const { losers, cuts } = p.noteLimits(dn.parent!)
    if (losers.has(dn.id)) return
    // No key or value of a note holds an id.
    const props = { ...dn.props }
    const duration = cuts.get(dn.id)
    if (duration !== undefined) props.duration = duration
    const command = this.notesOf(p.ids.toLive(dn.parent!))
    ;(command.add ??= []).push({ id: p.ids.toLive(dn.id), props })
  }

  changeNote(ln: LiveNode, props: NoteChange['props']): void {
    ;(this.notesOf(ln.parent!).modify ??= []).push({ id: ln.id, props })
  }

  removeNote(ln: LiveNode): void {
    ;(this.notesOf(ln.parent!).remove ??= []).push(ln.id)
  }

  diffEnvelope(dn: DocNode, ln: LiveNode): void {
    const points = pointsIn(dn.props)
    if (samePoints(points, pointsIn(ln.props))) return
    this.writeLiveEnvelope(dn.id, ln, points)
  }

  writeLiveEnvelope(docId: string, ln: LiveNode, points: Point[] | null): void {
    this.write(docId, ln.parent!, textProp(ln, 'target') ?? '', points)
  }

  writeEnvelope(dn: DocNode): void {
    const { p } = this
    const wanted = textProp(dn, 'target') ?? ''
    const target = p.ids.target(wanted, 'toLive')
    if (!isUnmappedTarget(target)) {
      return this.write(dn.id, p.ids.toLive(dn.parent!), target, pointsIn(dn.props))
    }
    const param = paramTarget(wanted)
    const device = param && p.doc.get(param.device)
    const name = device && paramNameAt(device.props, param.index)
    if (name) paramsNotHere(p, device, [name])
  }

  /** Writes the clip's envelopes whether they differ or not. */
  rewriteEnvelopes(clipId: string, which: 'all' | 'in Live'): void {
    const { p } = this
    for (const dn of p.doc.children(clipId, 'envelope')) {
      if (this.envelopes.has(dn.id) || isLeftToModule(p.doc, dn)) continue
      if (which === 'all' || p.liveOf(dn)) this.writeEnvelope(dn)
    }
  }

  emit(): void {
    const { p } = this
    for (const [clip, command] of this.notes) {
      const docId = p.ids.toDoc(clip)
      if (!this.isDeleted(clip)) p.emit(planned(docId, command))
      // The clip may be leaving a track that goes: its notes follow once it has arrived.
      else if (p.doc.has(docId)) for (const id of noteIdsOf(command)) p.defer(p.ids.toDoc(id))
    }
    for (const command of this.envelopes.values()) {
      const { clip, points } = command.cmd
      const docId = p.ids.toDoc(clip)
      if (!p.willExist(docId)) p.defer(command.docId)
      else if (points !== null || p.doc.has(docId) || !this.isDeleted(clip)) p.emit(command)
    }
  }

  private isDeleted(clip: string): boolean {
    const ln = this.p.shadow.get(clip)
    return ln !== undefined && (this.p.deleting.has(clip) || this.p.underDeleted(ln))
  }

  private write(docId: string, clip: string, target: string, points: Point[] | null): void {
    this.envelopes.set(docId, planned(docId, { c: 'envelope', clip, target, points }))
  }

  private notesOf(clip: string): NotesCommand {
    let command = this.notes.get(clip)
    if (!command) this.notes.set(clip, (command = { c: 'notes', clip }))
    return command
  }
}
