// Nodes that can't go into Live until something else happens, by what they wait for.
import type { DocNode } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { WAKE_DELAY_MS } from '../dirty-set.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { liveOf, removalOf } from '../lookups.ts'
import type { PlanResult } from '../planner/index.ts'

const ROOM_REASONS = ['room:track', 'room:return', 'room:scene'] as const
export type RoomReason = (typeof ROOM_REASONS)[number]

export type WaitReason =
  /** A track can't change between MIDI and audio yet. */
  | 'kind'
  /** A track's freeze waits for what goes into the track. */
  | 'freeze'
  /** The track has another instrument. */
  | 'instrument'
  /** Live refused the move to such a track too often: tried again when the session takes one away. */
  | 'instrumentLeaves'
  /** Another Arrangement clip lies at the place, or Live still records, into the clip or beside ones that moved. */
  | 'lane'
  /** Another Session clip is in the slot. */
  | 'slot'
  /** Live keeps its last track or scene. */
  | 'last'
  /** Somebody whose Live lists a device's parameters otherwise may have turned its knob in the rack. */
  | 'layout'
  /** This edition or version of Live can't hold the object, or no more objects of its type. */
  | 'edition'
  | RoomReason

/**
 * What a wake-up does to a node. "replan" leaves its failure memo, and goes for what the document has lost, too; "retry"
 * drops the memo.
 */
const WAKE: Record<WaitReason, 'replan' | 'retry'> = {
  kind: 'replan',
  freeze: 'replan',
  instrument: 'retry',
  instrumentLeaves: 'retry',
  lane: 'replan',
  slot: 'retry',
  last: 'replan',
  layout: 'replan',
  edition: 'retry',
  'room:track': 'retry',
  'room:return': 'retry',
  'room:scene': 'retry',
}

/** Every plan says anew which of its nodes wait for these. */
const PLANNED_WAITS = [
  ['instrument', 'instrumentWaits'],
  ['lane', 'laneWaits'],
  ['last', 'lastWaits'],
  ['freeze', 'freezeWaits'],
  ['layout', 'layoutWaits'],
] as const

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids'>

export class WaitingSets {
  private readonly ctx: Context
  private readonly dirty: DirtySet
  private readonly sets = new Map<WaitReason, Set<string>>()
  /** Nodes whose want of room the person was told of. */
  private readonly roomTold = new Set<string>()

  constructor(ctx: Context, dirty: DirtySet) {
    this.ctx = ctx
    this.dirty = dirty
  }

  add(reason: WaitReason, docId: string): void {
    this.sets.set(reason, (this.sets.get(reason) ?? new Set<string>()).add(docId))
  }

  delete(reason: WaitReason, docId: string): void {
    this.sets.get(reason)?.delete(docId)
  }

  has(reason: WaitReason, docId: string): boolean {
    return this.sets.get(reason)?.has(docId) ?? false
  }

  notePlan(work: Work, plan: PlanResult): void {
    for (const id of plan.kindWaits) this.add('kind', id)
    for (const [reason, field] of PLANNED_WAITS) {
      for (const id of this.sets.get(reason)?.intersection(work.ids) ?? []) this.delete(reason, id)
      for (const id of plan[field]) this.add(reason, id)
    }
  }

  /** Marks what waits for these reasons dirty, without starting a run; true when there was any. */
  wake(...reasons: WaitReason[]): boolean {
    let any = false
    for (const reason of reasons) {
      for (const id of this.sets.get(reason) ?? []) any = this.wakeOne(id, WAKE[reason]) || any
      this.sets.delete(reason)
    }
    return any
  }

  /** Live's clips, devices or take lanes changed; `freed` when some were deleted, or a scene was added. */
  wakeKinds(freed: boolean): void {
    const slots = freed && this.wake('slot')
    if (this.wake('freeze', 'instrument', 'lane', 'kind') || slots) this.dirty.soon(WAKE_DELAY_MS)
  }

  wakeLimited(): boolean {
    return this.wake('edition', ...ROOM_REASONS)
  }

  // ---- room ----

  /** True the first time, when the person is to be told. */
  waitForRoom(reason: RoomReason, docId: string): boolean {
    const first = !this.roomTold.has(docId)
    this.add(reason, docId)
    this.roomTold.add(docId)
    return first
  }

  /** The node was made or deleted; true when it had waited for room. */
  forgetRoom(docId: string): boolean {
    for (const reason of ROOM_REASONS) this.delete(reason, docId)
    return this.roomTold.delete(docId)
  }

  /** Not even a change of such a node makes it worth another try. */
  dropRoomWaits({ ids }: Work): void {
    for (const reason of ROOM_REASONS) for (const id of this.sets.get(reason) ?? []) ids.delete(id)
  }

  /** Whether a node above this one waits for room, or the scene of a clip on the way there. */
  underWaiting(docId: string): boolean {
    const { doc } = this.ctx.client
    const waits = (id: unknown): boolean =>
      typeof id === 'string' && ROOM_REASONS.some((reason) => this.has(reason, id))
    let node: DocNode | undefined = doc.get(docId)
    for (; node?.parent; node = doc.get(node.parent)) {
      if (waits(node.parent) || (node.type === 'clip' && waits(node.props.scene))) return true
    }
    return false
  }

  private wakeOne(docId: string, how: 'replan' | 'retry'): boolean {
    if (!this.ctx.client.doc.has(docId)) {
      const live = how === 'replan' ? liveOf(this.ctx, docId) : undefined
      if (live) this.dirty.mark(docId, removalOf(this.ctx, live))
      return live !== undefined
    }
    if (how === 'retry') this.dirty.wake(docId)
    else this.dirty.mark(docId)
    return true
  }
}
