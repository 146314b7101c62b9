// Notices when Live saves the Set, and stores a point that is exactly that save: whatever a return from the
// file finds different is its person's work. The latest point won't do. It is of up to two seconds before or
// after the save, and that difference would be merged as new work. As Live may change again at once, the
// file is looked at before every change of Live's mirror.
import { stat } from 'node:fs/promises'
import { SONG_ID, createOpsOf, valuesEqual } from '@vantoro/core'
import type { Cancel, Doc, DocNode, DocOp, Props } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { docIdOfLive, sameStamp } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { agreedMerged, agreedSince, replacedSince, withFiles, wordsIn } from '../../return/index.ts'
import { takenPoint } from './resume-point.ts'
import type { SetFileStamp, TakenPoint } from './resume-point.ts'
import type { SessionStore } from './session-store.ts'

const LOST_WATCH_MS = 30_000
const LOST_LOOK_MS = 500
/** Disks keep the time of a write only so exactly. */
const TIME_SLACK_MS = 2000
/** By then a lane that was drawn just before a save has been shared, and a sound that was picked. */
const LANES_MS = 3000
const SOUNDS_MS = 20_000
/** How much the stored point of a save knows. */
const [WRITTEN, SHARED] = [1, 2]

/** The part of a point that is the session's. It may be newer than the save; Live's part may not. */
export type SessionNow = Pick<TakenPoint, 'seq' | 'batchDates' | 'doc' | 'pending' | 'previews'>

interface Sources {
  instance(): string | undefined
  setPath(): string | undefined
  point(): TakenPoint
  /** The id of the point that the file names. */
  noted(file: SetFileStamp): string | undefined
  session(): SessionNow
  doc(): Doc
  pending(): DocOp[]
  agreed(): TakenPoint['agreed']
  /** As it was up to two seconds ago. */
  formerAgreed(): TakenPoint['agreed']
  previews(): TakenPoint['previews']
  outdated?(): TakenPoint['outdated']
  lanes(): TakenPoint['lanes']
}

export const sameFile = (a: SetFileStamp, b: SetFileStamp | undefined): boolean =>
  a.path === b?.path && sameStamp(a, b)

export async function stampOf(path: string | undefined): Promise<SetFileStamp | undefined> {
  const stats = path && (await stat(path).catch(() => undefined))
  return stats ? { path, mtimeMs: stats.mtimeMs, size: stats.size } : undefined
}

interface Seen {
  at: number
  file: SetFileStamp | undefined
  /** The versions that Live played then: a save since may have them, also where they are decided by now. */
  previews: TakenPoint['previews']
}

interface Saved {
  point: TakenPoint
  /** What the person had done by then that the session didn't know. */
  pending: readonly DocOp[]
  /** What Live had then that may have files, by document id. */
  objects: ReadonlyMap<string, LiveNode>
  at: number
  /** What the session had then, and Live was yet to tell of: the file may have it, as it was. */
  late: readonly DocNode[]
  /** 0, `WRITTEN` or `SHARED`. */
  known: number
  /** What was replaced since, by slot key, and what of its point's `unshared` is left; while Live tells. */
  replaced?: ReadonlyMap<string, string>
  unshared?: string[]
}

type Context = Pick<SyncContext, 'clock' | 'shadow' | 'ids' | 'status' | 'log'>

export class SetSaves {
  private readonly ctx: Context
  private readonly store: SessionStore
  private readonly sources: Sources

  private isStarted = false
  /** The Set's file as it was last seen. */
  private seen: Seen | undefined
  private looking: Promise<void> | undefined
  /** The last save, while more may become known of how the session stood to it. */
  private saved: Saved | undefined
  private stopListening: Cancel | undefined
  private lostWatch: Cancel | undefined

  constructor(ctx: Context, store: SessionStore, sources: Sources) {
    this.ctx = ctx
    this.store = store
    this.sources = sources
  }

  /** After every pairing: which of Live's changes an earlier save has isn't known. */
  start(): void {
    this.isStarted = true
    this.seen = undefined
    this.stopListening?.()
    this.stopListening = this.ctx.shadow.beforeChange(() => {
      // A failed write is repeated with the next point.
      this.look().catch(() => {})
    })
  }

  stop(): void {
    this.isStarted = false
    this.noteReplaced()
    this.stopListening?.()
    this.endLostWatch()
  }

  /** A save since the last look is of the Set as the mirror has it now. */
  look(): Promise<void> {
    return (this.looking ??= this.lookOnce().finally(() => (this.looking = undefined)))
  }

