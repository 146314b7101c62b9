// Two peers can record at one place of one track at the same time. The later take stays there, and the
// earlier one moves into a take lane of its own, so that no recording is lost.
import {
  SONG_ID,
  clipSpan,
  createOpOf,
  cutClips,
  cutOps,
  deriveId,
  findTakeLaneMoves,
  inTakeLane,
  isArrangementClip,
  isFileRef,
  laneLosers,
  laneOf,
  laneWinners,
  spansOverlap,
  takeLaneIds,
  takeLaneMove,
} from '@vantoro/core'
import type { DocChange, DocNode, DocOp, SyncChange } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { increment, liveOf, standsInLive } from '../lookups.ts'
import { unconfirmedClips } from '../corrections/unconfirmed-clips.ts'
import { Placements } from './placements.ts'
import type { ClashTiming } from './placements.ts'

const TAKE_CLASH_SETTLE_MS = 2500
const TAKE_FALLBACK_MS = 15_000
/** Until every Live shows a take in its lane. */
const SHOWN_MS = 2000

export interface TakeMove {
  /** The names of the track and of the new take lane. */
  track: string
  lane: string
  mine: boolean
  /** Who made the take that stays. */
  by?: string
  /** It lay in time that the other side has deleted. */
  isInDeletedTime?: true
}

type Context = Pick<SyncContext, 'client' | 'clock' | 'log' | 'shadow' | 'ids' | 'clipsMadeHere'>

interface Options extends ClashTiming {
  name(): string
  host: boolean
  /** The clips whose file is still on its way to this computer: Live lacks them. */
  awaited(): string[]
  submit(ops: DocOp[]): void
  moved(move: TakeMove): void
}

function opOf(change: DocChange): DocOp | null {
  if (change.kind === 'create') return change.node.parent === null ? null : createOpOf(change.node)
  if (change.kind === 'delete') return { op: 'delete', id: change.node.id }
  if (change.kind === 'splice') {
    const { id, from, to, points } = change
    return { op: 'splice', id, from, to, points }
  }
  if (change.kind !== 'set' || change.value === undefined) return null
  return { op: 'set', id: change.id, props: { [change.key]: change.value } }
}

const isPlaceKey = (key: string): boolean => key === 'start' || key === 'length'

export class TakeClashes {
  private readonly ctx: Context
  private readonly options: Options
  private readonly placements: Placements
  /** By clip: the collaborator whose batch created it. */
  private readonly makers = new Map<string, string>()
  /** The clips that the person has just put somewhere. */
  private readonly over = new Set<string>()
  /** By node: what takes left behind that have just moved into a lane. */
  private readonly left = new Map<string, DocChange>()
  /** The tracks whose clips have changed since none clashed there. */
  private readonly changed = new Set<string>()

  constructor(ctx: Context, options: Options) {
    this.ctx = ctx
    this.options = options
    this.placements = new Placements(ctx, {
      what: 'clips',
      host: options.host,
      settleMs: options.settleMs ?? TAKE_CLASH_SETTLE_MS,
      fallbackMs: options.fallbackMs ?? TAKE_FALLBACK_MS,
      places: (op) => this.places(op),
      settle: () => this.settle(),
    })
  }

  /** The highest stays in its lane. An empty clip never silences another, nor does one whose sound is yet to be shared. */
  readonly order = (id: string): number => {
    const { doc } = this.ctx.client
    const { kind, file } = doc.get(id)?.props ?? {}
    const isEmpty =
      kind === 'midi' ? doc.children(id, 'note').length === 0 : kind === 'audio' && !isFileRef(file)
    return isEmpty ? -2 : (this.placements.order(id) ?? -1)
  }

  onDocChange(event: SyncChange): void {
    let any = false
    for (const change of event.changes) any = this.note(change, event) || any
    if (any) this.placements.checkIn()
    if (event.origin === 'local') this.noteOver(event.changes)
    if (event.origin === 'remote') this.followEdits(event.committed)
    if (event.origin !== 'resync') this.followCuts(event)
  }

  /** A clip that the person puts over one whose file is still on its way cuts that, as it would have been in Live. */
  private noteOver(changes: readonly DocChange[]): void {
    // Those who record at one place at the same time keep both takes.
    const isOver = (clip: DocNode): boolean =>
      isArrangementClip(clip) && liveOf(this.ctx, clip.id)?.props._recording !== true
    const made = changes.flatMap((change) => (change.kind === 'create' ? change.node : []))
    const over = made.filter(isOver)
    if (over.length === 0) return
    // Time that the same report moves takes what Live lacks along first.
    if (this.over.size === 0) this.ctx.clock.after(0, () => this.cutAwaited())
    for (const { id } of over) this.over.add(id)
  }

  private cutAwaited(): void {
    const { doc } = this.ctx.client
    const clips = [...this.over].flatMap((id) => doc.get(id) ?? [])
    this.over.clear()
    // What is left in front of the last one is cut by the others.
    clips.sort((a, b) => clipSpan(b)[0] - clipSpan(a)[0])
    for (const id of this.options.awaited())
      for (const over of clips) {
        const under = doc.get(id)
        const isUnder =
          isArrangementClip(under) &&
          under.parent === over.parent &&
          laneOf(under) === laneOf(over) &&
          spansOverlap(clipSpan(under), clipSpan(over))
        if (isUnder) this.options.submit(cutOps(doc, under, over, deriveId(id, 'beside', over.id)))
      }
  }

