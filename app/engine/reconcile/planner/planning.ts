// One call of the planner: its result so far, and what its passes look up more than once.
import { SONG_ID, isFileRef, laneLosers, setOwn } from '@vantoro/core'
import type { Doc, DocNode, FileRef, Props } from '@vantoro/core'
import { instrumentLosers, locatorLosers, noteLimits, signature } from '../../context/index.ts'
import type { IdMap, LiveNode, Shadow } from '../../live/index.ts'
import { keptOutOfLane } from './lane-waits.ts'
import type { PlanDeps } from './plan-deps.ts'
import { emptyPlan } from './plan-result.ts'
import type { PlanNotice, PlannedCommand } from './plan-result.ts'
import { MAX_DEPTH, treeOrder } from './track-tree.ts'
import type { PlacedTrack } from './track-tree.ts'

export class Planning {
  readonly deps: PlanDeps
  readonly doc: Doc
  readonly shadow: Shadow
  readonly ids: IdMap
  /** What is planned now. */
  readonly dirty: ReadonlySet<string>
  /** The nodes that left the document, as they were. */
  readonly removed: ReadonlyMap<string, DocNode>
  readonly result = emptyPlan()
  /** Live ids of all that is to be deleted, also where the delete waits. */
  readonly deleting = new Set<string>()
  /** Live ids of what the commands so far delete or dissolve. */
  readonly gone = new Set<string>()
  /** What the commands so far create: its Live id and its parent's. */
  readonly created = new Map<string, string>()
  /** What they move, likewise. */
  readonly moved = new Map<string, string>()
  private readonly lists = new Map<string, string[]>()
  private allTracks: DocNode[] | undefined
  private placedTracks: PlacedTrack[] | undefined

  constructor(deps: PlanDeps, dirty: ReadonlySet<string>, removed: ReadonlyMap<string, DocNode>) {
    this.dirty = dirty
    this.deps = deps
    this.doc = deps.doc
    this.shadow = deps.shadow
    this.ids = deps.ids
    this.removed = removed
  }

  /** The document's tracks, in the order of their keys. */
  get tracks(): readonly DocNode[] {
    return (this.allTracks ??= this.doc.children(SONG_ID, 'track'))
  }

  /** The document's tracks as Live's list should have them. */
  get tree(): readonly PlacedTrack[] {
    return (this.placedTracks ??= treeOrder(this.tracks))
  }

  /** Of a track: its Arrangement clips that lie under a later one. */
  readonly laneLosers = memoized((track) =>
    laneLosers(this.doc, track, (id) =>
      this.lacksFile(id) ? -Infinity : this.deps.clipOrder?.(id),
    ),
  )

  /** Of a track: the clips that wait for others to leave. */
  readonly keptOutOfLane = memoized((track) => keptOutOfLane(this, track))

  /** Of a Live track: the scenes into whose slots it records now. */
  readonly recordedScenes = memoized((track) => {
    const takes = this.shadow.children(track, 'clip').filter(({ props }) => props._recording)
    return new Set(takes.map(({ props }) => props.scene))
  })

  /** Of a Live track: the clips into which it records in the Arrangement now. */
  readonly runningTakes = memoized((track) =>
    this.shadow
      .children(track, 'clip')
      .filter(({ props }) => props._recording === true && props.view === 'arrangement'),
  )

  readonly instrumentLosers = memoized((track) =>
    instrumentLosers(this.doc, this.deps.singleOrder, track),
  )

  readonly locatorLosers = memoized(() => locatorLosers(this.doc, this.deps.singleOrder))

  /** Of a clip: the notes that Live wouldn't keep, and the durations of those it would shorten. */
  readonly noteLimits = memoized((clip) => noteLimits(this.doc.children(clip, 'note')))

  liveOf(node: DocNode): LiveNode | undefined {
    return this.shadow.get(this.ids.liveIdOf(node))
  }

  live(docId: string): LiveNode | undefined {
    return this.shadow.get(this.ids.toLive(docId))
  }

  inLive(docId: string): boolean {
    return this.shadow.has(this.ids.toLive(docId))
  }

  /** An audio clip whose maker was cut off may never get its file: it keeps no other clip out of Live. */
  private lacksFile(clip: string): boolean {
    const { kind, file } = this.doc.get(clip)!.props
    return kind === 'audio' && !isFileRef(file) && !this.inLive(clip)
  }

  /** In Live, or made by the commands so far. */
  willExist(docId: string): boolean {
    return this.inLive(docId) || this.created.has(this.ids.toLive(docId))
  }

  docOf(liveId: string): DocNode | undefined {
    return this.doc.get(this.ids.toDoc(liveId))
  }

  /** Its last command failed, and it hasn't changed since. */
  hasFailed(dn: DocNode): boolean {
    const known = this.deps.failed.get(dn.id)
    return known !== undefined && known === signature(dn)
  }

  /** Whether the object goes with something that is to be deleted: a parent, or its take lane. */
  underDeleted(ln: LiveNode): boolean {
    if (typeof ln.props.take === 'string' && this.deleting.has(ln.props.take)) return true
    let parent = ln.parent
    for (let depth = 0; parent !== null && depth < MAX_DEPTH; depth++) {
      if (this.deleting.has(parent)) return true
      parent = this.shadow.get(parent)?.parent ?? null
    }
    return false
  }

  /** One of Live's order lists as the commands so far leave it; who places an object changes it. */
  list(key: string): string[] {
    let list = this.lists.get(key)
    if (!list) {
      list = (this.shadow.orders.get(key) ?? []).filter((id) => !this.gone.has(id))
      this.lists.set(key, list)
    }
    return list
  }

  /** The node's props as Live takes them, without those that a shared switch holds. */
  liveProps({ type, props }: DocNode, leftOut?: (key: string) => boolean): Props {
    const sent: Props = {}
    for (const key of Object.keys(props)) {
      if (!this.deps.held?.(type, key) && !leftOut?.(key)) setOwn(sent, key, props[key])
    }
    return this.ids.props(type, sent, 'toLive')
  }

  emit(command: PlannedCommand): void {
    this.result.commands.push(command)
    const { cmd } = command
    if (cmd.c === 'delete' || cmd.c === 'ungroup') this.gone.add(cmd.id)
    if (cmd.c === 'move') this.moved.set(cmd.id, cmd.parent)
    if (cmd.c === 'create') this.created.set(cmd.id, 'parent' in cmd ? cmd.parent : SONG_ID)
  }

  emitUnless(waits: boolean | undefined, command: PlannedCommand): void {
    if (waits) this.result.pauseWaits.add(command.docId)
    else this.emit(command)
  }

  get removalsWait(): boolean {
    return this.deps.pause === true || this.deps.pauseRemovals === true
  }

  defer(docId: string): void {
    this.result.deferred.add(docId)
  }

  needFile(docId: string, ref: FileRef, cache = false): void {
    this.result.needFiles.push({ docId, ref, ...(cache && { cache }) })
  }

  notice(notice: PlanNotice): void {
    this.result.notices.push(notice)
  }

  /** Whether a notice of this plan has the key. */
  hasNotice(key: string): boolean {
    return this.result.notices.some(({ keys }) => keys?.includes(key))
  }
}

function memoized<T extends object>(compute: (id: string) => T): (id: string) => T {
  const known = new Map<string, T>()
  return (id) => {
    let value = known.get(id)
    if (!value) known.set(id, (value = compute(id)))
    return value
  }
}