  /**
   * Stores the last save, again when the relay has what was done just before it, and once more when the sounds of
   * that moment are shared too. What the file has of those would else count as new at a return, and be done again
   * if somebody had taken it back since. The session is kept as it was soon after the save, not later.
   */
  async write({ closing = false } = {}): Promise<void> {
    const { saved, sources } = this
    if (!saved) return
    this.noteAgreed()
    const age = this.ctx.clock.monotonic() - saved.at
    if (saved.known < SHARED) {
      const session = sources.session()
      const isShared = session.pending.length === 0 && age > LANES_MS
      if (!isShared && saved.known === WRITTEN && !closing) return
      // The file plays the versions that were open at the save, also of what is decided by now.
      const previews = { ...saved.point.previews, ...versionsOf(saved.pending, session.previews) }
      const doc = sources.doc()
      const { gone, changed } = Object.groupBy(
        saved.late.filter((node) => doc.get(node.id) !== node),
        ({ id }) => (doc.has(id) ? 'changed' : 'gone'),
      )
      if (gone) session.doc = withThese(doc, gone).snapshotInPieces()
      Object.assign(saved.point, session, { previews })
      const outdated = Object.fromEntries((changed ?? []).map(({ id, props }) => [id, props]))
      if (changed) saved.point.outdated = { ...saved.point.outdated, ...outdated }
      saved.known = isShared ? SHARED : WRITTEN
    } else if (age < SOUNDS_MS && !closing) return
    else this.saved = undefined
    this.noteReplaced(saved)
    const { point, replaced, unshared } = saved
    const agreed = replaced && agreedMerged(point.agreed, replaced, { isReplaced: true })
    await this.store
      .saveSaved({ ...point, ...(agreed && { agreed }), ...(unshared && { unshared }) })
      .catch((error: unknown) => {
        this.saved ??= saved
        saved.known = 0
        throw error
      })
  }

  /** At each look, and before contents give way to others: what was agreed of them isn't known afterwards. */
  noteAgreed(agreed = this.sources.agreed()): void {
    const { saved } = this
    if (saved) saved.point.agreed = agreedSince(saved.point.agreed, agreed, saved.objects)
  }

  /** What the person or others have replaced or deleted since the save is no work that a return could bring. */
  private noteReplaced(saved = this.saved): void {
    const { shadow, ids, status } = this.ctx
    // Another Live lacks things that nobody has deleted.
    if (!saved || !status.ready || saved.point.instance !== this.sources.instance()) return
    const live = (docId: string): LiveNode | undefined => shadow.get(ids.toLive(docId))
    saved.replaced = replacedSince(saved.objects, this.sources.agreed(), live)
    const { unshared } = saved.point
    if (!unshared) return
    // An envelope has another id in Live, in no pair.
    const present = new Set(shadow.exceptNotes().map((node) => docIdOfLive(ids, node)))
    saved.unshared = unshared.filter((id) => present.has(id) || live(id))
  }

  /** The file is exactly what `live` says, whoever saved it. Without `prev`, it names what it was known to name. */
  take(file: SetFileStamp, live: Partial<TakenPoint>): void {
    const { prev: _, ...now } = this.sources.point()
    const point: TakenPoint = { ...now, ...live, file }
    this.hold(point)
    const write = async (): Promise<void> => {
      const stored = point.prev ? null : await this.store.loadSaved()
      if (stored?.prev && stored.file && sameFile(stored.file, file)) point.prev = stored.prev
      await this.write()
    }
    // A failed write is repeated with the next point.
    write().catch(() => {})
  }

  /** The lanes of a file that was taken are read a moment later, and what was merged from it is agreed once it is sent. */
  toldLate(file: SetFileStamp, late: Pick<TakenPoint, 'lanes' | 'agreed'>): void {
    const { saved } = this
    if (!saved || !sameFile(file, saved.point.file)) return
    Object.assign(saved.point, late)
    saved.known = 0
    this.write().catch(() => {})
  }

  /**
   * All that the file holds is in the session now. Gives the point of it. Where none is stored, `point` says just
   * that.
   */
  async noteMerged(file: SetFileStamp, point: TakenPoint): Promise<TakenPoint | undefined> {
    const isStill = async (): Promise<boolean> => sameFile(file, await stampOf(file.path))
    await this.store.keepMergedFile(file.path, isStill).catch(() => {})
    if (this.saved) return undefined
    const stored = await this.store.loadSaved()
    if (!stored?.file || !sameFile(stored.file, file)) {
      await this.store.saveSaved(point)
      return undefined
    }
    const isPending = stored.pending.length > 0
    if (stored.consumed && !isPending) return takenPoint(stored)
    const docIds = new Map(stored.ids)
    const objects = withFiles(stored.live.nodes, { toDoc: (id) => docIds.get(id) ?? id })
    const session = isPending ? this.sources.session() : undefined
    const merged = {
      ...takenPoint(stored),
      ...session,
      // What waits for the relay now was done since, and isn't in the file. Nor are later versions of open conflicts.
      pending: [],
      previews: { ...session?.previews, ...stored.previews },
      agreed: agreedMerged(stored.agreed, wordsIn(objects)),
      ...(point.consumed && { consumed: point.consumed }),
    }
    await this.store.saveSaved(merged)
    return merged
  }