  /** What somebody cuts off a take that is in a lane by now leaves the song too, or it would silence the later take. */
  private followCuts(event: SyncChange): void {
    const { client, clock } = this.ctx
    const changes = event.origin === 'remote' ? event.committed : event.changes
    const { originals } = findTakeLaneMoves(changes)
    for (const change of originals.size > 0 ? changes : []) {
      if (change.kind !== 'delete') continue
      const { id, parent } = change.node
      if (!originals.has(id) && !originals.has(parent!)) continue
      this.left.set(id, change)
      clock.after(SHOWN_MS, () => this.left.delete(id))
    }
    if (this.left.size === 0) return
    const isCrossed = event.origin === 'remote' && client.pendingOps > 0
    const theirs = isCrossed ? changes.filter(({ kind }) => kind === 'create') : []
    clock.after(0, () => {
      const { doc } = client
      const cuts = cutClips([...theirs, ...unconfirmedClips(client), ...this.left.values()], doc)
      const ops = cuts.flatMap(({ clip, piece }) => {
        const lane = doc.get(takeLaneIds(clip.id).take)
        const isHeard = lane && doc.has(piece.id) && laneOf(piece) === ''
        // An equal clip elsewhere may have been made by itself.
        const silences = isHeard && laneWinners(doc, piece, new Set()).length > 0
        return (silences && takeLaneMove(doc, piece.id, textProp(lane, 'name') ?? '')) || []
      })
      if (ops.length > 0) this.options.submit(ops)
    })
  }

  /** What others did to a take before they heard that it is in a lane. */
  private followEdits(committed: readonly DocChange[]): void {
    const { client, clock } = this.ctx
    if (client.pendingOps === 0) return
    const gone = new Set(
      committed.flatMap((change) => (change.kind === 'delete' ? change.node.id : [])),
    )
    const edits = committed.flatMap((change) => {
      const op = opOf(change)
      // What went with its clip is in the lane with it.
      const isInGone = change.kind === 'delete' && gone.has(change.node.parent ?? '')
      return (op && !isInGone && inTakeLane(client.doc, op, client.confirmedDoc.get(op.id))) || []
    })
    if (edits.length > 0) clock.after(0, () => this.options.submit(edits))
  }

  /** For clashes that came about while this peer was away. */
  checkSoon(): void {
    for (const { id } of this.ctx.client.doc.children(SONG_ID, 'track')) this.changed.add(id)
    this.placements.checkIn()
  }

  stop(): void {
    this.placements.stop()
  }

  private places(op: DocOp): boolean {
    if (op.op === 'create') return op.type === 'clip'
    if (op.op !== 'set' || !Object.keys(op.props).some(isPlaceKey)) return false
    return this.ctx.client.doc.get(op.id)?.type === 'clip'
  }

  /** True when the change concerns an Arrangement clip or what is in it. */
  private note(change: DocChange, event: SyncChange): boolean {
    const { doc } = this.ctx.client
    const node = 'node' in change ? change.node : doc.get(change.id)
    const inside = node?.type === 'note' || node?.type === 'envelope'
    const clip = inside ? doc.get(node.parent!) : node
    if (!isArrangementClip(clip)) return false
    this.changed.add(clip.parent!)
    if (!inside && change.kind === 'delete') {
      this.placements.forget(clip.id)
      this.makers.delete(clip.id)
      return true
    }
    const created = !inside && change.kind === 'create'
    const placed = created || (!inside && change.kind === 'set' && isPlaceKey(change.key))
    this.placements.noteChanged(clip.id, placed && event.origin === 'local')
    if (created && event.origin === 'remote') this.makers.set(clip.id, event.batch.actor.name)
    return true
  }

  /** A move deletes the clip in Live: one that is still recorded, or whose file isn't shared, would be lost. */
  private isComplete({ id, props }: DocNode): boolean {
    const hasSound = props.kind !== 'audio' || isFileRef(props.file)
    return hasSound && liveOf(this.ctx, id)?.props._recording !== true
  }

  private settle(): void {
    const { client, clipsMadeHere, log } = this.ctx
    const { doc } = client
    for (const track of this.changed)
      if (laneLosers(doc, track).size === 0) this.changed.delete(track)
    const losers = this.placements.sessionLosers(
      (of) => new Set([...this.changed].flatMap((id) => [...laneLosers(of, id, this.order)])),
    )
    const newLanes = new Map<string, number>()
    const moves: { ops: DocOp[]; move: TakeMove }[] = []
    for (const id of losers) {
      const take = doc.get(id)!
      const track = doc.get(take.parent!)!
      const winners = laneWinners(doc, take, losers)
      const mine = clipsMadeHere.has(id)
      const clash = [take, ...winners]
      // The person laid their own clips over each other, and their Live has yet to cut them.
      if (clash.every((clip) => clipsMadeHere.has(clip.id) && standsInLive(this.ctx, clip)))
        continue
      const complete = clash.every((clip) => this.isComplete(clip))
      if (!this.placements.isDue(clash, mine, complete)) continue
      const maker = mine ? this.options.name().trim() : this.makers.get(id)
      const number = doc.children(track.id, 'take').length + increment(newLanes, track.id)
      const lane = maker ? `${maker}'s take` : `Take ${number}`
      const ops = takeLaneMove(doc, id, lane)
      if (!ops) continue
      const fields = { take: id, winners: winners.map((winner) => winner.id), lane, mine }
      log.info('an earlier take at the place of a later one moved into a take lane', fields)
      const by = winners.map((winner) => this.makers.get(winner.id)).find(Boolean)
      const move = { track: textProp(track, 'name') ?? '', lane, mine, ...(by && { by }) }
      moves.push({ ops, move })
    }
    if (moves.length === 0) return
    this.options.submit(moves.flatMap(({ ops }) => ops))
    for (const { move } of moves) this.options.moved(move)
  }
}
