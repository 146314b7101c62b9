// Live keeps one note per pitch and start, and ends a note where the next of its pitch begins. Each peer
// brings the notes that its own person made in line with that.
import type { Doc, DocChange, DocNode, Json } from '@vantoro/core'
import { SAME_BEAT, isViewer, noteLimits } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { CommandOf, LiveNode } from '../../live/index.ts'
import type { DirtySet } from '../dirty-set.ts'
import type { Answer } from '../run/answer-reading.ts'
import { CorrectionLimit } from './correction-limit.ts'

const ALL_PITCHES = 'all'

const isShorter = (duration: Json | undefined, { props }: DocNode): duration is number =>
  typeof duration === 'number' && duration < Number(props.duration) - SAME_BEAT

type Context = Pick<SyncContext, 'client' | 'ids' | 'notesMadeHere' | 'submit'>

export class NoteCorrections {
  private readonly ctx: Context
  private readonly dirty: DirtySet
  private readonly limit = new CorrectionLimit()
  /** By clip. */
  private readonly changedPitches = new Map<string, Set<Json | undefined>>()

  constructor(ctx: Context, dirty: DirtySet) {
    this.ctx = ctx
    this.dirty = dirty
  }

  private get doc(): Doc {
    return this.ctx.client.doc
  }

  /** `deletedNotes`: those that the mirror had before the answer. */
  followLiveNotes({ batch, state }: Answer, deletedNotes: readonly LiveNode[]): void {
    const { ids } = this.ctx
    const commands = batch.flatMap(({ cmd }) => (cmd.c === 'notes' ? cmd : []))
    if (commands.length === 0 || isViewer(this.ctx)) return
    const clips = new Set<string | null>(commands.map(({ clip }) => clip))
    const deletes = new Set(state.deletes)
    const lost = [
      ...deletedNotes.filter(({ parent }) => clips.has(parent)),
      ...commands.flatMap(({ clip, add = [] }) =>
        add.filter(({ id }) => deletes.has(id)).map(({ id }) => ({ id, parent: clip })),
      ),
    ]
    for (const clip of new Set(lost.map(({ parent }) => parent!))) this.dropDoubles(ids.toDoc(clip))
    const sentShorter = new Set(commands.flatMap((command) => this.takeSentDurations(command)))
    for (const id of lost.map((note) => ids.toDoc(note.id))) {
      if (this.doc.has(id) && this.limit.spend(id, 'again')) this.dirty.mark(id)
    }
    for (const { id, parent, props } of state.upserts) {
      const note = clips.has(parent) && !sentShorter.has(id) ? this.ownNote(id) : undefined
      if (note && isShorter(props.duration, note)) this.takeDuration(note.id, props.duration)
    }
  }

  /** A change of one note may cut or free the others of its pitch. */
  noteNeighbours(changes: readonly DocChange[]): void {
    const { doc, changedPitches: pitches } = this
    const scheduled = pitches.size > 0
    for (const change of changes) {
      const key = change.kind === 'set' ? change.key : undefined
      const moves = key === 'start' || key === 'duration' || key === 'pitch'
      const note = 'node' in change ? change.node : moves ? doc.get(change.id) : undefined
      if (note?.type !== 'note') continue
      const named = pitches.get(note.parent!) ?? new Set()
      pitches.set(note.parent!, named.add(key === 'pitch' ? ALL_PITCHES : note.props.pitch))
    }
    // Live's notes are submitted one by one: a clip is searched once for all of them.
    if (!scheduled && pitches.size > 0) queueMicrotask(() => this.markChangedPitches())
  }

  private markChangedPitches(): void {
    const { doc, dirty, changedPitches: pitches } = this
    const dirtyBefore = dirty.size
    for (const [clip, named] of pitches) {
      const isNamed = ({ props }: DocNode): boolean =>
        named.has(ALL_PITCHES) || named.has(props.pitch)
      dirty.markEach(doc.children(clip, 'note').filter(isNamed))
    }
    pitches.clear()
    if (dirty.size > dirtyBefore) dirty.soon()
  }

  private dropDoubles(clipId: string): void {
    // Notes come sorted by id, so the first of each group is the one that stays.
    const place = ({ props }: DocNode): string => JSON.stringify([props.pitch, props.start])
    const groups = Map.groupBy(this.doc.children(clipId, 'note'), place)
    for (const [stays, ...doubles] of groups.values()) {
      if (doubles.length > 0) this.dirty.mark(stays!.id)
      for (const note of doubles.filter(({ id }) => this.ctx.notesMadeHere.has(id))) {
        this.ctx.submit({ op: 'delete', id: note.id }, 'sync')
        this.dirty.mark(note.id, note)
      }
    }
  }

  /** Returns the Live ids of the own notes that were sent shorter than the document has them. */
  private takeSentDurations({ add = [], modify = [] }: CommandOf<'notes'>): string[] {
    let cuts: Map<string, number> | undefined
    return [...modify, ...add].flatMap(({ id, props: { duration } }) => {
      const note = this.ownNote(id)
      if (!note || !isShorter(duration, note)) return []
      cuts ??= noteLimits(this.doc.children(note.parent!, 'note')).cuts
      // Without the cut, someone has made the note longer since it was sent: that edit stands.
      if (cuts.get(note.id) === duration) this.takeDuration(note.id, duration)
      return id
    })
  }

  private takeDuration(id: string, duration: number): void {
    if (!this.limit.spend(id, 'duration')) return
    this.ctx.submit({ op: 'set', id, props: { duration } }, 'sync')
  }

  private ownNote(liveId: string): DocNode | undefined {
    const id = this.ctx.ids.toDoc(liveId)
    return this.ctx.notesMadeHere.has(id) ? this.doc.get(id) : undefined
  }
}