  /** Live may have saved the Set as it quit; `point` is how it was then. */
  liveLost(point: TakenPoint): void {
    this.noteReplaced()
    if (!this.sources.setPath() || this.lostWatch) return
    const { clock } = this.ctx
    const lostAt = clock.now()
    const tick = (): void => {
      if (clock.now() - lostAt > LOST_WATCH_MS) return this.endLostWatch()
      this.lostWatch = clock.after(LOST_LOOK_MS, tick, true)
      this.lookAfterLoss(point, lostAt).catch(() => {})
    }
    tick()
  }

  private hold(point: TakenPoint, pending = point.pending): void {
    const { ids, clock } = this.ctx
    const live = point.live.nodes
      .values()
      .flatMap((piece) => piece.filter(({ type }) => type !== 'note'))
      .toArray()
    const told = new Set(live.map(({ id }) => ids.toDoc(id)))
    const deleted = new Set(pending.flatMap(({ op, id }) => (op === 'delete' ? id : [])))
    const late = lateIn(this.sources.doc(), ({ id }) => !told.has(id) && !deleted.has(id))
    const objects = withFiles(live, ids)
    this.saved = { point, pending, objects, late, at: clock.monotonic(), known: 0 }
  }

  private async lookOnce(): Promise<void> {
    const { clock, shadow, ids, status } = this.ctx
    // Before the start, the mirror would go into pieces in one go.
    if (!status.ready || !this.isStarted) return
    const lanes = this.sources.lanes()
    const atSave = {
      live: shadow.snapshot(),
      ids: ids.pairsInPieces(),
      outdated: { ...this.sources.outdated?.() },
      ...(lanes && { lanes }),
    }
    const pending = this.sources.pending()
    const previews = this.sources.previews()
    const agreed = this.sources.formerAgreed()
    const at = clock.now()
    const file = await stampOf(this.sources.setPath())
    if (!status.ready) return
    const before = this.seen
    this.seen = { at, file, previews }
    if (!before || !file || !isSavedSince(before, file)) return
    const played = { ...before.previews, ...previews }
    const prev = this.sources.noted(file)
    const now = this.sources.point()
    const telling = now.telling ?? now.prev
    const point = { ...now, ...(prev && prev !== now.prev && { prev, telling }) }
    this.hold({ ...point, ...atSave, previews: played, file }, pending)
    // What was done just after the save has changed what is agreed.
    this.noteAgreed(agreed)
    await this.write()
  }

  private async lookAfterLoss(point: TakenPoint, lostAt: number): Promise<void> {
    const { seen } = this
    const file = await stampOf(this.sources.setPath())
    if (!file || !seen || sameFile(file, seen.file) || !this.lostWatch) return
    this.endLostWatch()
    if (file.mtimeMs > lostAt || !isSavedSince(seen, file)) {
      const fields = { ...file, lostAt }
      this.ctx.log.info(
        "the Set's file changed after Live went, not by Live's own save: not taken",
        fields,
      )
      return
    }
    this.hold({ ...point, file })
    await this.write()
    this.ctx.log.info('a save of the Set made as Live went: its resume point kept', {
      path: file.path,
    })
  }

  private endLostWatch(): void {
    this.lostWatch?.()
    this.lostWatch = undefined
  }
}

/** Tracks, scenes, clips, devices and the like, and the notes of those clips. */
function lateIn(doc: Doc, isLate: (node: DocNode) => boolean): DocNode[] {
  const inSong = doc.children(SONG_ID).filter(({ type }) => type !== 'conflict')
  const parts = [...inSong, ...inSong.flatMap(({ id }) => doc.children(id))].filter(
    (node) => node.type !== 'lane' && node.type !== 'envelope' && isLate(node),
  )
  return [...parts, ...parts.flatMap(({ id }) => doc.children(id, 'note'))]
}

function withThese(doc: Doc, nodes: readonly DocNode[]): Doc {
  const then = doc.clone()
  for (const op of createOpsOf(nodes)) then.apply(op)
  return then
}

/** Those of the versions that have become of this work. */
function versionsOf(
  work: readonly DocOp[],
  previews: TakenPoint['previews'] = {},
): TakenPoint['previews'] {
  const byNode = Map.groupBy(work, ({ id }) => id)
  const isOfWork = (op: DocOp): boolean =>
    byNode.get(op.id)?.some((done) => op.op !== 'set' || hasValuesOf(op.props, done)) === true
  return Object.fromEntries(Object.entries(previews).filter(([, ops]) => ops.some(isOfWork)))
}

function hasValuesOf(props: Props, done: DocOp): boolean {
  if (!('props' in done)) return true
  const keys = Object.keys(done.props).filter((key) => key in props)
  return keys.length > 0 && keys.every((key) => valuesEqual(done.props[key], props[key]))
}

/** A file that is copied over the Set keeps its old time. */
const isSavedSince = (
  { at, file: before }: { at: number; file: SetFileStamp | undefined },
  file: SetFileStamp,
): boolean => !sameFile(file, before) && file.mtimeMs >= at - TIME_SLACK_MS
